import { serveOperations } from '../../core/async/worker-pool.ts'
import { judgeFrame } from './call-frames.ts'

const frameOperations = { judgeFrame }

export type FrameOperations = typeof frameOperations

serveOperations(frameOperations)
