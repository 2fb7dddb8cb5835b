import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createAppNameTool, createAppRuntimeTool, createGrantedFoldersTool } from './app-tools.ts'
import { toolCalls } from './testing/tool-calls.ts'
import type { ToolServices } from './tool-services.ts'

test('the agent names an app once, and never renames one', async () => {
  let name = 'Untitled app'
  const appName = { current: () => name, rename: (given: string) => (name = given) }
  const { answer, failure } = toolCalls([createAppNameTool({ appName })])
  for (const wrong of [' ', 'x'.repeat(61)]) {
    assert.equal(await failure('app_name', { name: wrong }), 'Use a name of 1 to 60 characters.')
  }
  assert.equal(await answer('app_name', { name: ' Plants ' }), 'The app is now called "Plants".')
  assert.match(await failure('app_name', { name: 'Ferns' }), /already called "Plants"/)
  assert.equal(name, 'Plants')
  assert.match(await toolCalls([createAppNameTool({})]).failure('app_name', { name: 'A' }), /not available/)
})

test('granted folders are told by their guest path alone', async () => {
  const guestPath = `/grants/${'a'.repeat(32)}`
  const folder = { label: '', guestPath, mode: 'read-only' as const, hostPath: '/home/someone/taxes' }
  const list = () => [folder, { ...folder, guestPath: guestPath.slice(0, -1) }]
  const { answer } = toolCalls([createGrantedFoldersTool({ grantedFolders: { list } })])
  assert.deepEqual(JSON.parse(await answer('granted_folders')), [
    { label: 'Folder', guestPath, mode: 'read-only' },
  ])
})

test('a stopped turn does not wait for the app to restart', async () => {
  const runtime = { restart: () => new Promise(() => {}) } as ToolServices['runtime']
  const stop = new AbortController()
  const call = createAppRuntimeTool({ runtime }).execute('call', { action: 'restart' }, stop.signal, () => {})
  stop.abort()
  assert.equal((await call).isError, true)
})
