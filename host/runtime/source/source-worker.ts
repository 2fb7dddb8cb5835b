/*
 * Serves the slow operations on an app's source from a worker, by the names in one table. The
 * table's type is what lets `SourceWork.run` check an operation's name, arguments and answer on
 * the other side.
 */
import { serveOperations } from '../../core/async/worker-pool.ts'
import {
  createCheckpoint,
  listCheckpoints,
  removeUnfinishedCheckpoints,
  restoreCheckpoint,
} from './checkpoints.ts'
import { isBackendSourcePath } from './portable-source.ts'
import { copyRecoverySource, recoverySourceInventory, stageRecoverySource } from './recovery-source.ts'
import { exchangeSource, settleSourceExchange } from './source-exchange.ts'
import { lastSourceChange, sourceTreeSignature, turnSignature } from './source-signature.ts'
import { measureSource, refuseHardLinks } from './source-size.ts'

/** What may take long with a large source tree or many checkpoints, and therefore runs in the worker. */
const sourceOperations = {
  listCheckpoints,
  createCheckpoint,
  restoreCheckpoint,
  removeUnfinishedCheckpoints,
  settleSourceExchange,
  // `exchangeSource` gives the folder to fill, and the callback stages the tree there.
  installSource: (tree: string, sourceDir: string) =>
    exchangeSource(sourceDir, 'checkpoint', (staged) => stageRecoverySource(tree, sourceDir, staged)),
  restorePointSource: (tree: string, sourceDir: string) =>
    exchangeSource(sourceDir, 'recovery', (staged) => stageRecoverySource(tree, sourceDir, staged)),
  copyRecoverySource,
  recoverySourceInventory,
  turnSignature,
  lastSourceChange,
  measureSource,
  refuseHardLinks,
  // The digest covers only the paths that `isBackendSourcePath` accepts, so a change to another
  // file leaves it equal.
  backendSignature: (root: string) => sourceTreeSignature(root, isBackendSourcePath),
}

export type SourceOperations = typeof sourceOperations

serveOperations(sourceOperations)
