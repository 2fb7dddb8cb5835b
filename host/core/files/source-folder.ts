import {
  type BigIntStats,
  chmodSync,
  closeSync,
  constants,
  existsSync,
  fstatSync,
  lstatSync,
  openSync,
  readlinkSync,
  type Stats,
} from 'node:fs'
import { join } from 'node:path'
import { CodedError, hasErrorCode } from '../coded-error.ts'
import { encodePath, type FolderEntry, listFolder } from './file-names.ts'

const NO_FOLLOW = constants.O_NOFOLLOW ?? 0
const DIRECTORY = constants.O_DIRECTORY ?? 0
const NO_WAIT = constants.O_NONBLOCK ?? 0
/** Linux's `O_PATH`, which Node does not name: it opens a folder whatever its permissions are. */
const PATH_ONLY = 0o10000000
const OWNER_READ = 0o400
const OWNER_READ_AND_SEARCH = 0o500
/** Linux takes no path beyond 4,095 bytes, and a copy of the folder may lie deeper than the folder itself. */
const LONGEST_PLACE = 3500
const hasDescriptorPaths = existsSync('/proc/self/fd')

export interface OpenOptions {
  /** Gives the owner read and search permission on the folder where they are missing. */
  unlock?: boolean
  /** Opens what lies deeper than a path can be long, for those who need no path. */
  anyDepth?: boolean
}

/** Null when the entry was removed, or replaced by one of another kind, since it was listed. */
function unlessVanished<T>(read: () => T): T | null {
  try {
    return read()
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT', 'ENOTDIR', 'ELOOP', 'EINVAL', 'ENXIO')) return null
    throw error
  }
}

function tooDeep(place: string): CodedError {
  const start = `${place.slice(0, 60)}…`
  return new CodedError('SOURCE_TOO_DEEP', `Folders are nested too deeply: ${start}`, {
    userMessage: `“${start}” in your app’s source has too many folders inside each other. Ask the assistant to delete it.`,
  })
}

function unlock(path: string | Buffer): void {
  const stats = lstatSync(path)
  const isFolder = stats.isDirectory()
  const needed = isFolder ? OWNER_READ_AND_SEARCH : OWNER_READ
  if (!(isFolder || stats.isFile()) || (stats.mode & needed) === needed) return
  const mode = (stats.mode & 0o7777) | needed
  if (!hasDescriptorPaths) {
    chmodSync(path, mode)
    return
  }
  // `chmod` follows links, and the entry may have become one since `lstat`.
  const fd = openSync(path, PATH_ONLY | NO_FOLLOW | (isFolder ? DIRECTORY : 0))
  try {
    chmodSync(`/proc/self/fd/${fd}`, mode)
  } finally {
    closeSync(fd)
  }
}

/**
 * A folder that generated code can change while we read it. Everything below is reached through its open
 * descriptor, so that a folder exchanged for a link never leads us to the person's own files. An entry that has
 * vanished since `entries()` listed it gives null.
 */
export class SourceFolder {
  readonly #fd: number
  readonly #path: string
  /** Its path from the first folder that was opened. */
  readonly #place: string

  private constructor(path: string, options: OpenOptions = {}, place = '') {
    this.#place = place
    if (options.unlock) unlock(encodePath(path))
    this.#fd = openSync(encodePath(path), constants.O_RDONLY | DIRECTORY | NO_FOLLOW)
    this.#path = hasDescriptorPaths ? `/proc/self/fd/${this.#fd}` : path
  }

  static open(path: string, options?: OpenOptions): SourceFolder {
    return new SourceFolder(path, options)
  }

  entries(): FolderEntry[] {
    return unlessVanished(() => listFolder(`${this.#path}/`)) ?? []
  }

  folder(name: string, options?: OpenOptions): SourceFolder | null {
    const place = options?.anyDepth ? '' : join(this.#place, name)
    if (Buffer.byteLength(place) > LONGEST_PLACE) throw tooDeep(place)
    return unlessVanished(() => new SourceFolder(join(this.#path, name), options, place))
  }

  /** The folder that this one is in now: the app may have moved it since it was opened. */
  parent(): SourceFolder | null {
    return unlessVanished(() => new SourceFolder(`${this.#path}/..`))
  }

  get ownIdentity(): string {
    const { dev, ino } = fstatSync(this.#fd, { bigint: true })
    return `${dev}:${ino}`
  }

  stat(name: string): Stats | null {
    return unlessVanished(() => lstatSync(this.#pathOf(name)))
  }

  /** With times in nanoseconds. */
  exactStat(name: string): BigIntStats | null {
    return unlessVanished(() => lstatSync(this.#pathOf(name), { bigint: true }))
  }

  /** The same for all hard links of one file. Read as bigint: large inode numbers would collide when rounded. */
  identity(name: string): string | null {
    const stats = this.exactStat(name)
    return stats && `${stats.dev}:${stats.ino}`
  }

  link(name: string): Buffer | null {
    return unlessVanished(() => readlinkSync(this.#pathOf(name), 'buffer'))
  }

  get mode(): number {
    return fstatSync(this.#fd).mode & 0o777
  }

  /**
   * Runs `use` with a path that leads to the opened regular file, whatever happens to its name meanwhile. One that its
   * owner may not read is unlocked.
   */
  withFile<T>(name: string, use: (path: string | Buffer, stats: Stats) => T): T | null {
    const path = this.#pathOf(name)
    const open = () => openSync(path, constants.O_RDONLY | NO_FOLLOW | NO_WAIT)
    const file = unlessVanished(() => {
      try {
        return open()
      } catch (error) {
        if (!hasErrorCode(error, 'EACCES')) throw error
        unlock(path)
        return open()
      }
    })
    if (file === null) return null
    try {
      const stats = fstatSync(file)
      return stats.isFile() ? use(hasDescriptorPaths ? `/proc/self/fd/${file}` : path, stats) : null
    } finally {
      closeSync(file)
    }
  }

  close(): void {
    closeSync(this.#fd)
  }

  [Symbol.dispose](): void {
    this.close()
  }

  #pathOf(name: string): string | Buffer {
    return encodePath(join(this.#path, name))
  }
}
