import { randomUUID } from 'node:crypto'
import {
  closeSync,
  fchmodSync,
  fsyncSync,
  mkdirSync,
  openSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { mkdir, open, rename, rm, writeFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import { hasErrorCode } from '../coded-error.ts'

const POSIX = process.platform !== 'win32'

export interface AtomicWriteOptions {
  mode?: number
}

const temporaryName = (path: string) => `${path}.${process.pid}.${randomUUID()}.tmp`

/** Replaces a file whole and durably: a reader sees the old content or the new, never a part. */
export async function writeFileAtomic(
  path: string,
  content: string | Uint8Array | AsyncIterable<string | Uint8Array> | Iterable<string | Uint8Array>,
  { mode = 0o600 }: AtomicWriteOptions = {},
): Promise<void> {
  await mkdir(dirname(path), { recursive: true, mode: 0o700 })
  const temporary = temporaryName(path)
  try {
    {
      await using file = await open(temporary, 'wx', mode)
      await writeFile(file, content)
      if (POSIX) await file.chmod(mode)
      await file.sync()
    }
    await rename(temporary, path)
  } catch (error) {
    await rm(temporary, { force: true })
    throw error
  }
  await flushFolder(dirname(path))
}

/** As `writeFileAtomic`, for small files. */
export function writeFileAtomicSync(
  path: string,
  content: string | Uint8Array,
  { mode = 0o600 }: AtomicWriteOptions = {},
): void {
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 })
  const temporary = temporaryName(path)
  try {
    const file = openSync(temporary, 'wx', mode)
    try {
      writeFileSync(file, content)
      if (POSIX) fchmodSync(file, mode)
      fsyncSync(file)
    } finally {
      closeSync(file)
    }
    renameSync(temporary, path)
  } catch (error) {
    rmSync(temporary, { force: true })
    throw error
  }
  flushFolderSync(dirname(path))
}

/** Makes the renames and removals in a folder survive a power cut. Windows has no such call. */
export async function flushFolder(folder: string): Promise<void> {
  if (!POSIX) return
  await using handle = await open(folder, 'r')
  await handle.sync().catch(rethrowUnlessUnsupported)
}

export function flushFolderSync(folder: string | Buffer): void {
  if (!POSIX) return
  const handle = openSync(folder, 'r')
  try {
    fsyncSync(handle)
  } catch (error) {
    rethrowUnlessUnsupported(error)
  } finally {
    closeSync(handle)
  }
}

/** Some file systems, such as folders shared with a virtual machine, can't flush a folder. */
function rethrowUnlessUnsupported(error: unknown): void {
  if (!hasErrorCode(error, 'EINVAL', 'ENOTSUP', 'EISDIR')) throw error
}
