/*
 * Turns what an app declares about one outside account into a checked normal form. A slot with a
 * `provider` member goes through the built-in schema and the rest through the custom one; both end
 * in the same shape, so later code tells them apart by `custom`. Small judges first trim, sort and
 * normalise the single values, and the slot schemas then compare those values with each other. The
 * digest and audience functions hash their input, so they give steady results only for
 * declarations that have been through the schemas.
 */
import { isIP } from 'node:net'
import { z } from 'zod'
import { canonicalSha256 } from '../canonical-json.ts'
import { plainObject } from '../loose-values.ts'
import { isLocalhostName, isPublicIp } from '../net/addresses.ts'
import { selectSchema } from '../schema-checks.ts'
import { CONNECTION_CREDENTIAL_PATTERN, judged, Refusal, reasonText } from './declared-values.ts'

/** The outside accounts that an app asks for. It never holds their credentials. */

export const BUILT_IN_CONNECTION_OPERATIONS: Record<string, readonly string[]> = {
  'google-drive': ['files.list', 'files.create', 'files.get', 'files.update'],
}

const reason = reasonText('must explain the connection without secrets')

/**
 * Trims before it looks for duplicates, so "files.get" and " files.get" count as a repeat. The
 * declared order is kept. Whether the provider offers these operations is judged later, in
 * `builtInSlot`.
 */
const operationIds = judged((value) => {
  const isList = Array.isArray(value) && value.every((operation) => typeof operation === 'string')
  if (!isList || value.length < 1 || value.length > 32)
    return new Refusal('must contain 1 to 32 operation IDs')
  const operations: string[] = value.map((operation) => operation.trim())
  return new Set(operations).size === operations.length
    ? operations
    : new Refusal('cannot contain duplicates')
})

const builtInSlot = z
  .strictObject({ provider: z.string().trim(), operations: operationIds, reason })
  .superRefine(({ provider, operations }, context) => {
    // Searching the entries finds own names only. Indexing the record with a declared name such as
    // "constructor" would give an inherited member instead of undefined.
    const offered = Object.entries(BUILT_IN_CONNECTION_OPERATIONS).find(([name]) => name === provider)?.[1]
    const refuse = (member: string, message: string) =>
      context.addIssue({ code: 'custom', message, path: [member] })
    if (!offered) refuse('provider', 'is not built in; declare service, origins and auth instead')
    else if (!operations.every((operation) => offered.includes(operation)))
      refuse('operations', `requests an unknown ${provider} operation`)
  })
  .transform((slot) => ({ ...slot, custom: null }))

/**
 * Matches anywhere in a parameter's name, so "access_token" is caught. The `.?` allows one
 * character between the words: "apikey", "api_key" and "api-key" all match.
 */
const SECRET_PARAMETER = /secret|token|password|private.?key|api.?key|credential|authorization/i

/**
 * Shared by `publicUrl` and `publicOrigin`. A host that is a name is judged by its spelling alone;
 * an IP address must also be a public one.
 */
function parsePublicUrl(value: unknown): URL | Refusal {
  const url = typeof value === 'string' ? URL.parse(value) : null
  if (!url) return new Refusal('must be a public HTTPS URL')
  // `hostname` keeps the brackets of an IPv6 address, and `isIP` would take "[::1]" for a name.
  // Without them it is judged as an address.
  const host = url.hostname.replace(/^\[|\]$/g, '')
  // The '#' is looked for in `href` because `hash` is empty for a URL that ends in a bare '#'.
  // `searchParams` gives decoded names and values, so percent-encoding hides nothing from the two
  // patterns.
  const isPublic =
    url.protocol === 'https:' &&
    url.username === '' &&
    url.password === '' &&
    !url.href.includes('#') &&
    !isLocalhostName(host) &&
    (isIP(host) === 0 || isPublicIp(host)) &&
    [...url.searchParams].every(
      ([name, text]) => !SECRET_PARAMETER.test(name) && !CONNECTION_CREDENTIAL_PATTERN.test(text),
    )
  return isPublic ? url : new Refusal('must be a public HTTPS URL without credentials, secrets, or fragment')
}

/**
 * Returns the parser's spelling, with a lower-case host and no default port, so that equal URLs
 * also hash equally.
 */
const publicUrl = judged((value) => {
  const url = parsePublicUrl(value)
  return url instanceof Refusal ? url : url.href
})

/**
 * A URL without a path parses to the path "/", so an origin is accepted with or without its final
 * slash, and `origin` drops it.
 */
