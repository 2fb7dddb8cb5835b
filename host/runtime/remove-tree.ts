import { chmodSync, readdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { hasErrorCode } from '../core/coded-error.ts'

function makeWritable(folder: string): void {
  chmodSync(folder, 0o700)
  for (const entry of readdirSync(folder, { withFileTypes: true })) {
    if (entry.isDirectory()) makeWritable(join(folder, entry.name))
  }
}

/** Removes a copy of an app's source, also with folders in it that the app had made read-only. */
export function removeTree(folder: string): void {
  try {
    rmSync(folder, { recursive: true, force: true })
  } catch (error) {
    if (!hasErrorCode(error, 'EACCES', 'EPERM')) throw error
    makeWritable(folder)
    rmSync(folder, { recursive: true, force: true })
  }
}
