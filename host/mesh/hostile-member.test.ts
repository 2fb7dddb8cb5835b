/*
 * Plays random histories in which three honest devices write, refresh and restart while a fourth
 * member sends them lies. The fourth is then removed, and the others must end with all notes and
 * with equal forged records. A fifth device joins after that, and the same check runs again with
 * it included. The steps are drawn from a seeded source, and the set of written notes is what each
 * check compares against.
 */
import { test } from 'node:test'
import { randomFrom } from '../../runtime/app-sync/testing/random.ts'
import { sendLie } from './testing/hostile-member.ts'
import type { MeshDevice } from './testing/mesh-device.ts'
import { MeshGroup } from './testing/mesh-group.ts'

// `SEED` chooses the first history, and `HISTORIES` how many are played from there on.
const first = Number(process.env.SEED ?? 4)
/**
 * With neither variable set, seeds 4 and 5 are played; `SEED` alone plays just that one.
 */
const count = Number(process.env.HISTORIES ?? (process.env.SEED ? 1 : 2))
const STEPS = 40

async function play(seed: number): Promise<void> {
  const random = randomFrom(seed)
  await using group = await MeshGroup.start(4)
  const honest = group.devices.slice(0, 3)
  const hostile = group.devices.at(-1)!
  // It exists from the start, so that lies can name its id long before it joins.
  const stranger = group.sharing.addDevice()
  const written = new Set<string>()
  const write = (device: MeshDevice) => {
    const id = `note-${written.size}`
    device.store.create('notes', { id })
    written.add(id)
  }
  // Each pass confirms the repairs that wait for a reset. A confirmation that fails is ignored, as
  // the next pass tries again.
  const settle = (what: string) =>
    group.passesUntil(what, async () => {
      for (const { mesh } of honest) {
        for (const { peerId } of mesh.repairs.all().filter(({ state }) => state === 'reset-required'))
          await mesh.repairRequests
            .confirmRepair(peerId, { confirmed: true, evidenceId: 'a-recovery-point' })
            .catch(() => {})
      }
      // The number of missing notes serves as a truth value: 0 means that the device has them all.
      const lacks = (device: MeshDevice) =>
        written.difference(new Set(device.records().map(({ id }) => id))).size
      // Each may have been sent others under the same numbers.
      const forged = new Set(honest.map((device) => JSON.stringify(device.records('forged'))))
      return group.inStep && !honest.some(lacks) && forged.size === 1
    })

  for (let step = 0; step < STEPS; step++) {
    // Of ten draws, six send a lie, two write, one refreshes and one restarts a device.
    const chance = random(10)
    const device = honest[random(3)]!
    if (chance < 6) await sendLie(hostile, honest, stranger.deviceId, random)
    else if (chance < 8) write(device)
    else if (chance === 8) await group.refresh(31_000).then(() => group.confirmRepairs(honest))
    else await device.kill().then(() => device.start())
  }
  await group.remove(hostile)
  write(honest[0]!)
  await group.refresh()
  await settle('all edits everywhere')

  const joiner = await group.join(stranger)
  await joiner.start()
  const [{ mesh }] = group.abc
  await mesh.initialState.sendPreparedInitialState(joiner.id, await mesh.initialState.prepareInitialState())
  group.endApproval(joiner)
  await group.passesUntil('the first data', () => !joiner.joining)
  // From here on, settling also demands the earlier notes from the joiner.
  honest.push(joiner)
  for (const device of honest) write(device)
  await settle('the edits of a device that joined later')
}

for (let seed = first; seed < first + count; seed++) {
  test(`a member that sends whatever it can sign does no harm that outlasts it (seed ${seed})`, () =>
    play(seed))
}
