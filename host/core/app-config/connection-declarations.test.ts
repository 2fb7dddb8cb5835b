/*
 * Checks how a declared connection slot is parsed, from its normal form to the wording and place
 * of its faults. The objects at the top are accepted slots of three kinds: a built-in provider, an
 * API key and an OAuth sign-in. The tests copy them with a few fields changed, so a different
 * result comes from those fields. Parsed slots of one's own service also go through the digest and
 * audience functions, which must not depend on order.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { formatSchemaError } from '../schema-checks.ts'
import {
  apiKeyAudience,
  connectionDeclaration,
  customDeclarationDigest,
  type OAuthAuth,
  oauthAudience,
} from './connection-declarations.ts'

/**
 * Says nothing about where the key goes, so on its own it leads to the default place, a Bearer
 * token in the Authorization header.
 */
const apiKey = { type: 'api_key', instructions: 'Create a key under Settings.' }
/**
 * The origin ends in a slash, which the parsed slot must not have any more.
 */
const keySlot = {
  service: 'Weather',
  origins: ['https://api.weather.example/'],
  auth: apiKey,
  reason: 'Forecasts',
}
/**
 * The token URL shares the host of the sign-in page, and the userinfo URL uses an origin of the
 * slot below. The scopes are unsorted, with one of them twice.
 */
const oauth = {
  type: 'oauth',
  authorizationUrl: 'https://sign-in.example/authorize',
  tokenUrl: 'https://sign-in.example/token',
  userinfoUrl: 'https://api.notes.example/me',
  registrationUrl: 'https://sign-in.example/register',
  scopes: ['write', 'read', 'read'],
}
const oauthSlot = {
  service: 'Notes',
  origins: ['https://files.notes.example', 'https://api.notes.example'],
  auth: oauth,
  reason: 'Notes',
}
/**
 * The blanks around the second operation belong to the input and are trimmed by the parser.
 */
const driveSlot = { provider: 'google-drive', operations: ['files.get', ' files.list '], reason: 'Photos' }

test('a built-in slot names its operations', () => {
  assert.deepEqual(connectionDeclaration.parse(driveSlot), {
    provider: 'google-drive',
    operations: ['files.get', 'files.list'],
    reason: 'Photos',
    custom: null,
  })
})

test('a key has one place in the request', () => {
  const { instructions } = apiKey
  const header = {
    type: 'api_key',
    placement: 'header',
    name: 'Authorization',
    prefix: 'Bearer ',
    instructions,
  }
  // Basic authentication uses the same Authorization header, so only placement and prefix differ
  // from the default.
  const basic = { ...header, placement: 'basic', prefix: 'Basic ' }
  for (const [placement, normalized] of [
    [{}, header],
    [
      { header: 'X-Key', prefix: '' },
      { ...header, name: 'X-Key', prefix: '' },
    ],
    [{ query: 'key' }, { ...header, placement: 'query', name: 'key', prefix: '' }],
    [{ basic: { username: 'api' } }, { ...basic, username: 'api' }],
    [{ basic: { usernameLabel: ' Account ' } }, { ...basic, usernameLabel: 'Account' }],
  ]) {
    const slot = connectionDeclaration.parse({ ...keySlot, auth: { ...apiKey, ...placement } })
    // Whichever of header, query or basic was written, the normal form has the same placement and
    // name fields. A key in the query gets an empty prefix, not "Bearer ".
    assert.deepEqual(slot.custom?.auth, normalized)
    assert.deepEqual(slot.custom?.origins, ['https://api.weather.example'])
  }
})

test('the order of origins and scopes changes neither digest nor audience', () => {
  // The second slot lists its origins in reverse and its scopes sorted and without the duplicate.
  // Both must parse to the same meaning.
  const [one, other] = [
    oauthSlot,
    { ...oauthSlot, origins: oauthSlot.origins.toReversed(), auth: { ...oauth, scopes: ['read', 'write'] } },
  ].map((slot) => connectionDeclaration.parse(slot).custom!)
  assert.deepEqual((one!.auth as OAuthAuth).scopes, ['read', 'write'])
  // If order counted, merely rearranging a declaration would make it look like a different one.
  assert.equal(customDeclarationDigest(one!), customDeclarationDigest(other!))
  assert.equal(oauthAudience(one!.auth as OAuthAuth), oauthAudience(other!.auth as OAuthAuth))
  // The 48 hexadecimal digits stand for 24 bytes.
  assert.match(oauthAudience(one!.auth as OAuthAuth), /^oauth:[0-9a-f]{48}$/)
  assert.equal(apiKeyAudience(['b', 'a']), apiKeyAudience(['a', 'b']))
})