const publicOrigin = judged((value) => {
  const url = parsePublicUrl(value)
  if (url instanceof Refusal) return url
  return url.pathname === '/' && url.search === ''
    ? url.origin
    : new Refusal('must be an origin without a path')
})

/**
 * Expects text that its caller has trimmed. The control characters it refuses include tabs and
 * line breaks.
 */
function isPlainText(text: string, max: number): boolean {
  return (
    text !== '' && text.length <= max && !/\p{Cc}/u.test(text) && !CONNECTION_CREDENTIAL_PATTERN.test(text)
  )
}

/**
 * A value that isn't a string becomes '' and is refused like an empty one. The limit applies after
 * trimming.
 */
function plainText(max: number) {
  return judged((value) => {
    const text = typeof value === 'string' ? value.trim() : ''
    return isPlainText(text, max)
      ? text
      : new Refusal(`must be 1 to ${max} characters of plain text without credentials`)
  })
}

/** In one order and without repeats, so that the same declaration always has the same digest. */
function sorted(texts: string[]): string[] {
  // The default sort compares code units, so the order doesn't depend on the machine's locale.
  return [...new Set(texts)].sort()
}

/**
 * The anchors make each entry match a whole name; only "proxy-" works as a prefix. `Authorization`
 * is not in the list, as it is the default place for a key.
 */
const FORBIDDEN_HEADER =
  /^(?:host|cookie|set-cookie|connection|content-length|content-type|accept-encoding|transfer-encoding|te|trailer|upgrade|keep-alive|expect|proxy-.*)$/i

const headerName = z
  .string('is not an allowed header name')
  .refine(
    (name) => /^[A-Za-z][A-Za-z0-9-]{0,63}$/.test(name) && !FORBIDDEN_HEADER.test(name),
    'is not an allowed header name',
  )

const basicAccount = z.strictObject({ username: z.unknown(), usernameLabel: z.unknown() }).partial()

/**
 * Accepts exactly one of the two members; with both, neither branch applies. A fixed username
 * can't contain a colon, because Basic authentication ends the username at the first one. It isn't
 * trimmed, so a space in it is refused, while a label is trimmed.
 */
const basicPlacement = judged((value) => {
  // An unknown member fails the strict schema and leaves no data. Both names are then undefined,
  // which leads to the refusal at the end.
  const account = basicAccount.safeParse(value).data
  const { username, usernameLabel } = account ?? {}
  if (typeof username === 'string' && usernameLabel === undefined) {
    const isFixedName = /^[^:\s]{1,100}$/.test(username) && !CONNECTION_CREDENTIAL_PATTERN.test(username)
    if (isFixedName) return { username }
  }
  if (typeof usernameLabel === 'string' && username === undefined && isPlainText(usernameLabel.trim(), 60))
    return { usernameLabel: usernameLabel.trim() }
  return new Refusal('basic needs either a fixed username or a usernameLabel')
})

/**
 * `header` and `prefix` count as one placement, so the two may stand together, but a prefix of
 * "Token " with a `query` counts two and is refused. This is checked before the transform, whose
 * defaults would hide what was declared. Without a placement the key goes into `Authorization`
 * after "Bearer ". Another header also gets "Bearer " unless its prefix is declared, if need be as
 * ''.
 */
const apiKeyAuth = z
  .strictObject({
    type: z.literal('api_key'),
    header: headerName.optional(),
    prefix: z
      .string('is invalid')
      .regex(/^[ -~]{0,40}$/, 'is invalid')
      .optional(),
    query: z
      .string('is not a valid parameter name')
      .regex(/^[A-Za-z][A-Za-z0-9_.-]{0,63}$/, 'is not a valid parameter name')
      .optional(),
    basic: basicPlacement.optional(),
    instructions: plainText(500),
  })
  .refine(
    ({ header, prefix, query, basic }) =>
      [header ?? prefix, query, basic].filter((placement) => placement !== undefined).length <= 1,
    'places the key in a header, a query parameter or basic, not several',
  )
  .transform(({ type, header = 'Authorization', prefix = 'Bearer ', query, basic, instructions }) => {
    if (basic)
      return {
        type,
        placement: 'basic' as const,
        name: 'Authorization',
        prefix: 'Basic ',
        ...basic,
        instructions,
      }
    if (query) return { type, placement: 'query' as const, name: query, prefix: '', instructions }
    return { type, placement: 'header' as const, name: header, prefix, instructions }
  })

/**
 * Doesn't trim, unlike `plainText`: the client ID and scopes stay exactly as declared.
 */
const credentialFreeText = (max: number) =>
  z
    .string()
    .min(1)
    .max(max)
    .refine((text) => !CONNECTION_CREDENTIAL_PATTERN.test(text), 'must not be a credential')

