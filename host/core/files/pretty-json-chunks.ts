import { jsonChunks } from '../../../platform/desktop/json-chunks.ts'

/** What `writeJsonAtomic` would put into a file, for what is too large to be made at once. */
export function* prettyJsonChunks(value: unknown): Generator<string> {
  yield `${yield* jsonChunks(value, 256 * 1024, '  ')}\n`
}

/** One line of a protocol that has a message on each. */
export function* jsonLineChunks(value: unknown): Generator<string> {
  yield `${yield* jsonChunks(value, 256 * 1024)}\n`
}
