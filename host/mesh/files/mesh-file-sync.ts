import { EventEmitter } from 'node:events'
import type { DatabaseSync } from 'node:sqlite'
import { backOffMs } from '../../core/async/back-off.ts'
import { abortError, errorMessage } from '../../core/coded-error.ts'
import type { FileSyncCounts } from '../../core/records/sharing-records.ts'
import type { MeshService } from '../mesh-service.ts'
import { downloadFile } from './download-file.ts'
import { type FileJob, FileJobs } from './file-jobs.ts'
import { type FilePeerContext, hasAppFileOperations } from './file-peers.ts'
import { createFileRequestHandler } from './serve-file.ts'

const MAX_INVENTORY_FILES = 1_000_000
const BURST_MS = { pause: 300, atMost: 5_000 }

export interface MeshFileSyncOptions extends Omit<FilePeerContext, 'now' | 'connectTime'> {
  db: DatabaseSync
  now?: () => number
  connectTime?: () => number
  /** Without the app, nothing is fetched, and no attempt counts as failed. */
  appReady?: () => boolean
  maxConcurrent?: number
  retryBaseMs?: number
  retryMaxMs?: number
}

export interface FileSyncStatus extends FileSyncCounts {
  downloading: number
}

/** Null where the app or the transport carries no files. */
export function fileSyncOf(mesh: MeshService): MeshFileSync | null {
  const { db, identity, authority, workspaceId, transport, appBridge, remoteAuthority, peers, connect } = mesh
  if (!transport.files || !hasAppFileOperations(appBridge)) return null
  return new MeshFileSync({
    db: db.connection,
    identity,
    transport: transport.files,
    bridge: appBridge,
    appReady: mesh.appReady,
    now: mesh.now,
    connectTime: () => connect?.time() ?? mesh.now(),
    authority: {
      workspaceId,
      keyEpoch: () => authority.workspace.epoch,
      generation: mesh.currentGeneration,
      assertRemote: (deviceId) => remoteAuthority.assertRemoteAuthority(deviceId),
      memberPublicKeyPem: (deviceId) => authority.assertMemberActive(deviceId).publicKeyPem,
      localEndpointId: () => {
        const endpoint = transport.getLocalEndpointInfo()
        return 'endpointId' in endpoint ? endpoint.endpointId : null
      },
      holders: () => peers.online(),
    },
  })
}

/** Records travel as operations; this fetches the files that they refer to, and serves this device's own. */
export class MeshFileSync extends EventEmitter<{ 'file-ready': [{ hash: string; bytes: number }] }> {
  readonly #context: FilePeerContext
  readonly #appReady: () => boolean
  readonly #limits: { maxConcurrent: number; retryBaseMs: number; retryMaxMs: number }
  readonly #jobs: FileJobs
  readonly #downloads = new Map<string, { controller: AbortController; ended: Promise<void> }>()
  #phase: 'active' | 'paused' | 'stopped' = 'active'
  #knownHolders = new Set<string>()
  #reconciling: Promise<void> | null = null
  #reconcileAgain = false
  #retryTimer: NodeJS.Timeout | undefined
  #burst: { endsBy: number; timer?: NodeJS.Timeout } | null = null

  constructor({
    db,
    now = Date.now,
    connectTime = now,
    appReady = () => peers.bridge.ready !== false,
    maxConcurrent = 2,
    retryBaseMs = 5_000,
    retryMaxMs = 300_000,
    ...peers
  }: MeshFileSyncOptions) {
    super()
    this.#context = { ...peers, now, connectTime }
    this.#appReady = appReady
    this.#limits = { maxConcurrent, retryBaseMs, retryMaxMs }
    this.#jobs = new FileJobs(db)
    peers.transport.serve(createFileRequestHandler(this.#context, () => this.#phase === 'active'))
  }

  /** Brings the jobs in line with the app's inventory. A call during a pass asks for one more. */
  reconcile(): Promise<void> {
    this.#reconcileAgain = true
    this.#reconciling ??= Promise.resolve().then(async () => {
      try {
        while (this.#reconcileAgain) {
          this.#reconcileAgain = false
          await this.#reconcileOnce()
        }
      } finally {
        this.#reconciling = null
      }
    })
    return this.#reconciling
  }

  /** For an edit, which may name a new file. Edits come in bursts, and each pass lists all of the app's files. */
  reconcileAfterBurst(onFailure: (error: unknown) => void): void {
    const now = performance.now()
    this.#burst ??= { endsBy: now + BURST_MS.atMost }
    clearTimeout(this.#burst.timer)
    const wait = Math.min(BURST_MS.pause, this.#burst.endsBy - now)
    this.#burst.timer = setTimeout(() => {
      this.#burst = null
      this.reconcile().catch(onFailure)
    }, wait).unref()
  }