test('a fault is told with its place', () => {
  const notPublic = 'must be a public HTTPS URL without credentials, secrets, or fragment'
  const key = (auth: object) => ({ ...keySlot, auth: { ...apiKey, ...auth } })
  // A field set to undefined overrides the copied one, which is how a case takes registrationUrl
  // away.
  const signIn = (auth: object) => ({ ...oauthSlot, auth: { ...oauth, ...auth } })
  // Thirty-three times "x" is too many, repeated and unknown all at once, yet only the count is
  // told.
  const operations = 'operations: must contain 1 to 32 operation IDs'
  // One message covers neither field, both fields and a username with a colon, since Basic
  // authentication ends the username at the first colon.
  const basicFault = 'auth.basic: basic needs either a fixed username or a usernameLabel'
  // "constructor" is tried as a provider because ordinary objects inherit a member of that name,
  // which a plain lookup would take for an entry.
  const cases: [unknown, string][] = [
    [{ ...driveSlot, operations: ['files.get', 'files.get'] }, 'operations: cannot contain duplicates'],
    [{ ...driveSlot, operations: Array(33).fill('x') }, operations],
    [{ ...driveSlot, operations: 'files.get' }, operations],
    [
      { ...driveSlot, operations: ['files.delete'] },
      'operations: requests an unknown google-drive operation',
    ],
    ...['custom', 'constructor'].map((provider): [unknown, string] => [
      { ...driveSlot, provider },
      'provider: is not built in; declare service, origins and auth instead',
    ]),
    [{ ...keySlot, reason: ' ' }, 'reason: must explain the connection without secrets'],
    [
      { ...keySlot, service: 'a\u0007b' },
      'service: must be 1 to 60 characters of plain text without credentials',
    ],
    [{ ...keySlot, origins: [] }, 'origins: must list 1 to 8 HTTPS origins'],
    [{ ...keySlot, origins: Array(9).fill('https://a.example') }, 'origins: must list 1 to 8 HTTPS origins'],
    [{ ...keySlot, origins: ['https://a.example/v1'] }, 'origins.0: must be an origin without a path'],
    [{ ...keySlot, docsUrl: 'docs' }, 'docsUrl: must be a public HTTPS URL'],
    ...[
      'http://a.example',
      'https://localhost',
      'https://10.0.0.1',
      'https://[::1]',
      'https://user@a.example',
      'https://a.example/#x',
      'https://a.example/?api_key=1',
      'https://a.example/?q=lin_api_12345678',
    ].map((docsUrl): [unknown, string] => [{ ...keySlot, docsUrl }, `docsUrl: ${notPublic}`]),
    [{ ...keySlot, auth: { type: 'magic' } }, 'auth: type must be api_key or oauth'],
    [
      key({ header: 'X-Key', query: 'key' }),
      'auth: places the key in a header, a query parameter or basic, not several',
    ],
    ...['Cookie', 'host', 'Proxy-Authorization', 'a b'].map((header): [unknown, string] => [
      key({ header }),
      'auth.header: is not an allowed header name',
    ]),
    [key({ prefix: 'é' }), 'auth.prefix: is invalid'],
    [key({ query: '1' }), 'auth.query: is not a valid parameter name'],
    [key({ basic: {} }), basicFault],
    [key({ basic: { username: 'a', usernameLabel: 'b' } }), basicFault],
    [key({ basic: { username: 'a:b' } }), basicFault],
    [
      signIn({ registrationUrl: undefined }),
      'auth.registrationUrl: is required for dynamic client registration',
    ],
    [signIn({ clientMode: 'public_client' }), 'auth.clientId: is required for a public client'],
    [
      signIn({ clientId: 'xoxb-12345678', clientMode: 'public_client' }),
      'auth.clientId: must not be a credential',
    ],
    [
      signIn({ tokenUrl: 'https://third.example/token' }),
      'auth.tokenUrl: tokenUrl must use the sign-in host or one of the API hosts (add it to origins if the provider really uses it)',
    ],
  ]
  for (const [slot, fault] of cases) {
    const { error } = connectionDeclaration.safeParse(slot)
    // The whole text is compared, so a second fault would fail the case. For an accepted slot
    // error is undefined, which does not match either.
    assert.equal(error && formatSchemaError(error), fault)
  }
})
