// Runs in the guest as `node -e <this text> <url> <user agent>`. Prints a line of JSON, then the page as text.

const REQUEST_TIMEOUT_MS = 30_000
const MAX_BODY_BYTES = 2 * 1024 ** 2
const MAX_TEXT_CHARS = 200_000
const ACCEPT = 'text/html,application/xhtml+xml,text/plain,application/json;q=0.9,*/*;q=0.5'

const NAMED_REFERENCES = new Map(
  Object.entries({
    amp: '&',
    lt: '<',
    gt: '>',
    quot: '"',
    apos: "'",
    nbsp: ' ',
    ndash: '–',
    mdash: '—',
    hellip: '…',
    copy: '©',
    reg: '®',
    trade: '™',
    lsquo: '‘',
    rsquo: '’',
    ldquo: '“',
    rdquo: '”',
    laquo: '«',
    raquo: '»',
    middot: '·',
    bull: '•',
  }),
)

/**
 * The lookahead keeps `<header>` from being taken for `<head>`, and the back-reference lets an
 * element end only at a closing tag of its own name.
 */
const UNREADABLE_ELEMENT =
  /<(script|style|noscript|svg|template|iframe|head|canvas|object)(?=[\s/>]).*?<\/\1\s*>/gis
const BLOCK_TAG =
  /<\/?(?:p|div|section|article|header|footer|main|nav|aside|ul|ol|table|tr|pre|blockquote|h[1-6]|figure|figcaption|dl|dt|dd|form|fieldset)\b[^>]*>/gi
/**
 * A letter, slash, "!" or "?" must follow the bracket, so text such as "a < b" stays.
 */
const ANY_TAG = /<[a-z/!?][^>]*>/gi

function decodeReferences(text) {
  return text.replace(/&(?:#x([\da-f]+)|#(\d+)|([a-z]+));/gi, (written, hex, decimal, name) => {
    if (name) return NAMED_REFERENCES.get(name.toLowerCase()) ?? written
    const code = hex ? Number.parseInt(hex, 16) : Number(decimal)
    // `String.fromCodePoint` throws above this limit, so such a reference stays as written.
    // `&#x2014;` is 8212 and gives a dash.
    return code <= 0x10ffff ? String.fromCodePoint(code) : written
  })
}

function linkAsText(attributes, content, baseUrl) {
  // At most one of the three groups matches, for double, single or no quotes. `join` turns the
  // others into nothing, and a tag without `href` yields an empty text.
  const [, ...values] = /\shref\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s>]+))/i.exec(attributes) ?? []
  const href = decodeReferences(values.join('')).trim()
  // A link within the page, or one without visible text such as an icon, keeps only its content.
  if (href === '' || href.startsWith('#') || content.replace(ANY_TAG, '').trim() === '') return content
  const target = URL.parse(href, baseUrl)
  return target && /^https?:$/.test(target.protocol) ? `${content} (${target.href})` : content
}

function titleOf(html) {
  const [, title = ''] = /<title\b[^>]*>(.*?)<\/title\s*>/is.exec(html) ?? []
  return decodeReferences(title).replace(/\s+/g, ' ').trim()
}

