import { chmodSync, renameSync, rmSync } from 'node:fs'
import { chmod, lstat, opendir, rm, rmdir, unlink } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { hasErrorCode } from '../coded-error.ts'
import { runProgram } from '../run-program.ts'
import { flushFolder } from './atomic-file.ts'
import { decodeName, encodePath, listFolder } from './file-names.ts'

function makeWritable(folder: string): void {
  chmodSync(encodePath(folder), 0o700)
  for (const { name, kind } of listFolder(folder)) {
    if (kind === 'folder') makeWritable(join(folder, name))
  }
}

const ALL = { recursive: true, force: true, maxRetries: 3 } as const

/** Removes a folder of an app's, also with folders in it that the app had made read-only. */
export function removeTree(folder: string): void {
  try {
    rmSync(encodePath(folder), ALL)
  } catch (error) {
    if (!hasErrorCode(error, 'EACCES', 'EPERM')) throw error
    makeWritable(folder)
    rmSync(encodePath(folder), ALL)
  }
}

const MAX_REMOVAL_MS = 600_000

/** Node reaches folders deeper than a path can be long only synchronously, and only while it may open one file more. */
async function removeNested(folder: string): Promise<void> {
  const { status } = await runProgram('rm', ['-rf', '--', folder], { timeoutMs: MAX_REMOVAL_MS })
  if (status !== 0) removeTree(folder)
}

const AT_ONCE = 64

/** Node's own `rm` begins with all files at once, which holds the main loop for seconds when there are very many. */
async function removeFolder(folder: string): Promise<void> {
  const path = encodePath(folder)
  await chmod(path, 0o700)
  const removeFiles = (names: string[]) =>
    Promise.all(names.map((name) => unlink(encodePath(join(folder, name)))))
  const files: string[] = []
  const folders: string[] = []
  // The types know no names as bytes here.
  for await (const entry of await opendir(path, { encoding: 'buffer' as BufferEncoding })) {
    const name = decodeName(entry.name as unknown as Buffer)
    if (entry.isDirectory()) folders.push(name)
    else if (files.push(name) === AT_ONCE) await removeFiles(files.splice(0))
  }
  await removeFiles(files)
  for (const name of folders) await removeFolder(join(folder, name))
  await rmdir(path)
}

/** The same, in pieces that leave the main loop free. */
export async function removeTreeInPieces(folder: string): Promise<void> {
  const path = encodePath(folder)
  try {
    // A link must not lead to what it names.
    if ((await lstat(path)).isDirectory()) await removeFolder(folder)
    else await unlink(path)
  } catch (error) {
    if (hasErrorCode(error, 'ENAMETOOLONG')) return removeNested(folder)
    // Somebody else may be removing it too, or a file may be busy for a moment.
    await rm(path, ALL).catch(() => removeTree(folder))
  }
}

/**
 * The first step of removing a folder that must never be found half gone: what is left of it lies at `aside` as soon as
 * this is called, and after a power cut too once it is done.
 */
export async function moveAside(folder: string, aside: string): Promise<void> {
  renameSync(folder, aside)
  await flushFolder(dirname(aside))
}

/** Removes such a folder. What a kill leaves at `aside` goes with the next removal. */
export async function removeTreeAtOnce(folder: string, aside: string): Promise<void> {
  await removeTreeInPieces(aside)
  await moveAside(folder, aside)
  await removeTreeInPieces(aside)
}
