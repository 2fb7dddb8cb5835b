import { encodedForms } from '../encoded-forms.ts'

/** As it stands in a JSON string. Many servers also escape the slash, which base64 keys often hold. */
function jsonForms(form: string): string[] {
  const escaped = JSON.stringify(form).slice(1, -1)
  return [escaped, escaped.replaceAll('/', '\\/')]
}

/**
 * The bytes in which a service may send these forms of a credential back, as UTF-8 or Latin-1. Longest first, so that
 * a header value is found whole and not only the key inside it.
 */
export function echoesOf(forms: string[]): Buffer[] {
  const texts = forms
    .flatMap((form) => [...encodedForms(form), ...jsonForms(form), Buffer.from(form).toString('base64')])
    .flatMap((text) => [text, Buffer.from(text).toString('latin1')])
    .filter((text) => !/[^\0-\xff]/.test(text))
  return [...new Set(texts)].sort((a, b) => b.length - a.length).map((text) => Buffer.from(text, 'latin1'))
}

/**
 * The pieces of a body or header between its echoes. Bytes, since a string of megabytes would be another copy. Not a
 * regular expression: a token may be too long for one, and the error that says so quotes the token.
 */
export function* splitAtEchoes(bytes: Buffer, echoes: Buffer[]): Generator<Buffer> {
  const searches = echoes.map((echo) => ({ echo, at: bytes.indexOf(echo) }))
  for (let end = 0; ; ) {
    let first: (typeof searches)[number] | undefined
    for (const search of searches) {
      if (search.at !== -1 && search.at < end) search.at = bytes.indexOf(search.echo, end)
      if (search.at !== -1 && (!first || search.at < first.at)) first = search
    }
    yield bytes.subarray(end, first?.at)
    if (!first) return
    end = first.at + first.echo.length
  }
}
