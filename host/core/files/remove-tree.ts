import { chmodSync, renameSync, rmSync } from 'node:fs'
import { chmod, readdir, rm } from 'node:fs/promises'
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

async function makeWritableInPieces(folder: string): Promise<void> {
  try {
    await chmod(encodePath(folder), 0o700)
    for (const entry of await readdir(encodePath(folder), { withFileTypes: true, encoding: 'buffer' })) {
      if (entry.isDirectory()) await makeWritableInPieces(join(folder, decodeName(entry.name)))
    }
  } catch (error) {
    // The failed `rm` may still be removing sibling folders.
    if (!hasErrorCode(error, 'ENOENT')) throw error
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

/** The same, in pieces that leave the main loop free. */
export async function removeTreeInPieces(folder: string): Promise<void> {
  try {
    await rm(encodePath(folder), ALL)
  } catch (error) {
    if (hasErrorCode(error, 'ENAMETOOLONG')) return removeNested(folder)
    if (!hasErrorCode(error, 'EACCES', 'EPERM')) throw error
    await makeWritableInPieces(folder)
    await rm(encodePath(folder), ALL)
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
