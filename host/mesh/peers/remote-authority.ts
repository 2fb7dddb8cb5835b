import { fields } from '../../../runtime/app-sync/protocol/values.mts'
import { hasErrorCode } from '../../core/coded-error.ts'
import type { MeshMessageType } from '../../membership/envelopes/mesh-envelope.ts'
import { MESH_MAINTENANCE_INTERVAL_MS, meshList, meshNumber } from '../mesh-context.ts'
import type { MeshService } from '../mesh-service.ts'

const CONTROL_PROOF_TTL_MS = MESH_MAINTENANCE_INTERVAL_MS
/** All that a device may exchange while it lacks the owner's word on a generation: how else could it get that? */
const TOWARDS_ADMISSION: ReadonlySet<MeshMessageType> = new Set(['presence', 'membership', 'ack'])

export const awaitsAdmission = (error: unknown) => hasErrorCode(error, 'AWAITING_GENERATION_ADMISSION')

/** Whether this device may talk to a peer now: both are members, and Connect knows no newer epoch or generation. */
export class RemoteAuthority {
  readonly #mesh: MeshService
  #proof: { takenAt: number; check: Promise<void> } | null = null
  #newerKeyNotedAt = Number.NEGATIVE_INFINITY

  constructor(mesh: MeshService) {
    this.#mesh = mesh
  }

  /** Goes by what this device knows, and asks nobody. */
  checkRemoteAuthority(peerId: string): void {
    this.#mesh.authority.assertMemberActive(this.#mesh.identity.deviceId)
    this.#mesh.authority.assertMemberActive(peerId)
  }

  /** Also asks Connect, if its last answer is old. `type` is that of the message to exchange. */
  async assertRemoteAuthority(peerId: string, type?: MeshMessageType): Promise<void> {
    this.checkRemoteAuthority(peerId)
    if (!this.#mesh.connect) return
    await this.#controlProof().catch((error) => {
      if (!type || !TOWARDS_ADMISSION.has(type) || !awaitsAdmission(error)) throw error
    })
    this.checkRemoteAuthority(peerId)
  }

  peerMembershipError(peerId: string): unknown {
    try {
      this.#mesh.authority.assertMemberActive(peerId)
      return null
    } catch (error) {
      return error
    }
  }

  /** Makes the next check ask Connect again. */
  refreshAuthority(): void {
    this.#proof = null
  }

  /** A message under a newer key can't be verified, and anyone can send one. So it counts once in a while. */
  noteNewerKey(): void {
    const { now, defer } = this.#mesh
    if (Math.abs(now() - this.#newerKeyNotedAt) < CONTROL_PROOF_TTL_MS) return
    this.#newerKeyNotedAt = now()
    defer(() => this.checkControl())
  }

  async checkControl(): Promise<void> {
    await this.#mesh.connect?.assertControl()
    await this.#syncConnectGeneration()
  }

  #controlProof(): Promise<void> {
    const now = this.#mesh.now()
    if (this.#proof && Math.abs(now - this.#proof.takenAt) < CONTROL_PROOF_TTL_MS) return this.#proof.check
    const check = this.checkControl().catch((error) => {
      if (this.#proof?.check === check) this.#proof = null
      throw error
    })
    this.#proof = { takenAt: now, check }
    return check
  }

  async #syncConnectGeneration(): Promise<void> {
    const { connect, authority, handlers, mailbox, currentGeneration } = this.#mesh
    if (!connect) return
    const before = currentGeneration()
    const published = meshNumber(fields(await connect.dataGenerationStatus()).generation)
    // An answer from before this device switched says nothing about the new generation.
    if (currentGeneration() !== before) return this.#syncConnectGeneration()
    if (published === before) return
    if (published < before) throw new Error('Connect data generation is behind local authority')
    if (!handlers['data-generation']) throw new Error('Mesh has no data generation handler')
    const entries = meshList(await connect.pendingDataGenerations(before)).map(fields)
    const historical = entries.some(
      ({ certificate }) => fields(certificate).membershipKeyEpoch !== authority.workspace.epoch,
    )
    // The owner vouches there for the generations of earlier keys.
    if (historical) await mailbox.pollMailbox({ admissionOnly: true })
    for (const entry of entries) {
      // A message from the owner may have brought the same generation meanwhile.
      if (Number(fields(entry.certificate).generation) < currentGeneration()) continue
      await handlers['data-generation'](entry, { source: 'connect' })
    }
    if (currentGeneration() !== published)
      throw new Error('Local data generation did not reach Connect control state')
  }
}
