export const APP_NAME_LIMIT = 120

/** Control characters count as typed, blanks at the ends do not. */
export function isValidAppName(name: string): boolean {
  const trimmed = name.trim()
  return trimmed !== '' && trimmed.length <= APP_NAME_LIMIT && !/[\u0000-\u001f\u007f]/.test(name)
}
