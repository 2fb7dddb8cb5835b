import { readdir, rename, rm } from 'node:fs/promises'
import { dirname } from 'node:path'
import { flushFolder } from '../../core/files/atomic-file.ts'
import { removeTreeInPieces } from '../../core/files/remove-tree.ts'
import { exists } from '../disk-entries.ts'
import type { SourceWorker } from './point-folder.ts'

const incomingOf = (sourceDir: string) => `${sourceDir}.restore-source`
const previousOf = (sourceDir: string) => `${sourceDir}.previous-source`

/**
 * Ends a swap wherever it stopped. Between its two renames only the previous source has the secrets and the version
 * history, which no point holds, so that one is put back before anything is removed.
 */
export async function settleSourceSwap(sourceDir: string): Promise<void> {
  const previous = previousOf(sourceDir)
  if (await exists(previous)) {
    // Opening an app creates the folders that it lacks, empty.
    const isMissing = !(await exists(sourceDir)) || (await readdir(sourceDir)).length === 0
    if (isMissing) {
      await rm(sourceDir, { recursive: true, force: true })
      await rename(previous, sourceDir)
    }
    await removePrevious(sourceDir)
  }
  await removeTreeInPieces(incomingOf(sourceDir))
}

async function removePrevious(sourceDir: string): Promise<void> {
  await flushFolder(dirname(sourceDir))
  await removeTreeInPieces(previousOf(sourceDir))
}

export async function swapSource(
  sourceDir: string,
  pointSource: string,
  sourceWork: SourceWorker,
): Promise<void> {
  await settleSourceSwap(sourceDir)
  try {
    await sourceWork.run('stageRecoverySource', pointSource, sourceDir, incomingOf(sourceDir))
    if (await exists(sourceDir)) await rename(sourceDir, previousOf(sourceDir))
    await rename(incomingOf(sourceDir), sourceDir)
  } catch (error) {
    await settleSourceSwap(sourceDir)
    throw error
  }
  // Not settled by what the folders hold: the point's source may be empty.
  await removePrevious(sourceDir)
}
