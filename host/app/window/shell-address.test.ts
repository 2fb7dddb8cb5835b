/*
 * Puts one table of addresses to two shells, one read from the built folder and one that a page
 * server serves. The three flags in a row are the expected answers for the built page, the served
 * page and a request of the served page.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createShellAddress } from './shell-address.ts'

test('only the built page or its server counts as the shell', () => {
  const files = createShellAddress('/app/shell/dist', null)
  const served = createShellAddress('/app/shell/dist', { url: 'http://127.0.0.1:5173/' })
  // `..` is resolved before the folders are compared, so secret.html lies outside, and dist-other
  // shares a prefix but not the folder.
  const cases: [url: string, file: boolean, server: boolean, request: boolean][] = [
    ['file:///app/shell/dist/index.html?x#y', true, false, false],
    ['file:///app/shell/dist', true, false, false],
    ['file:///app/shell/dist/../secret.html', false, false, false],
    ['file:///app/shell/dist-other/index.html', false, false, false],
    ['file://host/app/shell/dist/index.html', false, false, false],
    ['http://127.0.0.1:5173/main.tsx', false, true, true],
    ['ws://127.0.0.1:5173/live', false, false, true],
    ['http://127.0.0.1:5174/', false, false, false],
    ['http://127.0.0.1/', false, false, false],
    ['about:blank', false, false, false],
    ['', false, false, false],
  ]
  for (const [url, file, server, request] of cases) {
    assert.deepEqual(
      [files.isShellUrl(url), served.isShellUrl(url), served.isShellRequestUrl(url)],
      [file, server, request],
      url,
    )
  }
})
