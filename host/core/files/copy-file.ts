import { execFileSync } from 'node:child_process'
import {
  closeSync,
  constants,
  copyFileSync,
  fchmodSync,
  linkSync,
  lstatSync,
  openSync,
  readSync,
  type Stats,
} from 'node:fs'
import { hasErrorCode } from '../coded-error.ts'

const BLOCK_BYTES = 512
const PIECE_BYTES = 2 ** 20

/** A smaller hole isn't worth a process. */
const LARGE_HOLE_BYTES = 2 ** 20

const isSparse = ({ size, blocks }: Stats) => size - blocks * BLOCK_BYTES >= LARGE_HOLE_BYTES

/** Copies a file to a new path with its permissions. For workers: a large file takes as long as the disk needs. */
export function copyFileSparsely(source: string | Buffer, target: string | Buffer, stats: Stats): void {
  if (process.platform !== 'linux' || !isSparse(stats)) {
    copyFileSync(source, target, constants.COPYFILE_FICLONE | constants.COPYFILE_EXCL)
    return
  }
  // Node's copy writes holes as zeros, and can't tell where they are: a file that took nothing would fill the disk.
  const files = [openSync(source, 'r')]
  try {
    const copy = openSync(target, 'wx', 0o600)
    files.push(copy)
    execFileSync('cp', ['--sparse=auto', '/dev/stdin', '/dev/stdout'], { stdio: [...files, 'pipe'] })
    fchmodSync(copy, stats.mode & 0o777)
  } finally {
    for (const file of files) closeSync(file)
  }
}

/** Makes `target` another name of `known` when that holds the same bytes with the same permissions. */
export function linkIfSame(
  known: string | Buffer,
  source: string | Buffer,
  target: string | Buffer,
  stats: Stats,
): boolean {
  const found = lstatSync(known, { throwIfNoEntry: false })
  if (!found?.isFile() || found.size !== stats.size || (found.mode & 0o777) !== (stats.mode & 0o777))
    return false
  if (isSparse(stats) || !hasSameBytes(known, source, stats.size)) return false
  try {
    linkSync(known, target)
    return true
  } catch (error) {
    // Not every file system has hard links, some only within a folder, and a file can have only so many names.
    if (hasErrorCode(error, 'EMLINK', 'EXDEV', 'EPERM', 'ENOTSUP', 'EOPNOTSUPP', 'ENOSYS')) return false
    throw error
  }
}

let pieces: [Buffer, Buffer] | undefined

function hasSameBytes(one: string | Buffer, other: string | Buffer, size: number): boolean {
  pieces ??= [Buffer.allocUnsafe(PIECE_BYTES), Buffer.allocUnsafe(PIECE_BYTES)]
  const [first, second] = pieces
  const files = [openSync(one, 'r')]
  try {
    files.push(openSync(other, 'r'))
    for (let compared = 0; compared < size; ) {
      const [count, otherCount] = [readSync(files[0]!, first), readSync(files[1]!, second)]
      if (count === 0 || count !== otherCount || first.compare(second, 0, count, 0, count) !== 0) return false
      compared += count
    }
    return true
  } finally {
    for (const file of files) closeSync(file)
  }
}
