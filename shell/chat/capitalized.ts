/**
 * Raises the first character, taken as a whole code point; empty text stays empty.
 */
export function capitalized(text: string): string {
  return text.replace(/^./u, (letter) => letter.toUpperCase())
}
