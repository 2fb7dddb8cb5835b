import {
  closeSync,
  constants,
  existsSync,
  fstatSync,
  lstatSync,
  openSync,
  readSync,
  realpathSync,
} from 'node:fs'
import { join } from 'node:path'
import { CodedError, hasErrorCode } from '../coded-error.ts'

export interface UntrustedReadOptions {
  maxBytes: number
  /** Gives the first `maxBytes` of a larger file instead of refusing it. */
  truncate?: boolean
  /** What the refusal says. It stands alone: nothing that was found on the way is added to it. */
  refusal: string
  code?: string
  userMessage?: string
  /** Whether the system opens files through the descriptor of their folder; Linux does. */
  descriptorPaths?: boolean
}

// A pipe opens at once instead of waiting for a writer. Windows has neither flag.
const READ = constants.O_RDONLY | (constants.O_NONBLOCK ?? 0)
const NO_FOLLOW = constants.O_NOFOLLOW ?? 0
/** macOS refuses a link anywhere on the way, not only at its end. */
const NO_FOLLOW_ANY = process.platform === 'darwin' ? 0x20000000 : 0

class Refused extends Error {}

/**
 * Reads a file that generated code can write: a regular file with no other name, reached from `root` through
 * real folders only. Null when there is none. Without this, a link in an app's source could bring any file of
 * the person's into a prompt, a journal or an error.
 */
export function readUntrustedFile(
  root: string,
  relativePath: string,
  options: UntrustedReadOptions,
): Buffer | null {
  try {
    const steps = relativePath.split(/[/\\]/)
    if (steps.some((step) => step === '' || step === '.' || step === '..' || step.includes('\0')))
      throw new Refused()
    const { descriptorPaths = existsSync('/proc/self/fd') } = options
    const file = descriptorPaths ? openByDescriptors(root, steps) : openByPath(root, steps)
    try {
      return readRegularFile(file, options)
    } finally {
      closeSync(file)
    }
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return null
    // The cause is left out on purpose: its text may name what a link points at.
    throw new CodedError(options.code ?? 'INVALID_FILE', options.refusal, {
      userMessage: options.userMessage,
    })
  }
}

/** Opens each folder from within the one before, so that none can be exchanged for a link meanwhile. */
function openByDescriptors(root: string, steps: string[]): number {
  let current = openSync(root, READ | constants.O_DIRECTORY)
  for (const [index, step] of steps.entries()) {
    const folder = current
    const kind = index < steps.length - 1 ? constants.O_DIRECTORY : 0
    try {
      current = openSync(`/proc/self/fd/${folder}/${step}`, READ | NO_FOLLOW | kind)
    } finally {
      closeSync(folder)
    }
  }
  return current
}

/** For systems without descriptor paths: the way is looked at before and the opened file compared after. */
function openByPath(root: string, steps: string[]): number {
  const realRoot = realpathSync(root)
  const path = join(realRoot, ...steps)
  for (let length = 1; length < steps.length; length += 1) {
    if (lstatSync(join(realRoot, ...steps.slice(0, length))).isSymbolicLink()) throw new Refused()
  }
  const found = lstatSync(path, { bigint: true })
  if (!found.isFile()) throw new Refused()
  const file = openSync(path, READ | (NO_FOLLOW_ANY || NO_FOLLOW))
  try {
    const opened = fstatSync(file, { bigint: true })
    if (opened.ino === found.ino && opened.dev === found.dev && realpathSync(path) === path) return file
    throw new Refused()
  } catch (error) {
    closeSync(file)
    throw error
  }
}

function readRegularFile(file: number, { maxBytes, truncate }: UntrustedReadOptions): Buffer {
  const status = fstatSync(file)
  // No name at all is fine: the app has just replaced the file by a newer one.
  if (!status.isFile() || status.nlink > 1 || (status.size > maxBytes && !truncate)) throw new Refused()
  const chunks: Buffer[] = []
  let length = 0
  for (;;) {
    const chunk = Buffer.allocUnsafe(64 * 1024)
    const count = readSync(file, chunk, 0, chunk.length, null)
    if (count === 0) return Buffer.concat(chunks, length)
    length += count
    chunks.push(chunk.subarray(0, count))
    if (length > maxBytes && truncate) return Buffer.concat(chunks, maxBytes)
    // Its size was checked above, but the app may be writing on.
    if (length > maxBytes) throw new Refused()
  }
}
