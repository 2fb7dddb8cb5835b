import { serveOperations } from '../../core/async/worker-pool.ts'
import { discardDamagedChunk, restoreChunk, storeChunk } from './chunk-files.ts'

const chunkOperations = { storeChunk, restoreChunk, discardDamagedChunk }

export type ChunkOperations = typeof chunkOperations

serveOperations(chunkOperations)
