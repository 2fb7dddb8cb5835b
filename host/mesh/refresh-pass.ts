import { EarlyRetry } from '../core/async/early-retry.ts'
import { SingleFlight } from '../core/async/single-flight.ts'
import type { ConnectMeshAdapter } from '../membership/connect/connect-mesh-adapter.ts'
import { OFFLINE_STATE } from '../membership/connect/service-status.ts'
import type { MeshStore } from './database/mesh-store.ts'
import { outboxHolds } from './database/queue-indexes.ts'
import { isAppGone } from './mesh-error.ts'
import type { MeshService } from './mesh-service.ts'
import { awaitsAdmission } from './peers/remote-authority.ts'

/** All that the Mesh does by the clock. Every step can be repeated, so a pass that fails costs only time. */
export class RefreshPass {
  /** Connect may have missed one request only, on which messages of either direction wait for a pass. */
  readonly retry = new EarlyRetry(() => this.run())
  readonly #mesh: MeshService
  readonly #flight = new SingleFlight<void>()
  #connectUnreachable = false

  constructor(mesh: MeshService) {
    this.#mesh = mesh
  }

  get current(): Promise<void> | null {
    return this.#flight.current
  }

  /** Never rejects: a failure becomes the status, until a pass ends without one. */
  async run({ replayInbound = true } = {}): Promise<void> {
    if (this.#mesh.life.started) await this.#flight.run(() => this.#pass(replayInbound))
  }

  /** For news that a pass under way may have missed. */
  async runAnew(): Promise<void> {
    await this.current
    await this.run()
  }

  async #pass(replayInbound: boolean): Promise<void> {
    const { db, life, now, defer, report, handlers, generationJobs } = this.#mesh
    const { connect, remoteAuthority, transportLife, mailbox, inbound, outbox } = this.#mesh
    const { frontiers, identities, offers, repairRequests, sameRecords, snapshotTransfers, files } =
      this.#mesh
    const earlierFailure = report.failure
    /** Those after which the pass goes on. */
    const failures: unknown[] = []
    let replayed = !replayInbound
    const steps = [
      () => recallDistantAttempts(db, now()),
      () => connect && this.#meetConnect(connect, failures),
      // Side by side: the last edits of a device that is off by now lie in the mailbox, and dialling it takes long.
      async () => {
        // Without a transport, the mailbox still works.
        const dialled = transportLife.ensureTransportStarted().then(
          () => this.#dialAll(),
          (error) => failures.push(error),
        )
        try {
          if (connect || !replayed) {
            await mailbox.pollMailbox().catch((error) => {
              // Sync with devices that are online needs no mailbox.
              failures.push(error)
              return inbound.replayInbound()
            })
          }
          replayed = true
        } finally {
          await dialled
        }
      },
      () => identities.forgetForgedReceipts().catch(report.noteError),
      () => sameRecords.refresh().catch(report.noteError),
      () => this.#catchUpAll(failures),
      () => outbox.flush(),
      () => frontiers.compactOutbound(),
      () => offers.settle(),
      () => repairRequests.settle(),
      () => repairRequests.askAgain(),
      () => snapshotTransfers.releasePins(),
      () => files?.reconcile().catch(report.noteError),
      () => this.#requestMissingRanges().catch(report.noteError),
      () => this.#greetAbsent().catch(report.noteError),
    ]
    remoteAuthority.refreshAuthority()
    try {
      for (const step of steps) if (life.started) await step()
      if (report.failure === earlierFailure) report.failure = null
      const failure = failures.find((error) => !isAppGone(error))
      if (failure === undefined) report.settle()
      else report.fail(failure)
    } catch (error) {
      // The pass's own failure is the one to report.
      if (!replayed) await inbound.replayInbound().catch(() => {})
      report.fail(error)
    }
    // Only one of them is the status.
    for (const failure of failures) report.log(failure)
    if (report.failure?.state !== OFFLINE_STATE) this.retry.end()
    defer(() => generationJobs.incomplete().length > 0 && handlers.generationMaintenance?.())
  }

