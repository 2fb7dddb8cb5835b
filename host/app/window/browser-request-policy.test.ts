/*
 * Tests the request policy in two ways: directly, with a table of addresses and a made-up
 * resolver, and through its installation on a fake browser session. The first shows which requests
 * and frame navigations pass, the second that refusals keep being enforced after their reports are
 * throttled.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { BrowserSession } from '../../../platform/desktop/desktop.ts'
import { createBrowserRequestPolicy, installBrowserRequestPolicy } from './browser-request-policy.ts'

/**
 * The second name mixes a public with a private address, and that one private address is enough to
 * refuse the host.
 */
const ADDRESSES: Record<string, string[]> = {
  'api.example': ['8.8.8.8', '2001:4860:4860::8888'],
  'half.example': ['8.8.8.8', '10.0.0.5'],
}

test('a window with an app in it reaches the app, the shell and public hosts only', async () => {
  const policy = createBrowserRequestPolicy({
    getAssignedUrl: () => 'http://127.0.0.1:4000/',
    isShellUrl: (url) => url.startsWith('http://127.0.0.1:5173/'),
    resolveHost: async (name) => {
      const found = ADDRESSES[name]
      if (!found) throw new Error('no such name')
      return found
    },
  })
  const cases: [url: string, allowed: boolean][] = [
    ['http://127.0.0.1:4000/x', true],
    ['ws://127.0.0.1:4000/live', true],
    ['https://127.0.0.1:4000/', false],
    ['http://127.0.0.1:4001/', false],
    ['http://localhost:4000/', false],
    ['http://127.0.0.1:5173/main.js', true],
    ['https://8.8.8.8/', true],
    ['http://[::1]:4000/', false],
    ['http://[2001:4860:4860::8888]/', true],
    ['http://192.168.1.10/', false],
    ['wss://api.example/socket', true],
    ['https://half.example/', false],
    ['https://unknown.example/', false],
    ['http://x.localhost./', false],
    ['data:text/plain,x', true],
    ['not a url', false],
  ]
  for (const [url, allowed] of cases) assert.equal(await policy.allowRequest(url), allowed, url)

  // Frames are held tighter than requests: the shell, public hosts and data addresses that a page
  // may load are refused as pages in a frame, and so is the app's own WebSocket address.
  const frames: [url: string, allowed: boolean][] = [
    ['about:blank', true],
    ['http://127.0.0.1:4000/page', true],
    ['ws://127.0.0.1:4000/', false],
    ['https://api.example/', false],
    ['http://127.0.0.1:5173/', false],
    ['data:text/html,x', false],
  ]
  for (const [url, allowed] of frames) assert.equal(policy.allowFrameNavigation(url), allowed, url)

  const idle = createBrowserRequestPolicy({ getAssignedUrl: () => '', resolveHost: async () => [] })
  assert.equal(await idle.allowRequest('http://127.0.0.1:4000/'), false)
})

test('a page that asks for the same refused host for ever does not fill the journal', async () => {
  const reports: string[] = []
  let guard: (url: string) => unknown = () => {}
  installBrowserRequestPolicy({
    session: {
      // Keeps the guard that the installation hands over, so the test can call it as the browser
      // would.
      setRequestGuard: (given: typeof guard) => {
        guard = given
      },
      onDownloadCancelled: () => () => {},
    } as unknown as BrowserSession,
    getAssignedUrl: () => '',
    report: (message) => reports.push(message),
  })
  for (let request = 0; request < 1000; request++) {
    // Each of the 1000 requests must be refused, including those whose report is dropped.
    assert.equal(await guard('http://192.168.1.10/'), false)
  }
  // The report names the origin only, so paths and queries stay out of the journal.
  assert.equal(reports[0], 'Blocked browser request to http://192.168.1.10')
  // A second may end while they are asked.
  assert.ok(reports.length >= 10 && reports.length <= 100, `${reports.length}`)
})
