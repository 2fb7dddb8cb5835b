/*
 * Adds an access token to a prepared request as a header, as Basic authentication or as a query
 * parameter. The prepared request stays unchanged, so it can be used again with another token.
 */
import type { CustomConnectionDeclaration } from '../../core/app-config/connection-declarations.ts'
import { encodedForms } from '../encoded-forms.ts'
import type { PreparedRequest } from './proxied-request.ts'

export interface AuthorizedRequest {
  request: PreparedRequest
  /** Every text that would reveal the credential if the service sent it back. */
  forms: string[]
}

/** Puts the credential where the declaration says, over whatever the app has put there. */
export function applyCredential(
  prepared: PreparedRequest,
  auth: CustomConnectionDeclaration['auth'],
  { accessToken, tokenType }: { accessToken: string; tokenType: string },
): AuthorizedRequest {
  // The name is lower-cased because prepared headers are, so the value replaces the app's header
  // and doesn't join it under another spelling.
  const inHeader = (name: string, value: string, ...parts: string[]) => ({
    request: { ...prepared, headers: { ...prepared.headers, [name.toLowerCase()]: value } },
    forms: [accessToken, value, ...parts],
  })
  if (auth.type === 'oauth') return inHeader('authorization', `${tokenType} ${accessToken}`)
  switch (auth.placement) {
    case 'header':
      return inHeader(auth.name, auth.prefix + accessToken)
    case 'basic': {
      const encoded = Buffer.from(accessToken).toString('base64')
      // The part after the first colon: `me:a:b` gives `a:b`. Without a colon `indexOf` gives -1,
      // the slice starts at 0 and the whole token is the key.
      const key = accessToken.slice(accessToken.indexOf(':') + 1)
      return inHeader('authorization', `Basic ${encoded}`, encoded, key)
    }
    case 'query': {
      // A copy, since `set` would otherwise change the URL inside `prepared`. It also removes
      // further parameters of the same name that the app has sent.
      const url = new URL(prepared.url)
      url.searchParams.set(auth.name, accessToken)
      return { request: { ...prepared, url }, forms: encodedForms(accessToken) }
    }
  }
}