  async #meetConnect(connect: ConnectMeshAdapter, failures: unknown[]): Promise<void> {
    const { identity, transport, remoteAuthority, peers, transportLife, inbound, defer } = this.#mesh
    const wasUnreachable = this.#connectUnreachable
    this.#connectUnreachable = true
    await remoteAuthority.checkControl().catch((error) => {
      // Only a peer can bring that, and it must know where this device is.
      if (!awaitsAdmission(error)) throw error
      failures.push(error)
    })
    await connect.heartbeat(transport.getLocalEndpointInfo())
    this.#connectUnreachable = false
    if (wasUnreachable) inbound.wake()
    peers.endWithBlocked('connect-revoked')
    const others = (await connect.discover()).filter(({ deviceId }) => deviceId !== identity.deviceId)
    for (const { deviceId, transport, syncProtocol, capabilitySource } of others) {
      if (remoteAuthority.peerMembershipError(deviceId)) continue
      peers.recipient(deviceId).transport = transport
      peers.recordCapability(deviceId, syncProtocol, capabilitySource ?? 'connect')
    }
    if (peers.count === 0 && others.length > 0 && !transportLife.awaitsStrangers) {
      transportLife.awaitsStrangers = true
      // This pass starts the transport, and the next tells Connect where it is.
      defer(() => this.runAnew())
    }
    remoteAuthority.refreshAuthority()
  }

  /** Side by side: each device that is away costs a whole timeout. */
  async #dialAll(): Promise<void> {
    const { peers, presence } = this.#mesh
    const greetings = peers.all().map(async ({ deviceId, link }) => {
      try {
        await link.dial()
        link.markOnline()
        await presence.sendCapability(deviceId)
      } catch {
        link.markOffline()
      }
    })
    await Promise.all(greetings)
  }

  async #greetAbsent(): Promise<void> {
    for (const { deviceId, link } of this.#mesh.peers.all()) {
      if (!link.online) await this.#mesh.presence.leaveGreeting(deviceId)
    }
  }

  async #catchUpAll(failures: unknown[]): Promise<void> {
    for (const peerId of this.#mesh.peers.ids()) {
      const result = await this.#mesh.catchUp.catchUpPeer(peerId)
      if ('error' in result) failures.push(result.error)
      await this.#mesh.offers.offerOrphans(peerId).catch((error) => failures.push(error))
      await this.#mesh.initialState.supply(peerId).catch((error) => failures.push(error))
    }
  }

  async #requestMissingRanges(): Promise<void> {
    const { db, appBridge, appReady, peers, catchUp, ranges, diagnostics } = this.#mesh
    const status = appReady() && (await appBridge.syncStatus?.())
    if (!status) return
    catchUp.noteHistory(status)
    diagnostics.captureReceipts(status)
    for (const peerId of peers.ids()) {
      // Requests would pile up for a peer that is away.
      if (!outboxHolds(db, peerId, 'sync-control')) ranges.requestMissingRanges(peerId, status.receiptState)
    }
  }
}

/** No queue puts off its next attempt for longer, jitter included. */
const LONGEST_WAIT_MS = 400_000

/** After the clock has been set back, what was to be tried again soon would wait until the old time had come again. */
function recallDistantAttempts(db: MeshStore, now: number): void {
  const distant = 'next_attempt_at > ?'
  const latest = now + LONGEST_WAIT_MS
  db.unsynced(() => {
    const outboxRows = `SELECT row FROM outbox_index WHERE ${distant}`
    db.run(`UPDATE mesh_outbox SET next_attempt_at = 0 WHERE rowid IN (${outboxRows})`, latest)
    db.run(
      `UPDATE mesh_inbound SET next_attempt_at = 0 WHERE ${distant} AND state IN ('received','app-committed','ack-pending')`,
      latest,
    )
    db.run(`UPDATE mesh_file_jobs SET next_attempt_at = 0 WHERE ${distant}`, latest)
  })
}
