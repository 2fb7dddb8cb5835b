/** The non-empty texts of a list, each once, in code unit order. */
export function sortedTexts(values: readonly unknown[]): string[] {
  const texts = values.filter((value): value is string => typeof value === 'string' && value !== '')
  return [...new Set(texts)].sort()
}

export function includesAll(held: readonly string[], required: readonly string[]): boolean {
  return required.every((text) => held.includes(text))
}
