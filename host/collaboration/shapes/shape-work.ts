import { WorkerPool } from '../../core/async/worker-pool.ts'
import type { ShapeOperations } from './shape-worker.ts'

// The installed application holds the worker as a built file beside its one bundle.
const WORKER = new URL(
  import.meta.url.endsWith('.ts') ? './shape-worker.ts' : './shape-worker.mjs',
  import.meta.url,
)

/** Reads, digests and copies whole trees, off the main loop. */
export const shapeWork = new WorkerPool<ShapeOperations>(WORKER, { size: 1, idleMs: 60_000 })
