/*
 * Carries the requests to OAuth endpoints and turns their answers into plain records or coded
 * errors. Form posts register their secrets for redaction and then join the general request path,
 * which checks the host, sends, reads a bounded body, parses it and judges the status. The caller
 * supplies the fetch function, so built-in and app-declared providers share all these rules.
 */
import { runWithDeadline } from '../../core/async/deadline.ts'
import { CodedError } from '../../core/coded-error.ts'
import { nonEmptyString, plainObject, tryParseJson } from '../../core/loose-values.ts'
import { readBoundedBody } from '../../core/net/bounded-body.ts'
import { requireTrustedHttpsUrl } from '../../core/net/service-origin.ts'
import { redactText, registerSecretValue } from '../../core/redaction.ts'
import { encodedForms } from '../encoded-forms.ts'
import { pinnedFetch, type ResolveHostname } from '../proxy/pinned-fetch.ts'

/**
 * One MiB, enforced by the pinned client and again when the body is read.
 */
const OAUTH_MAX_RESPONSE_BYTES = 1_048_576
const OAUTH_REQUEST_TIMEOUT_MS = 15_000
/**
 * Form fields whose values are registered for redaction before they are sent. A new secret field
 * must be added here.
 */
const OAUTH_SECRET_FORM_FIELDS = ['code', 'code_verifier', 'refresh_token', 'client_secret', 'token']

interface EndpointInit {
  method: string
  headers: Record<string, string>
  body?: string
}

/** The platform's `fetch` for a built-in provider; `pinnedClient` for endpoints that an app has declared. */
export type OAuthFetch = (
  url: URL,
  init: EndpointInit & { signal: AbortSignal; redirect: 'manual' },
) => Promise<Response>

export interface ProviderDescriptor {
  id: string
  audience: string
  trustedHosts: readonly string[]
}

export interface EndpointOptions {
  provider: ProviderDescriptor
  /** Names the endpoint in errors. */
  label: string
}

export type EndpointAnswer = Record<string, unknown>

export function pinnedClient(resolveHostname?: ResolveHostname): OAuthFetch {
  return async (url, init) => {
    const { status, body } = await pinnedFetch(url, init, {
      resolveHostname,
      maxBytes: OAUTH_MAX_RESPONSE_BYTES,
    })
    // Wrapped in a Response so that both kinds of fetch look alike to the caller. Headers are not
    // carried over; the request path reads only status and body.
    return new Response(body, { status })
  }
}

/** Any answer but 2xx is a failure, a redirect too. Its `oauthCode` is the answer's `error`. */
export async function oauthEndpointRequest(
  fetch: OAuthFetch,
  url: string,
  { method = 'GET', headers = {}, body }: Partial<EndpointInit>,
  { provider, label }: EndpointOptions,
): Promise<EndpointAnswer> {
  // Runs before anything is sent, as the headers or body may carry tokens.
  const target = requireTrustedHttpsUrl(url, provider.trustedHosts, label)
  async function exchange(signal: AbortSignal): Promise<EndpointAnswer> {
    // With manual redirects a 302 comes back as it is and fails the ok check below, so credentials
    // do not follow it to an unchecked host.
    const response = await fetch(target, { method, headers, body, signal, redirect: 'manual' })
    const oversized = () => new Error(`${label} response is oversized`)
    // Read before the status is judged, because a failed answer explains itself in its body.
    const answer = parseAnswer(await readBoundedBody(response.body, OAUTH_MAX_RESPONSE_BYTES, oversized))
    if (!response.ok) throw endpointFailure(label, response.status, answer)
    return answer
  }
  // The 15 seconds span the whole exchange, reading the body included.
  return runWithDeadline(exchange, {
    ms: OAUTH_REQUEST_TIMEOUT_MS,
    error: () => new Error(`${label} timed out`),
  })
}

export function oauthFormPost(
  fetch: OAuthFetch,
  url: string,
  fields: Record<string, string | undefined>,
  options: EndpointOptions,
): Promise<EndpointAnswer> {
  const form = new URLSearchParams()
  for (const [name, value] of Object.entries(fields)) {
    // Absent and empty values are left out instead of being sent as blank fields.
    if (!value) continue
    // Registers the encoded forms of a secret, since an echoed request may show it in one of them.
    if (OAUTH_SECRET_FORM_FIELDS.includes(name)) encodedForms(value).forEach(registerSecretValue)
    form.set(name, value)
  }
  const headers = { 'content-type': 'application/x-www-form-urlencoded', accept: 'application/json' }
  return oauthEndpointRequest(fetch, url, { method: 'POST', headers, body: form.toString() }, options)
}

/** Some servers answer with a form where the standard asks for JSON. */
function parseAnswer(bytes: Buffer): EndpointAnswer {
  const text = bytes.toString()
  const json = tryParseJson(text)
  // "access_token=abc&expires_in=3600" becomes two members, both strings, which is why the token
  // schema also takes expires_in as text.
  return json === undefined ? Object.fromEntries(new URLSearchParams(text)) : plainObject(json)
}

function endpointFailure(label: string, status: number, answer: EndpointAnswer): CodedError {
  const oauthCode = nonEmptyString(answer.error) || null
  // Prefers the server's description, then its error code. The text comes from outside and may
  // repeat request data, so it is redacted and capped at 500 characters.
  const description = redactText(nonEmptyString(answer.error_description, oauthCode ?? 'request failed'), {
    redactHostPaths: false,
    maxLength: 500,
  })
  const failure = new CodedError('OAUTH_ENDPOINT_FAILED', `${label} failed (${status}): ${description}`)
  return Object.assign(failure, { oauthCode })
}
