import { milliseconds } from '../../../tests/bench/timing.ts'
import { readDeliveryPolicy } from '../authority/authority-file.ts'
import { MeshCrypto } from '../envelopes/mesh-crypto.ts'
import { certifiedWorkspace } from './certified-workspace.ts'

const ROSTER_SIZES = [3, 256]
const ENVELOPES = 2000
const LOADS = 50

function withMembers(size: number) {
  const shared = certifiedWorkspace()
  const authority = shared.load()
  while (authority.members.size < size) {
    const device = shared.newDevice()
    authority.members.set(device.deviceId, shared.certify(device))
  }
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
    const authority = shared.load()
    const deliveryPolicy = () => readDeliveryPolicy(shared.file, shared.workspace.workspaceId)
    const crypto = new MeshCrypto({ ...authority, deliveryPolicy })
    for (const member of authority.members.values()) crypto.addMember(member)
    const message = { type: 'operations', payload: 'x'.repeat(1000), senderIdentity: shared.owner } as const
    const sealed: unknown[] = []
    const perSecond = (step: (index: number) => unknown) =>
      Math.round(1000 / millisecondsEach(ENVELOPES, step))
    const sealing = perSecond(() => sealed.push(crypto.seal(message)))
    return `${sealing} sealed and ${perSecond((index) => crypto.open(sealed[index]))} opened with ${size} members`
  })
  return `envelopes of 1 kB a second: ${results.join('; ')}`
}

export function loadingAnAuthority(): string {
  const results = ROSTER_SIZES.map((size) => {
    using shared = withMembers(size)
    const first = millisecondsEach(1, () => shared.load())
    const later = millisecondsEach(LOADS, () => shared.load())
    return `${first.toFixed(1)} ms at first and then ${later.toFixed(2)} ms with ${size} members`
  })
  return `loading an authority: ${results.join('; ')}`
}
