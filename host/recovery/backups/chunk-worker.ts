/*
 * Serves the storing and restoring of single chunks inside a worker thread.
 */
import { serveOperations } from '../../core/async/worker-pool.ts'
import { restoreChunk, storeChunk } from './chunk-files.ts'

const chunkOperations = { storeChunk, restoreChunk }

export type ChunkOperations = typeof chunkOperations

serveOperations(chunkOperations)
