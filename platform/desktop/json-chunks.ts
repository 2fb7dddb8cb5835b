const isObject = (value: unknown): value is object => typeof value === 'object' && value !== null

function* longText(text: string, length: number): Generator<string> {
  yield '"'
  // A surrogate pair that is cut here becomes two escapes, which read back as the same pair.
  for (let at = 0; at < text.length; at += length) {
    yield JSON.stringify(text.slice(at, at + length)).slice(1, -1)
  }
  yield '"'
}

/** `newline` begins a line at the value's own depth; it is empty when everything stands on one line. */
function* pieces(value: unknown, length: number, indent: string, newline: string): Generator<string> {
  const isLong = (member: unknown) => typeof member === 'string' && member.length > length
  if (typeof value === 'string' && isLong(value)) return yield* longText(value, length)
  const isLarge = (member: unknown) => isObject(member) || isLong(member)
  if (!isObject(value) || 'toJSON' in value || !Object.values(value).some(isLarge)) {
    return yield (JSON.stringify(value, null, indent) ?? 'null').replaceAll('\n', newline)
  }
  const isList = Array.isArray(value)
  const colon = indent ? ': ' : ':'
  const inner = newline + indent
  let separator = isList ? '[' : '{'
  for (const [name, member] of Object.entries(value)) {
    if (member === undefined && !isList) continue
    yield separator + inner + (isList ? '' : JSON.stringify(name) + colon)
    yield* pieces(member, length, indent, inner)
    separator = ','
  }
  yield newline + (isList ? ']' : '}')
}

/**
 * `JSON.stringify(value, null, indent)` of plain data. Every chunk but the last has this length at least, and is
 * made when it is asked for, so that many megabytes don't hold the event loop.
 */
export function* jsonChunks(value: unknown, length: number, indent = ''): Generator<string, string> {
  let chunk = ''
  for (const piece of pieces(value, length, indent, indent && '\n')) {
    chunk += piece
    if (chunk.length < length) continue
    yield chunk
    chunk = ''
  }
  return chunk
}
