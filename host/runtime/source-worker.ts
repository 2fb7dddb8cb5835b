/*
 * Runs the source operation named in each message from the parent thread and posts its value or
 * its error back under the same id.
 */
import { parentPort } from 'node:worker_threads'
import { errorCode, errorMessage, userMessageOf } from '../core/coded-error.ts'
import { sourceOperations } from './source-operations.ts'
import type { SourceAnswer, SourceRequest } from './source-work.ts'

/** Walks and copies source trees beside the main loop, one request after another. */
parentPort?.on('message', ({ id, operation, args }: SourceRequest) => {
  let answer: SourceAnswer
  try {
    const act = sourceOperations[operation] as (...given: unknown[]) => unknown
    answer = { id, ok: true, value: act(...args) }
  } catch (error) {
    // The error travels as plain fields, because cloning an Error between threads drops properties
    // of its own such as a code.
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