/**
 * An omitted `clientMode` becomes "dcr", which makes `registrationUrl` required. The limit of 32
 * scopes applies before repeats are removed.
 */
const oauthAuth = z
  .strictObject({
    type: z.literal('oauth'),
    clientMode: z.enum(['dcr', 'public_client']).default('dcr'),
    clientId: credentialFreeText(500).optional(),
    authorizationUrl: publicUrl,
    tokenUrl: publicUrl,
    userinfoUrl: publicUrl,
    registrationUrl: publicUrl.optional(),
    scopes: z.array(credentialFreeText(300)).min(1).max(32).transform(sorted),
  })
  .superRefine(({ clientMode, clientId, registrationUrl }, context) => {
    const refuse = (member: string, message: string) =>
      context.addIssue({ code: 'custom', message, path: [member] })
    if (clientMode === 'public_client' && clientId === undefined)
      refuse('clientId', 'is required for a public client')
    if (clientMode === 'dcr' && registrationUrl === undefined)
      refuse('registrationUrl', 'is required for dynamic client registration')
  })

/**
 * The form after the transform: it has `placement` and `name` instead of `header` and `query`.
 */
export type ApiKeyAuth = z.output<typeof apiKeyAuth>
export type OAuthAuth = z.output<typeof oauthAuth>

const auth = selectSchema<z.ZodType<ApiKeyAuth | OAuthAuth>>((input) => {
  const { type } = plainObject(input)
  if (type === 'api_key') return apiKeyAuth
  return type === 'oauth' ? oauthAuth : z.never('type must be api_key or oauth')
})

/**
 * `authorizationUrl` is absent because it sets the sign-in host against which these are compared.
 */
const SIGN_IN_URLS = ['tokenUrl', 'userinfoUrl', 'registrationUrl'] as const

const customSlot = z
  .strictObject({
    service: plainText(60),
    origins: z
      .array(publicOrigin, 'must list 1 to 8 HTTPS origins')
      .min(1, 'must list 1 to 8 HTTPS origins')
      .max(8, 'must list 1 to 8 HTTPS origins')
      .transform(sorted),
    docsUrl: publicUrl.nullable().default(null),
    auth,
    reason,
  })
  .superRefine(({ origins, auth }, context) => {
    if (auth.type !== 'oauth') return
    // `host` includes a port that isn't the default, so another port counts as another host. With
    // sign-in at A and one origin at B, a token URL at B passes and one at C is refused.
    const hosts = [auth.authorizationUrl, ...origins].map((url) => new URL(url).host)
    for (const field of SIGN_IN_URLS) {
      const url = auth[field]
      if (url === undefined || hosts.includes(new URL(url).host)) continue
      context.addIssue({
        code: 'custom',
        path: ['auth', field],
        message: `${field} must use the sign-in host or one of the API hosts (add it to origins if the provider really uses it)`,
      })
    }
  })
  .transform(({ reason, ...custom }) => ({ provider: 'custom', operations: [] as string[], reason, custom }))

export type CustomConnectionDeclaration = z.output<typeof customSlot>['custom']

/**
 * `custom` is null exactly for a built-in provider. The name "custom" isn't in the built-in table,
 * so it can come only from a custom slot, whose `operations` are empty.
 */
export interface ConnectionDeclaration {
  provider: string
  operations: string[]
  reason: string
  custom: CustomConnectionDeclaration | null
}

/** One slot of an app's `connections`. */
export const connectionDeclaration = selectSchema<z.ZodType<ConnectionDeclaration>>((input) =>
  'provider' in plainObject(input) ? builtInSlot : customSlot,
)

/** Names exactly what a person reviewed. */
export function customDeclarationDigest(declaration: CustomConnectionDeclaration): string {
  // `reason` has been split off from the declaration, so a new wording of it leaves the digest
  // unchanged.
  return canonicalSha256(declaration)
}

/** Names the services that an account's key may reach. */
export function apiKeyAudience(origins: readonly string[]): string {
  // Sorts a copy, which leaves the caller's array alone and makes the order irrelevant. A repeated
  // origin would change the result; `customSlot` has already removed those.
  return `key:${canonicalSha256([...origins].sort()).slice(0, 48)}`
}

/**
 * Covers the whole sign-in declaration, so another URL, scope or client ID gives another audience.
 * The API origins don't take part.
 */
export function oauthAudience(auth: OAuthAuth): string {
  return `oauth:${canonicalSha256(auth).slice(0, 48)}`
}
