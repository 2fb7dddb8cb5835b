/*
 * Checks how disks and volumes behave when they are prepared, full, slow or impossible to measure.
 * One test starts a real guest from an altered disk image; the others run short Python programs
 * against the modules in `helper`. Those programs replace single functions, such as the one that
 * starts processes, to force a rare state and print what the module makes of it. The tests compare
 * stdout together with stderr, so a Python traceback fails them too.
 */
import assert from 'node:assert/strict'
import { execFileSync, spawnSync } from 'node:child_process'
import { mkdir, mkdtempDisposable, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { testAsOrdinaryUser } from './testing/test-as-ordinary-user.ts'
import { describeSandbox, openTestLibrary } from './testing/test-guest.ts'

testAsOrdinaryUser(import.meta.filename)

test('a disk whose `content` is a link gives the guest no folder of the host', async () => {
  await using opened = await openTestLibrary()
  const { library, home } = opened
  const options = await describeSandbox(library, home, 'foreign')
  await mkdir(join(home, 'victim'))
  // `debugfs` writes the link straight into the image, without mounting it: `-w` opens it for
  // writing and `-R` runs the one command.
  const plant = ['-w', '-R', `symlink content ${home}/victim`, join(home, 'volumes/foreign-state/disk.raw')]
  execFileSync('/sbin/debugfs', plant, { stdio: 'ignore' })
  // The message is checked as well, since a start that failed for another reason would prove
  // nothing.
  await assert.rejects(library.Sandbox.create(options), /content is no folder/)
})

/** Calls `mount_with_fuse` with a `fuse2fs` that only sleeps. Pointing the target at /proc looks like a mount. */
const MOUNT = `
import os, subprocess, sys, disks
target, mounts = f'{sys.argv[1]}/target', sys.argv[2] == 'true'
os.symlink(sys.argv[1], target)
real = subprocess.Popen
def start(command, **options):
    if mounts:
        os.unlink(target)
        os.symlink('/proc', target)
    return real(['setpriv', '--pdeathsig', 'KILL', 'sleep', '600'], **options)
subprocess.Popen = start
disks.MOUNT_SECONDS = 60 if mounts else 0.1
try:
    disks.mount_with_fuse('disk.raw', target).kill()
    print('mounted')
except Exception as error:
    print(error)`

/** Looks at a folder beyond its quota that is being emptied, while no process can start and when one can again. */
const MEASURE = `
import os, subprocess, sys, quotas
def look():
    print(watch.are_outgrown(), watch.seconds_to_next() > 1)
def refuse(*_, **__):
    raise BlockingIOError('Resource temporarily unavailable')
folder = {'kind': 'volume', 'isImage': False, 'folder': sys.argv[1], 'quotaMib': 0}
watch = quotas.Quotas({'mounts': [folder]}, os.open('/', os.O_RDONLY))
look()
real, subprocess.run = subprocess.run, refuse
look()
subprocess.run = real
look()`

test('a volume that can not be measured for a while ends nobody', async () => {
  await using folder = await mkdtempDisposable(join(tmpdir(), 'quota-'))
  await writeFile(join(folder.path, 'file'), 'content')
  // With `-c`, Python imports from the working directory, which is how it finds `quotas`. `-B`
  // keeps it from leaving compiled files there.
  const { stdout, stderr } = spawnSync('python3', ['-B', '-c', MEASURE, folder.path], {
    cwd: join(import.meta.dirname, 'helper'),
    encoding: 'utf8',
  })
  // The quota of 0 makes the small file too much, hence the first `True`. A look that can't
  // measure must not report the volume as outgrown, and neither does the one right after it. The
  // second column says that the next look is more than a second away each time.
  assert.equal(stdout + stderr, 'True True\nFalse True\nFalse True\n')
})

/** Looks at a disk on which each look finds fewer free places for files. */
const FILL = `
import os, types, quotas
for all_places in (60000, 0):
    free = iter((12000, 11000, 9000))
    os.statvfs = lambda _: types.SimpleNamespace(
        f_bavail=2**30, f_frsize=4096, f_files=all_places, f_favail=next(free) if all_places else 0)
    watch = quotas.Quotas({'mounts': []}, None)
    print(watch.are_outgrown(), watch.are_outgrown())`

test('empty files may not use up a disk, unless it has room for any number', () => {
  const { stdout, stderr } = spawnSync('python3', ['-B', '-c', FILL], {
    cwd: join(import.meta.dirname, 'helper'),
    encoding: 'utf8',
  })
  // With 60000 places, only the second look reports the disk, after the free ones have shrunk. A
  // total of 0 means that the file system has no fixed number, so both looks stay `False`.
  assert.equal(stdout + stderr, 'False True\nFalse False\n')
})

for (const [name, mounts, expected] of [
  ['has mounted before anyone looks', true, /^mounted/],
  ['never mounts', false, /could not be mounted: fuse2fs took too long/],
] as const) {
  test(`a boot does not hang when fuse2fs ${name}`, async () => {
    await using folder = await mkdtempDisposable(join(tmpdir(), 'fuse-'))
    // The 30 seconds lie below the 60 that the program allows for a mount. If the finished mount
    // went unnoticed, Python would be ended before it could print `mounted`. In the other case the
    // limit is 0.1 seconds, so the error comes at once.
    const { stdout, stderr } = spawnSync('python3', ['-B', '-c', MOUNT, folder.path, String(mounts)], {
      cwd: join(import.meta.dirname, 'helper'),
      encoding: 'utf8',
      timeout: 30_000,
    })
    assert.match(stdout + stderr, expected)
  })
}
