/*
 * Judges whether a folder may be granted, purely by comparing normalized paths. grantRefusal turns
 * every path into a key, runs its checks in a fixed order and returns the first refusal, so only
 * one reason is ever reported. systemFolderRoots gives the per-platform list that fits the
 * systemRoots field. Nothing here reads the disk, so links are not followed and the caller has to
 * pass paths that are already canonical.
 */
import { posix, win32 } from 'node:path'

const WINDOWS_SYSTEM_VARIABLES = ['SystemRoot', 'ProgramFiles', 'ProgramFiles(x86)', 'ProgramData']
const MACOS_SYSTEM_ROOTS = '/System /Library /Applications /private /usr /bin /sbin /dev /cores'.split(' ')
const LINUX_SYSTEM_ROOTS = '/boot /etc /usr /bin /sbin /lib /lib64 /proc /sys /dev /run /var'.split(' ')

export function systemFolderRoots(platform: NodeJS.Platform, env: NodeJS.ProcessEnv = process.env): string[] {
  // An unset variable gives an empty array, which flatMap flattens away, so the list holds only
  // roots that this environment defines.
  if (platform === 'win32') return WINDOWS_SYSTEM_VARIABLES.flatMap((name) => env[name] || [])
  return [...(platform === 'darwin' ? MACOS_SYSTEM_ROOTS : LINUX_SYSTEM_ROOTS)]
}

/** What a folder is judged against. */
export interface GrantSurroundings {
  platform: NodeJS.Platform
  homeDir: string
  globalRoot: string
  systemRoots: readonly string[]
  otherGrants: readonly { id: string; label: string; hostPath: string }[]
}

/** Why a canonical folder can't be granted, as a sentence for the person; null when it can. */
export function grantRefusal(path: string, surroundings: GrantSurroundings): string | null {
  const { platform, homeDir, globalRoot, systemRoots, otherGrants } = surroundings
  // Path rules follow the platform argument and not the host, so Windows paths can be judged on
  // any machine.
  const { resolve, parse, sep } = platform === 'win32' ? win32 : posix
  const ignoresCase = platform === 'win32' || platform === 'darwin'
  const keyOf = (folder: string) => {
    const absolute = resolve(folder)
    // The closing separator makes prefixes end at whole names: `/usr/` begins `/usr/lib/` but not
    // `/usrdata/`. A root already ends in one and gets no second.
    const key = absolute.endsWith(sep) ? absolute : `${absolute}${sep}`
    return ignoresCase ? key.toLowerCase() : key
  }
  const key = keyOf(path)
  const isWithin = (folder: string) => key.startsWith(keyOf(folder))
  const overlaps = (folder: string) => isWithin(folder) || keyOf(folder).startsWith(key)

  if (key === keyOf(parse(resolve(path)).root)) return 'A filesystem root cannot be granted'
  if (key === keyOf(homeDir)) return 'Grant a specific folder, not the entire home directory'
  if (overlaps(globalRoot)) return 'Quorlin global, runtime, or instance storage cannot be granted'
  // One direction is enough for the Unix roots: their only parent is `/`, which was refused above.
  const systemRoot = systemRoots.find(isWithin)
  if (systemRoot) return `System folder grants are forbidden: ${resolve(systemRoot)}`
  const other = otherGrants.find(({ hostPath }) => overlaps(hostPath))
  return other ? `Folder grant overlaps existing grant ${other.label || other.id}` : null
}
