import assert from 'node:assert/strict'
import { test } from 'node:test'
import { enterClosedWorld } from '../../tests/support/closed-world.ts'
import { shareApp } from './testing/shared-app.ts'

await enterClosedWorld()

test('an app that nobody shares opens while Connect is silent', async (t) => {
  const { devices, owner } = await shareApp(t)
  await owner.close()
  using _silent = devices.service.misbehave('*', 'hang')
  const { collaboration } = await owner.open()
  assert.equal(collaboration.workspaceAccess.state, 'control-unavailable')
})

test('while Connect is down local work goes on, and sync resumes when it is back', async (t) => {
  const { devices, owner, join, allHold, eventually } = await shareApp(t)
  const member = await join()
  {
    using _down = devices.service.misbehave('*', { status: 503 })
    assert.partialDeepStrictEqual(await member.status(), { remoteSyncDisabled: true, sync: null })
    await eventually('the Mesh stops', () => !member.collaboration.mesh)
    member.store.create('notes', { id: 'offline' })
  }
  await eventually('Connect is back', async () => (await member.status()).sync)
  await allHold([owner, member], ['early', 'offline'])
})

test('a removed device stops and stays so without Connect, where a member only stops syncing', async (t) => {
  const { owner, join, allHold, eventually } = await shareApp(t)
  const [staying, removed] = [await join(), await join()]
  await owner.collaboration.removeSharingMember(removed.device.deviceId)
  await eventually('the app stops', () => removed.notes === null)
  staying.store.create('notes', { id: 'new key' })
  await allHold([owner, staying], ['early', 'new key'])

  for (const [app, state] of [
    [removed, 'detached'],
    [staying, 'control-unavailable'],
  ] as const) {
    await app.close()
    assert.equal((await app.open({ connect: null })).collaboration.workspaceAccess.state, state)
  }
})
