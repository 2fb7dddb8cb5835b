import { serveOperations } from '../../core/async/worker-pool.ts'
import {
  createCheckpoint,
  listCheckpoints,
  recoverInterruptedRestore,
  replaceSource,
  restoreCheckpoint,
} from './checkpoints.ts'
import { isBackendSourcePath } from './portable-source.ts'
import { copyRecoverySource, recoverySourceInventory, stageRecoverySource } from './recovery-source.ts'
import { sourceTreeSignature } from './source-signature.ts'
import { refuseHardLinks, sourceBytes } from './source-size.ts'

/** What may take long with a large source tree or many checkpoints, and therefore runs in the worker. */
const sourceOperations = {
  listCheckpoints,
  createCheckpoint,
  restoreCheckpoint,
  recoverInterruptedRestore,
  installSource: (tree: string, sourceDir: string) =>
    replaceSource(sourceDir, (staged) => stageRecoverySource(tree, sourceDir, staged)),
  copyRecoverySource,
  stageRecoverySource,
  recoverySourceInventory,
  sourceSignature: (root: string) => sourceTreeSignature(root),
  sourceBytes,
  refuseHardLinks,
  backendSignature: (root: string) => sourceTreeSignature(root, isBackendSourcePath),
}

export type SourceOperations = typeof sourceOperations

serveOperations(sourceOperations)
