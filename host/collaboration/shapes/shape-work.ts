import { WorkerPool, workerEntry } from '../../core/async/worker-pool.ts'
import type { ShapeOperations } from './shape-worker.ts'

const WORKER = workerEntry('shape-worker', import.meta.url)

/** Reads, digests and copies whole trees, off the main loop. */
export const shapeWork = new WorkerPool<ShapeOperations>(WORKER, { size: 1, idleMs: 60_000 })
