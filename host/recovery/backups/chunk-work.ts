import { availableParallelism } from 'node:os'
import { WorkerPool, workerEntry } from '../../core/async/worker-pool.ts'
import type { ChunkOperations } from './chunk-worker.ts'

const MAX_THREADS = 8
const IDLE_MS = 2000
/** Below the blocks per thread that an image keeps in flight, or the last threads would never start. */
const BACKLOG_PER_THREAD = 3

const WORKER = workerEntry('chunk-worker', import.meta.url)

/** Hashes, compresses and inflates chunks beside the main loop. Node's own pool, with four threads, is too slow. */
export const chunkWork = new WorkerPool<ChunkOperations>(WORKER, {
  size: Math.min(MAX_THREADS, availableParallelism()),
  idleMs: IDLE_MS,
  backlogPerThread: BACKLOG_PER_THREAD,
})