function readableText(html, baseUrl) {
  // The order matters: links are written out while their tags still exist, and block tags become
  // line breaks before `ANY_TAG` removes the rest.
  const text = html
    .replace(/<!--.*?-->/gs, '')
    .replace(UNREADABLE_ELEMENT, '')
    .replace(/<a(\s[^>]*)>(.*?)<\/a\s*>/gis, (_, attributes, content) =>
      linkAsText(attributes, content, baseUrl),
    )
    .replace(/<(?:br|hr)\b[^>]*>/gi, '\n')
    .replace(/<li\b[^>]*>/gi, '\n- ')
    .replace(/<h([1-6])\b[^>]*>/gi, (_, level) => `\n\n${'#'.repeat(Number(level))} `)
    .replace(BLOCK_TAG, '\n')
    .replace(/<t[dh]\b[^>]*>/gi, ' | ')
    .replace(ANY_TAG, '')
  // Decoded only after the tags are gone, so that a written `&lt;b&gt;` shows as text instead of
  // being removed as a tag.
  return decodeReferences(text)
    .replace(/\r\n?/g, '\n')
    .replace(/[ \t\f\v\u00a0]+/g, ' ')
    .replace(/ ?\n ?/g, '\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
}

async function readBody(response) {
  const body = Buffer.alloc(MAX_BODY_BYTES)
  let length = 0
  for await (const chunk of response.body ?? []) {
    body.set(chunk.subarray(0, MAX_BODY_BYTES - length), length)
    // Counts the whole chunk even if only part of it fitted, which is how a cut shows. With
    // 2,097,000 bytes held, a chunk of 1,000 adds 152 and brings the count to 2,098,000, over the
    // limit of 2,097,152.
    length += chunk.length
    if (length > MAX_BODY_BYTES) break
  }
  return { bytes: body.subarray(0, length), cut: length > MAX_BODY_BYTES }
}

function decoderFor(typeHeader) {
  try {
    // Without a charset the label is undefined, which means UTF-8.
    return new TextDecoder(/charset=["']?([^\s;"']+)/.exec(typeHeader)?.[1])
  } catch {
    // An unknown charset.
    return new TextDecoder()
  }
}

async function readPage(response) {
  const { url, status } = response
  const typeHeader = (response.headers.get('content-type') ?? '').toLowerCase()
  const contentType = typeHeader.split(';')[0].trim()
  // A response that names no type passes as text; whether it is HTML is then judged by how it
  // starts.
  if (contentType && !/^text\/|json|xml|javascript|ecmascript/.test(contentType)) {
    await response.body?.cancel()
    return { url, status, contentType, binary: true }
  }
  const { bytes, cut } = await readBody(response)
  const source = decoderFor(typeHeader).decode(bytes)
  const isHtml = contentType ? contentType.includes('html') : /^\s*<(?:!doctype html|html)/i.test(source)
  const text = isHtml ? readableText(source, url) : source
  // Taken from the source, because `readableText` drops the head and the title with it.
  const title = isHtml ? titleOf(source) : ''
  const truncated = cut || text.length > MAX_TEXT_CHARS
  return { url, status, contentType, title, truncated, text: text.slice(0, MAX_TEXT_CHARS) }
}

function fetchPage(url, userAgent) {
  const headers = { 'user-agent': userAgent, accept: ACCEPT }
  // The signal also covers reading the body. The second handler of `then` sees only failures of
  // the request itself; those of `readPage` reach the `catch`.
  return fetch(url, { headers, signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS) })
    .then(readPage, ({ cause, name }) => ({
      error: `Could not load the page (${cause?.code || cause?.message || name || 'network error'}).`,
    }))
    .catch((error) => ({ error: `Could not read the page (${error?.message || 'unknown error'}).` }))
}

/**
 * JSON with only letters and digits unescaped in its texts. The host redacts command output, and for an address
 * that ends in "?code=…" it would take the rest of the line along with the value.
 */
function escapedJson(fields) {
  const escaped = (character) => `\\u${character.charCodeAt(0).toString(16).padStart(4, '0')}`
  const members = Object.entries(fields).map(([name, value]) =>
    typeof value === 'string' ? `"${name}":"${value.replace(/[^a-z\d]/gi, escaped)}"` : `"${name}":${value}`,
  )
  return `{${members.join(',')}}`
}

// The text goes out raw after the first line break. The JSON holds none, since its line breaks are
// escaped, so the reader can split there.
fetchPage(process.argv[1], process.argv[2]).then(({ text = '', ...metadata }) => {
  process.stdout.write(`${escapedJson(metadata)}\n${text}`)
})
