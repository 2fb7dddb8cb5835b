import { WorkerPool, workerEntry } from '../async/worker-pool.ts'
import type { TreeOperations } from './tree-worker.ts'

/** Copies and flushes whole folders beside the main loop. */
export const treeWork = new WorkerPool<TreeOperations>(workerEntry('tree-worker', import.meta.url), {
  size: 1,
  idleMs: 10_000,
})
