/** Digits and capitals without I, L, O and U, which are easily read as others. */
export const INVITE_ALPHABET = '0123456789ABCDEFGHJKMNPQRSTVWXYZ'
export const INVITE_CODE = /^[0-9A-HJKMNP-TV-Z]{10}$/

/** The code that a person most likely meant. It may still be none: `INVITE_CODE` tells. */
export function normalizeInviteCode(text: string): string {
  return text.toUpperCase().replace(/[\s-]/g, '').replace(/O/g, '0').replace(/[IL]/g, '1')
}

export function displayInviteCode(text: string): string {
  const code = normalizeInviteCode(text)
  return `${code.slice(0, 5)}-${code.slice(5)}`
}
