/*
 * Serves frame judging and reply checking to the pool that starts this worker.
 */
import { serveOperations } from '../../core/async/worker-pool.ts'
import { judgeFrame, requireJson } from './call-frames.ts'

const frameOperations = { judgeFrame, requireJson }

export type FrameOperations = typeof frameOperations

serveOperations(frameOperations)
