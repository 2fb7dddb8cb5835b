const isObject = (value: unknown): value is object => typeof value === 'object' && value !== null

function* pieces(value: unknown): Generator<string> {
  if (!isObject(value) || 'toJSON' in value || !Object.values(value).some(isObject)) {
    return yield JSON.stringify(value) ?? 'null'
  }
  const isList = Array.isArray(value)
  let separator = isList ? '[' : '{'
  for (const [name, member] of Object.entries(value)) {
    if (member === undefined && !isList) continue
    yield isList ? separator : `${separator}${JSON.stringify(name)}:`
    yield* pieces(member)
    separator = ','
  }
  yield isList ? ']' : '}'
}

/** `JSON.stringify(value)` of plain data. Every chunk but the last has this length at least, and is made when it is asked for. */
export function* jsonChunks(value: unknown, length: number): Generator<string, string> {
  let chunk = ''
  for (const piece of pieces(value)) {
    chunk += piece
    if (chunk.length < length) continue
    yield chunk
    chunk = ''
  }
  return chunk
}
