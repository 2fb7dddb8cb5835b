import { mkdirSync, readdirSync, rmSync } from 'node:fs'
import { open } from 'node:fs/promises'
import { join } from 'node:path'
import { codedError } from '../protocol/coded-error.mts'
import { errorMessage } from '../protocol/values.mts'
import type { SnapshotChunkDescriptor } from '../snapshot-validator.mts'
import type { StoreDatabase } from './database.mts'

/** The validators' plain errors, with the code under which a sender hears of them. */
export function judgeSnapshot<Result>(validate: () => Result): Result {
  try {
    return validate()
  } catch (error) {
    throw (error as { code?: string }).code ? error : codedError('INVALID_SNAPSHOT', errorMessage(error))
  }
}

/** The folder of all kept snapshots, without those that no row knows: an interruption leaves such files. */
export function openSnapshotFolder(folder: string, database: StoreDatabase): void {
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  const known = new Set([
    ...database.all<{ id: string }>('SELECT id FROM snapshot_exports').map(({ id }) => `${id}.export`),
    ...database
      .all<{ id: string }>('SELECT id FROM snapshot_imports WHERE result IS NULL')
      .map(({ id }) => `${id}.import`),
  ])
  for (const name of readdirSync(folder)) if (!known.has(name)) rmSync(join(folder, name))
}

/** Reads one chunk of a file that holds all chunks of a snapshot in their order. */
export async function readChunk(
  path: string,
  chunks: readonly SnapshotChunkDescriptor[],
  { index, bytes }: SnapshotChunkDescriptor,
): Promise<Buffer> {
  const chunk = Buffer.allocUnsafe(bytes)
  await using file = await open(path)
  const { bytesRead } = await file.read(chunk, 0, bytes, offsetOf(chunks, index))
  if (bytesRead !== bytes) throw new Error('A piece of a stored snapshot is incomplete')
  return chunk
}

export function offsetOf(chunks: readonly SnapshotChunkDescriptor[], index: number): number {
  return chunks.slice(0, index).reduce((sum, { bytes }) => sum + bytes, 0)
}
