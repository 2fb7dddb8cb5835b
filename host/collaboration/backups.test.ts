import assert from 'node:assert/strict'
import { test } from 'node:test'
import { enterClosedWorld } from '../../tests/support/closed-world.ts'
import type { OpenApp } from './testing/open-app.ts'
import { shareApp } from './testing/shared-app.ts'

await enterClosedWorld()

/** Confirms the repairs that the devices offer each other, as the person does. */
async function confirmRepairs({ collaboration }: OpenApp): Promise<void> {
  for (const { peerId, state } of collaboration.mesh?.repairStates() ?? []) {
    if (state === 'reset-required') await collaboration.confirmSharingRepair(peerId)
  }
}

test('a member whose backup is older than the last version gets that version and all data', async (t) => {
  const { owner, join, run, publish, allHold, eventually } = await shareApp(t)
  const member = await join()
  await member.close()
  const putBack = member.backUp()
  await run(await member.open())
  await publish('second', [member])
  owner.store.create('notes', { id: 'late' })
  await allHold([owner, member], ['early', 'late'])
  await member.close()
  putBack()
  await run(await member.open())
  assert.equal(member.version, 'first')
  await eventually('the version', async () => {
    await owner.status()
    return member.version === 'second'
  })
  owner.store.create('notes', { id: 'later' })
  await eventually('all data', async () => {
    await confirmRepairs(member)
    return member.notes?.length === 3
  })
})
