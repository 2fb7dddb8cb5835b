/** For text that need not be JSON: the value, or `undefined` when it is none. */
export function tryParseJson(text: unknown): unknown {
  try {
    return JSON.parse(String(text))
  } catch {
    return undefined
  }
}
