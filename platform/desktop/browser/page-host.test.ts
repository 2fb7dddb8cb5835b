/*
 * Puts a `PageHost` behind a real HTTP server and fetches from it, to show that files inside the
 * page's folder are answered and that paths leading elsewhere get an empty 404. It ends with the
 * way back from browser addresses to file URLs.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { pathToFileURL } from 'node:url'
import { surroundings } from '../testing/test-surroundings.ts'
import { PageHost } from './page-host.ts'

test('the page is its folder and nothing around it', async (t) => {
  const around = surroundings(t)
  around.write('secret', 'keep out')
  around.write('page-other/x.js', 'keep out')
  around.write('page/a file.js', 'let it = 1')
  const index = around.write('page/index.html', '<title>page</title>')
  const host = new PageHost()
  const shown = host.showFile(index)
  const { url, server } = await around.serve((request, response) => {
    host.answer(new URL(request.url!, shown), request, response)
  })
  server.keepAliveTimeout = 1
  const get = async (target: string) => {
    const response = await fetch(new URL(target, url))
    return `${response.status} ${await response.text()}`
  }
  assert.equal(await get('/index.html'), '200 <title>page</title>')
  assert.equal(await get('/a%20file.js'), '200 let it = 1')
  // The URL parser already turns `/%2e%2e/secret` into `/secret`; `..%2f` survives until the host
  // decodes it, and `page-other` shares the prefix `page`.
  for (const stray of [
    '/%2e%2e/secret',
    '/..%2fsecret',
    '/%2e%2e%2fpage-other%2fx.js',
    '/%00',
    '/%zz',
    '/no',
  ]) {
    assert.equal(await get(stray), '404 ', stray)
  }

  const file = pathToFileURL(index).href
  assert.equal(host.toCallerUrl(`${shown}?a#b`), `${file}?a#b`)
  assert.equal(host.toCallerUrl('http://127.0.0.1:5173/index.html'), 'http://127.0.0.1:5173/index.html')
})
