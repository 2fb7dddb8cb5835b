/*
 * Carries one request of an app to a custom connection and brings the cleaned answer back. The
 * grant and the request are checked before a token is fetched; the credential is then applied, the
 * request sent and the answer redacted. Each outcome goes to the audit with the `context` gathered
 * so far.
 */
import { redactText, registerSecretValue } from '../../core/redaction.ts'
import { type ConnectionAudit, reportConnectionFailure } from '../call-reports.ts'
import { connectionError } from '../connection-error.ts'
import type { AccessToken, TokenSource } from '../oauth/account-tokens.ts'
import type { WorkspaceSlots } from '../slots/workspace-slots.ts'
import { applyCredential } from './apply-credential.ts'
import { pinnedFetch, type ResolveHostname } from './pinned-fetch.ts'
import { CONNECTION_BODY_LIMIT, parseProxiedRequest, prepareProxiedRequest } from './proxied-request.ts'
import { buildProxiedResponse, type ProxiedHttpResponse } from './proxied-response.ts'

export interface RequestProxyOptions {
  slots: WorkspaceSlots
  tokens: TokenSource
  audit: ConnectionAudit
  resolveHostname?: ResolveHostname
}

export interface ProxyCall {
  signal?: AbortSignal
  actor?: 'app' | 'assistant'
  /** The digest of the declaration that the person allowed in the chat. */
  expectedDigest?: string
}

/** Sends an app's request to a custom connection, with a credential that the app never sees. */
export async function proxyRequest(
  { slots, tokens, audit, resolveHostname }: RequestProxyOptions,
  slot: string,
  request: unknown,
  { signal, actor = 'app', expectedDigest }: ProxyCall = {},
): Promise<ProxiedHttpResponse> {
  const context: Record<string, unknown> = { slot, actor }
  try {
    const { info, connection } = await slots.resolveGrantedSlot(slot)
    if (!info) {
      throw connectionError('INVALID_REQUEST', `${slot} is a built-in connection; use connections.invoke`)
    }
    const { custom, digest } = info
    // Compared only when the caller passes a digest; without one the current declaration applies.
    if (expectedDigest !== undefined && expectedDigest !== digest) {
      throw connectionError('REVIEW_REQUIRED', `${custom.service} changed after it was allowed; ask again`)
    }
    const prepared = prepareProxiedRequest(custom, parseProxiedRequest(request))
    Object.assign(context, { method: prepared.method, origin: prepared.url.origin })

    // Collects the forms of each token used, because the answer to the second attempt may still
    // echo the first token.
    const sentForms = new Set<string>()
    const send = (token: AccessToken) => {
      const { request, forms } = applyCredential(prepared, custom.auth, token)
      for (const form of forms) {
        // Registered before the request leaves, so that an error from sending it can already be
        // redacted in the catch below.
        registerSecretValue(form)
        sentForms.add(form)
      }
      return pinnedFetch(
        request.url,
        { ...request, signal },
        { maxBytes: CONNECTION_BODY_LIMIT, resolveHostname },
      )
    }
    const { connectionId } = connection
    const token = await tokens.accessToken(connectionId)
    let answer = await send(token)
    // Only OAuth tokens can be refreshed, so with other credentials a 401 goes to the app as the
    // answer. There is one repeat, whatever the method; a second 401 is delivered too.
    if (answer.status === 401 && custom.auth.type === 'oauth') {
      await tokens.refresh(connectionId, token.accessToken)
      answer = await send(await tokens.accessToken(connectionId))
    }
    const response = await buildProxiedResponse(answer, sentForms)
    // Success means that an answer was delivered: a 404 or 500 from the service is audited here,
    // with its status.
    audit('connection_request', { ...context, status: response.status, outcome: 'succeeded' })
    return response
  } catch (error) {
    reportConnectionFailure(audit, context, error)
    if (!(error instanceof Error)) throw error
    // Assigning would throw for a DOMException, whose message is a getter.
    const message = redactText(error.message, { redactHostPaths: false })
    // Changes the error in place, so the caller still gets the same object with its class and
    // code.
    throw Object.defineProperty(error, 'message', { value: message, configurable: true, writable: true })
  }
}
