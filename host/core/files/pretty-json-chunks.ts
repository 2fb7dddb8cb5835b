const CHUNK_LENGTH = 256 * 1024

function* longText(text: string): Generator<string> {
  yield '"'
  // A surrogate pair that is cut here becomes two escapes, which read back as the same pair.
  for (let at = 0; at < text.length; at += CHUNK_LENGTH) {
    yield JSON.stringify(text.slice(at, at + CHUNK_LENGTH)).slice(1, -1)
  }
  yield '"'
}

const isLarge = (value: unknown) =>
  typeof value === 'string' ? value.length > CHUNK_LENGTH : typeof value === 'object' && value !== null

function* pieces(value: unknown, indent: string): Generator<string> {
  if (typeof value === 'string' && isLarge(value)) return yield* longText(value)
  if (typeof value !== 'object' || value === null || !Object.values(value).some(isLarge)) {
    return yield JSON.stringify(value, null, 2).replaceAll('\n', `\n${indent}`)
  }
  const list = Array.isArray(value)
  let separator = list ? '[' : '{'
  for (const [key, member] of Object.entries(value)) {
    if (member === undefined) continue
    yield `${separator}\n${indent}  ${list ? '' : `${JSON.stringify(key)}: `}`
    yield* pieces(member, `${indent}  `)
    separator = ','
  }
  yield `\n${indent}${list ? ']' : '}'}`
}

/**
 * `JSON.stringify(value, null, 2)` and a newline, for plain data. Each chunk is made when it is asked for, so
 * a writer can put out many megabytes without holding the event loop.
 */
export function* prettyJsonChunks(value: unknown): Generator<string> {
  let chunk = ''
  for (const piece of pieces(value, '')) {
    chunk += piece
    if (chunk.length < CHUNK_LENGTH) continue
    yield chunk
    chunk = ''
  }
  yield `${chunk}\n`
}
