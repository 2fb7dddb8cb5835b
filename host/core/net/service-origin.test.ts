/*
 * Checks which service URLs are accepted and which words a refusal carries. One table serves both
 * outcomes, and the stricter host list is tried separately at the end.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { parseServiceOrigin, requireTrustedHttpsUrl } from './service-origin.ts'

test('a configured service is a bare trusted origin', () => {
  const cases: [value: string, loopback: boolean, result: string][] = [
    ['https://api.example/', false, 'https://api.example'],
    ['http://127.0.0.1:8080', true, 'http://127.0.0.1:8080'],
    ['http://[::1]:1', true, 'http://[::1]:1'],
    ['nonsense', true, 'X is not a valid URL'],
    ['https://api.example/v1', true, 'X must be an origin'],
    ['https://u:p@api.example', true, 'X must be an origin'],
    ['https://api.example?a=1', true, 'X must be an origin'],
    ['http://127.0.0.1', false, 'X must use HTTPS'],
    ['http://localhost', true, 'X must use HTTPS or HTTP to a loopback IP address'],
    ['ftp://127.0.0.1', true, 'X must use HTTPS or HTTP to a loopback IP address'],
  ]
  // A result that starts with `http` is the expected origin. Any other is the expected error text,
  // which must stand in both `message` and `userMessage`.
  for (const [value, loopback, result] of cases) {
    const parse = () => parseServiceOrigin(value, { loopback, label: 'X' }).origin
    if (result.startsWith('http')) assert.equal(parse(), result)
    else assert.throws(parse, { message: result, userMessage: result })
  }
  // Unlike a service origin, a trusted URL may have a path and a query.
  assert.equal(requireTrustedHttpsUrl('https://a.example/x?y', ['a.example'], 'X').pathname, '/x')
  // The empty text doesn't parse, yet ends in the same error as a wrong scheme, host or user name.
  for (const value of ['http://a.example', 'https://b.example', 'https://u@a.example', '']) {
    assert.throws(() => requireTrustedHttpsUrl(value, ['a.example'], 'X'), /^Error: X is not trusted$/)
  }
})
