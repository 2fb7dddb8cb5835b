import { encodedForms } from '../encoded-forms.ts'

/** As it stands in a JSON string. Many servers also escape the slash, which base64 keys often hold. */
function jsonForms(form: string): string[] {
  const escaped = JSON.stringify(form).slice(1, -1)
  return [escaped, escaped.replaceAll('/', '\\/')]
}

/**
 * The texts in which a service may send these forms of a credential back, for an answer that is read as Latin-1.
 * Longest first, so that a header value is found whole and not only the key inside it.
 */
export function echoesOf(forms: string[]): string[] {
  const texts = forms
    .flatMap((form) => [...encodedForms(form), ...jsonForms(form), Buffer.from(form).toString('base64')])
    .flatMap((text) => [text, Buffer.from(text).toString('latin1')])
  return [...new Set(texts)].sort((a, b) => b.length - a.length)
}

/**
 * The pieces of a text between its echoes. Not a regular expression: a token may be too long for one, and the
 * error that says so quotes the token.
 */
export function* splitAtEchoes(text: string, echoes: string[]): Generator<string> {
  const searches = echoes.map((echo) => ({ echo, at: text.indexOf(echo) }))
  for (let end = 0; ; ) {
    let first: (typeof searches)[number] | undefined
    for (const search of searches) {
      if (search.at !== -1 && search.at < end) search.at = text.indexOf(search.echo, end)
      if (search.at !== -1 && (!first || search.at < first.at)) first = search
    }
    yield text.slice(end, first?.at)
    if (!first) return
    end = first.at + first.echo.length
  }
}
