import assert from 'node:assert/strict'
import { inspect, isDeepStrictEqual } from 'node:util'
import { until } from '../../../tests/support/until.ts'
import { type Device, SharingDevices } from '../../membership/testing/sharing-devices.ts'
import { createIrohTransport } from '../transport/iroh-transport.ts'
import { FaultyNetwork } from './faulty-network.ts'
import { MeshDevice, type Surroundings } from './mesh-device.ts'

export const DAY_MS = 86_400_000
const PASS_MS = 31_000

type GroupOptions = Partial<Omit<Surroundings, 'now'>> & {
  live?: boolean
  /** The group's time passes only with `refresh`: however busy the machine, nothing is sent again for being late. */
  clockStands?: boolean
}

/** Needs the closed world: even without relays, Iroh asks public discovery servers. */
export const overIroh: Omit<Surroundings, 'now'> = {
  transport: ({ membership }) =>
    createIrohTransport({
      secretPath: membership.workspace.paths.syncTransportSecretPath,
      relayMode: 'disabled',
    }),
  options: () => ({ settings: { transportTimeoutMs: 10_000, maintenanceIntervalMs: 30_000 } }),
}

/** The devices of one shared app in one process, with Connect and one clock for all. The first is the owner. */
export class MeshGroup {
  readonly network = new FaultyNetwork()
  readonly sharing: SharingDevices
  readonly devices: MeshDevice[]
  readonly #surroundings: Surroundings

  private constructor(sharing: SharingDevices, options: GroupOptions) {
    this.sharing = sharing
    this.#surroundings = {
      now: sharing.service.now,
      transport: ({ id }) => this.network.transport(id),
      ...options,
    }
    this.devices = [sharing.owner, ...sharing.members].map(
      (device) => new MeshDevice(device, this.#surroundings),
    )
  }

  /** All devices run and have met. */
  static async start(size: number, options: GroupOptions = {}): Promise<MeshGroup> {
    const start = Date.now()
    const now = options.clockStands ? () => start : undefined
    const group = new MeshGroup(await SharingDevices.start({ members: size - 1, now }), options)
    for (const device of group.devices) await device.start(options)
    await group.refresh()
    return group
  }

  get connect() {
    return this.sharing.service
  }

  get running(): MeshDevice[] {
    return this.devices.filter(({ running }) => running)
  }

  get abc(): [MeshDevice, MeshDevice, MeshDevice] {
    return this.devices as [MeshDevice, MeshDevice, MeshDevice]
  }

  /** A device whose app waits for its first data. Everybody knows it; it has not started yet. */
  async join(device?: Device): Promise<MeshDevice> {
    const joiner = new MeshDevice(await this.sharing.addMember(device), this.#surroundings)
    joiner.joining = true
    this.devices.push(joiner)
    this.abc[0].mesh.transfers.prepareApproval({
      requestId: joiner.id,
      peerId: joiner.id,
      payload: {},
    })
    for (const device of this.devices) {
      for (const certificate of this.sharing.owner.authority().members.values()) {
        device.membership.authority().addMember(certificate)
        if (device.running) device.mesh.peers.memberAdded(certificate.deviceId, 4, 'membership')
      }
    }
    return joiner
  }

  /** Ends the owner's approval job, as when the joiner's first data has been queued. */
  endApproval({ id }: MeshDevice): void {
    const states = [
      'connect-approved',
      'membership-queued',
      'shape-queued',
      'shape-activated',
      'snapshot-queued',
      'completed',
    ] as const
    for (const state of states) this.abc[0].mesh.transfers.advance(`approval:${id}`, state)
  }

  /** Removes a member. The others learn of the new key epoch at their next pass. */
  async remove(device: MeshDevice): Promise<void> {
    await device.stop()
    this.devices.splice(this.devices.indexOf(device), 1)
    await this.sharing.owner.connect.removeMember(this.sharing.owner.workspace, device.id)
  }

  /** The device writes while it reaches nobody. Of its edits, only those with these numbers have come to these members. */
  async writeCutOff(
    device: MeshDevice,
    count: number,
    arrived: [member: MeshDevice, from: number, to: number][],
  ): Promise<void> {
    this.network.isolated.add(device.id)
    device.mesh.connect!.mailboxDelivery = () => false
    device.write(count)
    for (const [member, from, to] of arrived) {
      const range = await device.bridge.range(device.id, from, to)
      assert(range.outcome === 'committed')
      await member.bridge.apply(range.operations, 1, device.id)
    }
  }

  /** One refresh pass on each running device, some time later. */
  async refresh(afterMs = 0): Promise<void> {
    this.connect.advance(afterMs)
    await Promise.all(this.running.map(({ mesh }) => mesh.refresh()))
    for (const device of this.running.filter(({ outdated }) => outdated)) {
      await device.stop()
      await device.start()
    }
  }

  /** All running devices hold the same records and have nothing left to do. */
  get inStep(): boolean {
    const [first, ...others] = this.running
    return (
      this.running.every(
        ({ mesh }) =>
          mesh.diagnostics.status().state === 'up to date' && mesh.diagnostics.pendingCount() === 0,
      ) && others.every((device) => isDeepStrictEqual(device.records(), first?.records()))
    )
  }

  /** Waits without a refresh pass. `PATIENCE`, in seconds, makes a test that is stuck tell its state sooner. */
  async until(what: string, look: () => unknown): Promise<void> {
    await until(what, look, { seconds: Number(process.env.PATIENCE ?? 240) }).catch((cause) => {
      throw new Error(`Waited in vain: ${what}\n${this.#describe()}`, { cause })
    })
  }

  /** Lets refresh passes go by, as the service's own timer would. */
  async passesUntil(what: string, look: () => unknown, passMs = PASS_MS): Promise<void> {
    await this.until(what, async () => {
      if (await look()) return true
      await this.refresh(passMs)
      return false
    })
  }

  settle(): Promise<void> {
    return this.passesUntil('all devices in step', () => this.inStep)
  }

  /** As `settle`, while every person agrees to each repair that is offered. */
  settleWithRepairs(): Promise<void> {
    return this.passesUntil('all devices in step', async () => {
      await this.confirmRepairs()
      return this.inStep
    })
  }

  async confirmRepairs(devices = this.running): Promise<void> {
    for (const { mesh } of devices) {
      for (const { peerId } of mesh.repairs.all().filter(({ state }) => state === 'reset-required')) {
        // Connect may be away, or the offer be overtaken; the person then tries again.
        await mesh.repairRequests
          .confirmRepair(peerId, { confirmed: true, evidenceId: 'a-recovery-point' })
          .catch(() => {})
      }
    }
  }

  async [Symbol.asyncDispose](): Promise<void> {
    await Promise.all(this.devices.map((device) => device.stop()))
    await this.sharing.dispose()
  }

  #describe(): string {
    const states = this.running.map((device) => {
      const { state, error, pending } = device.mesh.diagnostics.status()
      const { queues, repairs } = device.mesh.diagnostics.summary()
      const waiting = device.mesh.diagnostics
        .inboundQueue()
        .filter(({ state }) => state !== 'acked' && state !== 'rejected')
      const [records, reasons, errors] = [
        device.records().length,
        new Set(device.reasons()),
        new Set(waiting.map(({ lastError }) => lastError)),
      ]
      return {
        id: device.id.slice(0, 6),
        state,
        error,
        pending,
        records,
        queues,
        repairs: repairs.states,
        reasons,
        errors,
      }
    })
    return inspect(states, { depth: 4, breakLength: 160 })
  }
}
