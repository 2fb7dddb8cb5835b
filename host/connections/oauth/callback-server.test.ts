/*
 * Checks that the first request to the callback path decides the outcome, even a faulty one, and
 * that a good callback after it gets 409. Each case brings one faulty query and the message it
 * must lead to.
 */
import assert from 'node:assert/strict'
import { once } from 'node:events'
import { connect } from 'node:net'
import { text } from 'node:stream/consumers'
import { test } from 'node:test'
import { startOAuthCallbackServer } from './callback-server.ts'

for (const [query, message] of [
  ['state=other&code=c', 'OAuth callback state mismatch'],
  ['state=s&code=c&error=access_denied', 'OAuth authorization failed: access_denied'],
  ['state=s', 'OAuth callback omitted the authorization code'],
]) {
  test(`the first callback decides: ${message}`, async () => {
    const { redirectUri, result } = await startOAuthCallbackServer({ state: 's' })
    const second = connect(Number(new URL(redirectUri).port), '127.0.0.1')
    await once(second, 'connect')
    // The headers are left unfinished, so the server holds this connection open but sees no
    // request until the rest is sent.
    second.write('GET /oauth/callback?state=s&code=c HTTP/1.1\r\n')
    // Another path must not end the wait.
    assert.equal((await fetch(new URL('/favicon.ico', redirectUri))).status, 404)
    assert.equal((await fetch(`${redirectUri}?${query}`)).status, 400)
    second.write('host: localhost\r\nconnection: close\r\n\r\n')
    assert.match(await text(second), /^HTTP\/1.1 409/)
    await assert.rejects(result, { message })
  })
}
