/*
 * Measures how the size of the roster affects sealing and opening envelopes and loading an
 * authority. Each benchmark builds a temporary workspace per size, times repeated synchronous
 * calls and returns a line of text. `using` deletes the workspace's folder when its round ends.
 */
import { milliseconds } from '../../../tests/bench/timing.ts'
import { MeshCrypto } from '../envelopes/mesh-crypto.ts'
import { certifiedWorkspace } from './certified-workspace.ts'

const ROSTER_SIZES = [3, 256]
const ENVELOPES = 2000
const LOADS = 10

function withMembers(size: number) {
  const shared = certifiedWorkspace()
  const authority = shared.load()
  while (authority.members.size < size) {
    const device = shared.newDevice()
    authority.members.set(device.deviceId, shared.certify(device))
  }
  // The certificates went straight into the map in memory, so without this a later `load()` would
  // not find them in the file.
  authority.persist()
  return shared
}

function millisecondsEach(times: number, step: (index: number) => unknown): number {
  const all = milliseconds(() => {
    for (let index = 0; index < times; index++) step(index)
  })
  return all / times
}

export function envelopes(): string {
  const results = ROSTER_SIZES.map((size) => {
    using shared = withMembers(size)
    const crypto = new MeshCrypto(shared.load())
    const message = { type: 'operations', payload: 'x'.repeat(1000), senderIdentity: shared.owner } as const
    const sealed: unknown[] = []
    // Turns the mean time into a rate: 0.5 ms a call gives 2000 a second.
    const perSecond = (step: (index: number) => unknown) =>
      Math.round(1000 / millisecondsEach(ENVELOPES, step))
    // Must run before the opening: it fills `sealed` with one envelope for each index that
    // `crypto.open` then reads.
    const sealing = perSecond(() => sealed.push(crypto.seal(message)))
    return `${sealing} sealed and ${perSecond((index) => crypto.open(sealed[index]))} opened with ${size} members`
  })
  return `envelopes of 1 kB a second: ${results.join('; ')}`
}

export function loadingAnAuthority(): string {
  const results = ROSTER_SIZES.map((size) => {
    using shared = withMembers(size)
    return `${millisecondsEach(LOADS, () => shared.load()).toFixed(1)} ms with ${size} members`
  })
  return `loading an authority: ${results.join('; ')}`
}
