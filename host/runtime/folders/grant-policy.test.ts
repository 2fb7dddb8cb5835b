/*
 * Checks the grant policy with plain paths and without touching the disk. Each platform gets one
 * set of surroundings with a home, a storage folder and one existing grant, and a table pairs
 * paths with the expected refusal.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { type GrantSurroundings, grantRefusal, systemFolderRoots } from './grant-policy.ts'

function on(
  platform: NodeJS.Platform,
  homeDir: string,
  globalRoot: string,
  granted: string,
): GrantSurroundings {
  // The Windows folder is passed in, so the result doesn't depend on the machine that runs the
  // test.
  const systemRoots = systemFolderRoots(platform, { SystemRoot: 'C:\\Windows' })
  return {
    platform,
    homeDir,
    globalRoot,
    systemRoots,
    otherGrants: [{ id: 'id', label: 'Photos', hostPath: granted }],
  }
}

const linux = on('linux', '/home/ada', '/home/ada/.config/quorlin', '/home/ada/media/photos')
const macOs = on('darwin', '/Users/ada', '/Users/ada/Library/Quorlin', '/Users/ada/Photos')
const windows = on('win32', 'C:\\Users\\ada', 'C:\\Users\\ada\\AppData\\Quorlin', 'D:\\Photos')

/**
 * The expected texts are compared whole, so they also show which rule wins when several could
 * apply.
 */
const ROOT = 'A filesystem root cannot be granted'
const HOME = 'Grant a specific folder, not the entire home directory'
const STORAGE = 'Quorlin global, runtime, or instance storage cannot be granted'
const OVERLAP = 'Folder grant overlaps existing grant Photos'

test('which folders can be granted', () => {
  // Null means that the folder can be granted. `/home` is refused because the storage lies inside
  // it, while `photos-2` and `/variety` merely begin like a forbidden path. `Photos` is another
  // folder than `photos` on Linux, but case is ignored on macOS and Windows.
  const cases: [GrantSurroundings, string, string | null][] = [
    [linux, '/', ROOT],
    [linux, '/home/ada', HOME],
    [linux, '/home', STORAGE],
    [linux, '/home/ada/.config/quorlin/workspaces', STORAGE],
    [linux, '/etc/ssh', 'System folder grants are forbidden: /etc'],
    [linux, '/home/ada/media', OVERLAP],
    [linux, '/home/ada/media/photos/2024', OVERLAP],
    [linux, '/home/ada/media/photos-2', null],
    [linux, '/home/ada/media/Photos', null],
    [linux, '/variety', null],
    [macOs, '/users/ADA', HOME],
    [macOs, '/library/Fonts', 'System folder grants are forbidden: /Library'],
    [windows, 'D:\\', ROOT],
    [windows, 'c:\\windows\\Fonts', 'System folder grants are forbidden: C:\\Windows'],
    [windows, 'd:\\photos\\2024', OVERLAP],
    [windows, 'D:\\Music', null],
  ]
  for (const [surroundings, path, refusal] of cases)
    assert.equal(grantRefusal(path, surroundings), refusal, path)
})
