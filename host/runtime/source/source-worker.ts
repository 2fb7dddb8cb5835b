import { parentPort } from 'node:worker_threads'
import { errorCode, errorMessage, userMessageOf } from '../../core/coded-error.ts'
import { createCheckpoint, recoverInterruptedRestore, restoreCheckpoint } from './checkpoints.ts'
import { isBackendSourcePath } from './portable-source.ts'
import { sourceTreeSignature } from './source-signature.ts'
import { refuseHardLinks, sourceBytes } from './source-size.ts'
import type { SourceAnswer, SourceRequest } from './source-work.ts'

/** What may take long with a large source tree, and therefore runs in the worker. */
const sourceOperations = {
  createCheckpoint,
  restoreCheckpoint,
  recoverInterruptedRestore,
  sourceSignature: (root: string) => sourceTreeSignature(root),
  sourceBytes,
  refuseHardLinks,
  backendSignature: (root: string) => sourceTreeSignature(root, isBackendSourcePath),
}

export type SourceOperations = typeof sourceOperations

/** Walks and copies source trees beside the main loop, one request after another. */
parentPort?.on('message', ({ id, operation, args }: SourceRequest) => {
  let answer: SourceAnswer
  try {
    const act = sourceOperations[operation] as (...given: unknown[]) => unknown
    answer = { id, ok: true, value: act(...args) }
  } catch (error) {
    answer = {
      id,
      ok: false,
      code: errorCode(error),
      message: errorMessage(error),
      userMessage: userMessageOf(error),
    }
  }
  parentPort?.postMessage(answer)
})
