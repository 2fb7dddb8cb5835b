/** A secret as it is, as it stands in a form or query, and as a percent-encoded URL component. */
export function encodedForms(secret: string): string[] {
  const formEncoded = new URLSearchParams({ '': secret }).toString().slice(1)
  return [secret, formEncoded, encodeURIComponent(secret.toWellFormed())]
}