  /** Starts the downloads that are due and have room, and sets the timer for the next. */
  kick(): void {
    clearTimeout(this.#retryTimer)
    // The Mesh's next refresh pass after the app's return kicks again.
    if (!this.#appReady()) return
    const { maxConcurrent, retryMaxMs } = this.#limits
    while (this.#phase === 'active' && this.#downloads.size < maxConcurrent) {
      const job = this.#jobs.next([...this.#downloads.keys()])
      if (!job) return
      const waitMs = job.dueAt - this.#context.now()
      if (waitMs > 0) {
        this.#retryTimer = setTimeout(() => this.kick(), Math.min(waitMs, retryMaxMs)).unref()
        return
      }
      this.#start(job)
    }
  }

  /** Resolves when no pass and no download runs. */
  async settled(): Promise<void> {
    while (this.#reconciling || this.#downloads.size > 0) {
      await Promise.allSettled([this.#reconciling, ...this.#downloads.values().map(({ ended }) => ended)])
    }
  }

  status(): FileSyncStatus {
    return { ...this.#jobs.totals([...this.#downloads.keys()]), downloading: this.#downloads.size }
  }

  pause(): void {
    if (this.#phase === 'active') this.#halt('paused')
  }

  resume(): void {
    if (this.#phase !== 'paused') return
    this.#phase = 'active'
    // The Mesh's next refresh pass reconciles again and reports a failure.
    this.reconcile().catch(() => {})
  }

  /** Downloads don't record who serves them, so all of them start again with the holders that remain. */
  abortPeer(_deviceId: string): void {
    this.#abortAll('peer removed')
  }

  async stop(): Promise<void> {
    this.#halt('stopped')
    await this.settled()
  }

  #halt(phase: 'paused' | 'stopped'): void {
    this.#phase = phase
    clearTimeout(this.#retryTimer)
    clearTimeout(this.#burst?.timer)
    this.#burst = null
    this.#abortAll(phase)
  }

  #abortAll(reason: string): void {
    for (const { controller } of this.#downloads.values()) controller.abort(abortError(reason))
  }

  async #reconcileOnce(): Promise<void> {
    const { bridge, authority, now } = this.#context
    if (this.#phase !== 'active' || !this.#appReady()) return
    const holders = new Set(authority.holders().map(({ deviceId }) => deviceId))
    if (!holders.isSubsetOf(this.#knownHolders)) this.#jobs.wakeThoseWaitingForHolder()
    this.#knownHolders = holders

    const seen = new Set<string>()
    const missing = new Set<string>()
    let cursor: string | null = null
    do {
      const page = await bridge.fileInventory(cursor)
      if (this.#phase !== 'active') return
      const fresh = page.files.filter(({ hash }) => !seen.has(hash) && seen.add(hash))
      // An app whose pages go round in a circle would hold the Mesh's refresh pass for ever.
      if (page.nextCursor !== null && (fresh.length === 0 || seen.size > MAX_INVENTORY_FILES)) {
        throw new Error('File inventory does not end')
      }
      const wanted = fresh.filter(({ state }) => state !== 'ready')
      for (const { hash } of wanted) missing.add(hash)
      this.#jobs.add(wanted, now())
      cursor = page.nextCursor
    } while (cursor !== null)

    const obsolete = this.#jobs.hashes().filter((hash) => !missing.has(hash))
    for (const hash of obsolete.filter((hash) => !seen.has(hash))) {
      this.#downloads.get(hash)?.controller.abort(abortError('no longer referenced'))
    }
    this.#jobs.remove(obsolete)
    this.kick()
  }

  #start(job: FileJob): void {
    const controller = new AbortController()
    const ended = this.#attempt(job, controller.signal)
      .finally(() => this.#downloads.delete(job.hash))
      .then((isReady) => {
        if (isReady) this.emit('file-ready', { hash: job.hash, bytes: job.bytes })
        this.kick()
      })
      // Only the database can fail here. The job stays due, and the next reconcile reports the failure.
      .catch(() => {})
    this.#downloads.set(job.hash, { controller, ended })
  }

  async #attempt(job: FileJob, signal: AbortSignal): Promise<boolean> {
    try {
      await downloadFile(this.#context, job, signal)
    } catch (error) {
      if (!signal.aborted && this.#appReady()) this.#recordFailure(job, errorMessage(error))
      return false
    }
    if (this.#phase === 'stopped') return false
    this.#jobs.remove([job.hash])
    return true
  }

  #recordFailure(job: FileJob, reason: string): void {
    const { retryBaseMs, retryMaxMs } = this.#limits
    const now = this.#context.now()
    const dueAt = now + backOffMs(Math.min(job.attempts, 10), { baseMs: retryBaseMs, maxMs: retryMaxMs })
    this.#jobs.recordFailure(job, { reason, now, dueAt })
  }
}
