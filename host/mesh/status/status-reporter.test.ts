/*
 * Puts a two-device mesh through the same two troubles twice and counts how often the first device
 * logs each message.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { MeshGroup } from '../testing/mesh-group.ts'

test('the journal hears once what fails in each pass, and why a peer gets nothing, and again when it comes back later', async () => {
  await using group = await MeshGroup.start(2)
  const [device, peer] = group.abc
  const heard: string[] = []
  let isAway = false
  // MeshDevice reads its options in start(), so the restart below is what puts this log in place.
  device.options = { log: (message) => heard.push(message), appIsAway: () => isAway }
  await device.stop()
  await device.start()
  const expected = ['Connect is broken (BROKEN)', `Catch-up passes ${peer.id.slice(0, 8)} by: app-not-ready`]
  for (const times of [1, 2]) {
    isAway = true
    for (let pass = 0; pass < 3; pass++) await group.refresh(31_000)
    isAway = false
    using _fault = group.connect.misbehave('*', { status: 500, code: 'BROKEN', text: 'Connect is broken' })
    for (let pass = 0; pass < 3; pass++) await group.refresh(31_000)
    for (const message of expected)
      assert.equal(heard.filter((one) => one === message).length, times, `${message}\n${heard.join('\n')}`)
    // Two hours exceed the one hour that StatusReporter remembers a text, so round two expects a
    // total of two.
    group.connect.advance(2 * 3_600_000)
  }
})
