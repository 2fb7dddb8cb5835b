import { jsonChunks } from '../../../platform/desktop/json-chunks.ts'

/** A request's JSON in short pieces: a string of megabytes is fresh memory each time, and costs far more to make. */
export function* jsonBody(value: unknown): Generator<string> {
  yield yield* jsonChunks(value, 64 * 1024)
}
