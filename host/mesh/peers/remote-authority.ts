import { fields } from '../../../runtime/app-sync/protocol/values.mts'
import { hasErrorCode } from '../../core/coded-error.ts'
import type { MeshMessageType } from '../../membership/envelopes/mesh-envelope.ts'
import { meshList, meshNumber } from '../database/mesh-fields.ts'
import type { MeshContext } from '../mesh-context.ts'
import { MESH_MAINTENANCE_INTERVAL_MS } from '../mesh-options.ts'

const CONTROL_PROOF_TTL_MS = MESH_MAINTENANCE_INTERVAL_MS
/** All that a device may exchange while it lacks the owner's word on a generation: how else could it get that? */
const TOWARDS_ADMISSION: ReadonlySet<MeshMessageType> = new Set(['presence', 'membership', 'ack'])

export const awaitsAdmission = (error: unknown) => hasErrorCode(error, 'AWAITING_GENERATION_ADMISSION')

type Dependencies = MeshContext & {
  /** Looks in the mailbox for the owner's word on the generations of earlier key epochs. */
  collectAdmission(): Promise<unknown>
}

/** Whether this device may talk to a peer now: both are members, and Connect knows no newer epoch or generation. */
export class RemoteAuthority {
  readonly #deps: Dependencies
  #proof: { takenAt: number; check: Promise<void> } | null = null
  #newerKeyNotedAt = Number.NEGATIVE_INFINITY

  constructor(deps: Dependencies) {
    this.#deps = deps
  }

  checkRemoteAuthority(peerId: string): void {
    this.#deps.crypto.assertMemberActive(this.#deps.identity.deviceId)
    this.#deps.crypto.assertMemberActive(peerId)
  }

  /** `type` is that of the message to exchange. */
  async assertRemoteAuthority(peerId: string, type?: MeshMessageType): Promise<void> {
    this.checkRemoteAuthority(peerId)
    if (!this.#deps.connect) return
    await this.#controlProof().catch((error) => {
      if (!type || !TOWARDS_ADMISSION.has(type) || !awaitsAdmission(error)) throw error
    })
    this.checkRemoteAuthority(peerId)
  }

  peerMembershipError(peerId: string): unknown {
    try {
      this.#deps.crypto.assertMemberActive(peerId)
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
    const { now, defer } = this.#deps
    if (Math.abs(now() - this.#newerKeyNotedAt) < CONTROL_PROOF_TTL_MS) return
    this.#newerKeyNotedAt = now()
    defer(() => this.checkControl())
  }

  async checkControl(): Promise<void> {
    await this.#deps.connect?.assertControl()
    await this.#syncConnectGeneration()
  }

  #controlProof(): Promise<void> {
    const now = this.#deps.now()
    if (this.#proof && Math.abs(now - this.#proof.takenAt) < CONTROL_PROOF_TTL_MS) return this.#proof.check
    const check = this.checkControl().catch((error) => {
      if (this.#proof?.check === check) this.#proof = null
      throw error
    })
    this.#proof = { takenAt: now, check }
    return check
  }

  async #syncConnectGeneration(): Promise<void> {
    const { connect, crypto, handlers, currentGeneration, collectAdmission } = this.#deps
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
      ({ certificate }) => fields(certificate).membershipKeyEpoch !== crypto.workspace.epoch,
    )
    if (historical) await collectAdmission()
    for (const entry of entries) {
      // A message from the owner may have brought the same generation meanwhile.
      if (Number(fields(entry.certificate).generation) < currentGeneration()) continue
      await handlers['data-generation'](entry, { source: 'connect' })
    }
    if (currentGeneration() !== published)
      throw new Error('Local data generation did not reach Connect control state')
  }
}
