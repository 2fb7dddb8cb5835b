import { createCheckpoint, recoverInterruptedRestore, restoreCheckpoint } from './checkpoints.ts'
import { isBackendSourcePath } from './portable-source.ts'
import { sourceTreeSignature } from './source-signature.ts'
import { refuseHardLinks, sourceBytes } from './source-size.ts'

/** What may take long with a large source tree, and therefore runs in the worker. */
export const sourceOperations = {
  createCheckpoint,
  restoreCheckpoint,
  recoverInterruptedRestore,
  sourceSignature: (root: string) => sourceTreeSignature(root),
  sourceBytes,
  refuseHardLinks,
  backendSignature: (root: string) => sourceTreeSignature(root, isBackendSourcePath),
}

export type SourceOperations = typeof sourceOperations
