import {
  closeSync,
  constants,
  copyFileSync,
  type Dirent,
  existsSync,
  fstatSync,
  lstatSync,
  openSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  type Stats,
} from 'node:fs'
import { join } from 'node:path'

const NO_FOLLOW = constants.O_NOFOLLOW ?? 0
const DIRECTORY = constants.O_DIRECTORY ?? 0
const NO_WAIT = constants.O_NONBLOCK ?? 0
const hasDescriptorPaths = existsSync('/proc/self/fd')

/**
 * A folder that generated code can change while we read it. Everything below is reached through its open
 * descriptor, so that a folder exchanged for a link never leads us to the person's own files.
 */
export class SourceFolder {
  readonly #fd: number
  readonly #path: string

  private constructor(path: string) {
    this.#fd = openSync(path, constants.O_RDONLY | DIRECTORY | NO_FOLLOW)
    this.#path = hasDescriptorPaths ? `/proc/self/fd/${this.#fd}` : path
  }

  static open(path: string): SourceFolder {
    return new SourceFolder(path)
  }

  entries(): Dirent[] {
    return readdirSync(`${this.#path}/`, { withFileTypes: true })
  }

  folder(name: string): SourceFolder {
    return new SourceFolder(join(this.#path, name))
  }

  stat(name: string): Stats {
    return lstatSync(join(this.#path, name))
  }

  /** The same for all names of one file; as numbers, two files could share theirs. */
  identity(name: string): string {
    const { dev, ino } = lstatSync(join(this.#path, name), { bigint: true })
    return `${dev}:${ino}`
  }

  link(name: string): string {
    return readlinkSync(join(this.#path, name))
  }

  get mode(): number {
    return fstatSync(this.#fd).mode & 0o777
  }

  /** Runs with the open file; null when it is no regular file after all. */
  #withFile<T>(name: string, use: (path: string | number, stats: Stats) => T): T | null {
    const path = join(this.#path, name)
    const file = openSync(path, constants.O_RDONLY | NO_FOLLOW | NO_WAIT)
    try {
      const stats = fstatSync(file)
      return stats.isFile() ? use(hasDescriptorPaths ? `/proc/self/fd/${file}` : path, stats) : null
    } finally {
      closeSync(file)
    }
  }

  read(name: string): { contents: Buffer; mode: number } | null {
    return this.#withFile(name, (path, { mode }) => ({ contents: readFileSync(path), mode: mode & 0o777 }))
  }

  copyFile(name: string, target: string): void {
    this.#withFile(name, (path) => copyFileSync(path as string, target, constants.COPYFILE_FICLONE))
  }

  close(): void {
    closeSync(this.#fd)
  }

  [Symbol.dispose](): void {
    this.close()
  }
}
