import { chmodSync, readdirSync, rmSync } from 'node:fs'
import { chmod, readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { hasErrorCode } from '../coded-error.ts'

function makeWritable(folder: string): void {
  chmodSync(folder, 0o700)
  for (const entry of readdirSync(folder, { withFileTypes: true })) {
    if (entry.isDirectory()) makeWritable(join(folder, entry.name))
  }
}

async function makeWritableInPieces(folder: string): Promise<void> {
  try {
    await chmod(folder, 0o700)
    for (const entry of await readdir(folder, { withFileTypes: true })) {
      if (entry.isDirectory()) await makeWritableInPieces(join(folder, entry.name))
    }
  } catch (error) {
    // A removal that has failed still goes on with the folders beside.
    if (!hasErrorCode(error, 'ENOENT')) throw error
  }
}

const ALL = { recursive: true, force: true, maxRetries: 3 } as const

/** Removes a folder of an app's, also with folders in it that the app had made read-only. */
export function removeTree(folder: string): void {
  try {
    rmSync(folder, ALL)
  } catch (error) {
    if (!hasErrorCode(error, 'EACCES', 'EPERM')) throw error
    makeWritable(folder)
    rmSync(folder, ALL)
  }
}

/** The same, in pieces that leave the main loop free. */
export async function removeTreeInPieces(folder: string): Promise<void> {
  try {
    await rm(folder, ALL)
  } catch (error) {
    if (!hasErrorCode(error, 'EACCES', 'EPERM')) throw error
    await makeWritableInPieces(folder)
    await rm(folder, ALL)
  }
}
