import { resolve } from 'node:path'
import type { RunningSandbox } from '../../../platform/sandbox/sandbox.ts'
import { requireThat, validateArgv } from '../contract/execution-contract.ts'
import { GUEST_SYSTEM_PATH } from '../policy/guest-layout.ts'
import type { MaintenanceHold } from './maintenance-hold.ts'
import { type Allocation, createSparseSnapshot, type SparseSnapshot } from './sparse-snapshot.ts'
import { countMissingFiles, hashStateContent, ROOT_WORK_TIMEOUT_MS, type StateDisk } from './state-disk.ts'
import {
  completeStateDiskRestore,
  finishStateDiskRestore,
  type StateDiskImage,
  type StateRestoreRecord,
  stageStateDiskRestore,
} from './state-disk-restore.ts'
import type { SystemSnapshot, SystemSnapshots } from './system-snapshots.ts'

const ROOT_TIMEOUT_MS = { least: 1000, usual: ROOT_WORK_TIMEOUT_MS, most: 1_800_000 }
const ROOT_ENVIRONMENT = {
  PATH: GUEST_SYSTEM_PATH,
  DEBIAN_FRONTEND: 'noninteractive',
  LC_ALL: 'C.UTF-8',
}

export interface StateDiskCapture extends Allocation, Omit<StateDisk, 'path'> {
  captureMethod: SparseSnapshot['method']
  contentSha256: string
  /** Null when they could not be counted. */
  missingFiles: number | null
}

export interface RootCommandResult {
  status: 'succeeded' | 'failed'
  exitCode: number
  stdout: string
  stderr: string
}

/** What some work may do while it has an app's guest to itself. Nothing of it works after the release. */
export interface MaintenanceLease {
  /** Copies the data disk, for use before the next power cut. The guest stays stopped until the release. */
  captureTo(destination: string, signal?: AbortSignal): Promise<StateDiskCapture>
  /** Boots on the image. Until `commit`, a crash or the release brings the previous disk back. */
  restoreFrom(
    source: string,
    image: StateDiskImage,
  ): Promise<{ restored: true; logicalBytes: number; rawSha256: string }>
  commit(): Promise<void>
  rollback(): Promise<void>
  rootExec(argv: readonly string[], options?: { timeoutMs?: number }): Promise<RootCommandResult>
  snapshot(name: string, options?: { role?: string }): Promise<SystemSnapshot>
  activate(path: string): Promise<{ path: string; digest: string }>
  /** Like `activate`, but its failure marks the backend as failed. */
  rollbackTo(path: string): Promise<{ path: string; digest: string }>
  /** Admits commands, file operations and the app while `check` runs. */
  verify<T>(check: () => T | Promise<T>): Promise<T>
  release(): Promise<void>
}

/** The backend as a lease sees it. */
export interface MaintainedGuest {
  readonly snapshots: SystemSnapshots
  readonly operationTimeoutMs: number
  isAttached(): boolean
  /** Whether it runs also when nobody works in it. */
  isKept(): boolean
  ensure(): Promise<RunningSandbox>
  stop(): Promise<unknown>
  locateStateDisk(): Promise<StateDisk>
  rollbackFailed(error: unknown): void
}

interface QuietDisk extends StateDisk, Pick<StateDiskCapture, 'contentSha256' | 'missingFiles'> {}

export class GuestLease implements MaintenanceLease {
  readonly #hold: MaintenanceHold
  readonly #guest: MaintainedGuest
  readonly #resumeOnRelease: boolean
  readonly #firstSnapshotPath: string | null
  #disk: QuietDisk | null = null
  #pendingRestore: StateRestoreRecord | null = null

  constructor(hold: MaintenanceHold, guest: MaintainedGuest, { resume }: { resume: boolean }) {
    this.#hold = hold
    this.#guest = guest
    this.#resumeOnRelease = resume
    this.#firstSnapshotPath = guest.snapshots.activePath
  }

  #requireHeld(): void {
    requireThat(this.#hold.held, `Secure runtime ${this.#hold.operation} has ended`)
  }

  async #quiesce(): Promise<QuietDisk> {
    const guest = this.#guest
    // A guest that booted since has the disk mounted again, and may have changed it.
    if (this.#disk && !guest.isAttached()) return this.#disk
    const sandbox = await guest.ensure()
    const missingFiles = await countMissingFiles(sandbox, guest.operationTimeoutMs)
    const contentSha256 = await hashStateContent(sandbox)
    await guest.stop()
    this.#disk = { ...(await guest.locateStateDisk()), contentSha256, missingFiles }
    return this.#disk
  }

  async #resume(): Promise<void> {
    if (!this.#guest.isAttached() && this.#guest.isKept()) await this.#guest.ensure()
  }

  async captureTo(destination: string, signal?: AbortSignal): Promise<StateDiskCapture> {
    this.#requireHeld()
    signal?.throwIfAborted()
    const { path, ...disk } = await this.#quiesce()
    const options = { signal, durable: false }
    const { method, ...allocation } = await createSparseSnapshot(path, resolve(destination), options)
    return { ...allocation, captureMethod: method, ...disk }
  }

  async restoreFrom(source: string, image: StateDiskImage) {
    this.#requireHeld()
    const { path } = await this.#quiesce()
    // A second transaction would take the first one's uncommitted disk for the previous one.
    if (this.#pendingRestore) await this.#undoRestore()
    try {
      this.#pendingRestore = await stageStateDiskRestore(path, resolve(source), image)
      await this.#guest.ensure()
    } catch (error) {
      await this.#undoRestore().catch((undoError) => {
        throw new AggregateError(
          [error, undoError],
          'App-data restore failed and the previous app data could not be restored',
        )
      })
      await this.#guest.ensure().catch(() => {
        // The backend's status tells of this one; the caller needs the first failure.
      })
      throw error
    }
    const { logicalBytes, rawSha256 } = image
    return { restored: true as const, logicalBytes, rawSha256 }
  }

  async commit(): Promise<void> {
    this.#requireHeld()
    const record = this.#pendingRestore
    this.#pendingRestore = null
    if (record && this.#disk) await completeStateDiskRestore(this.#disk.path, record)
  }

  async rollback(): Promise<void> {
    this.#requireHeld()
    await this.#undoRestore()
    await this.#resume()
  }

  async #undoRestore(): Promise<void> {
    if (!this.#disk) return
    this.#pendingRestore = null
    try {
      await this.#guest.stop()
      await finishStateDiskRestore(this.#disk.path)
    } catch (error) {
      this.#guest.rollbackFailed(error)
      throw error
    }
  }

  async rootExec(argv: readonly string[], options: { timeoutMs?: number } = {}): Promise<RootCommandResult> {
    this.#requireHeld()
    const [program, ...args] = validateArgv(argv, 'Trusted root command')
    const { least, usual, most } = ROOT_TIMEOUT_MS
    const timeoutMs = Math.min(most, Math.max(least, options.timeoutMs || usual))
    const sandbox = await this.#guest.ensure()
    const { success, exitCode, stdout, stderr } = await sandbox.execWith(program!, {
      args,
      cwd: '/',
      user: 'root',
      env: ROOT_ENVIRONMENT,
      timeoutMs,
    })
    return { status: success ? 'succeeded' : 'failed', exitCode, stdout, stderr }
  }

  async snapshot(name: string, { role = 'system-layer' } = {}): Promise<SystemSnapshot> {
    this.#requireHeld()
    const { snapshots } = this.#guest
    const path = snapshots.pathFor(name)
    await this.#guest.stop()
    return snapshots.create(path, role)
  }

  async activate(path: string) {
    this.#requireHeld()
    const guest = this.#guest
    const snapshot = await guest.snapshots.verify(path)
    if (guest.isAttached()) await guest.stop()
    const previousPath = guest.snapshots.activePath
    guest.snapshots.activePath = snapshot.path
    try {
      await guest.ensure()
    } catch (error) {
      // Otherwise every later boot would fail on the same snapshot.
      guest.snapshots.activePath = previousPath
      throw error
    }
    return snapshot
  }

  async rollbackTo(path: string) {
    this.#requireHeld()
    try {
      return await this.activate(path)
    } catch (error) {
      this.#guest.snapshots.activePath = this.#firstSnapshotPath
      this.#guest.rollbackFailed(error)
      throw error
    }
  }

  async verify<T>(check: () => T | Promise<T>): Promise<T> {
    this.#requireHeld()
    this.#hold.admitting = true
    try {
      return await check()
    } finally {
      this.#hold.admitting = false
    }
  }

  async release(): Promise<void> {
    if (!this.#hold.held) return
    try {
      // The next open would undo it, and with it all that the person had entered since.
      if (this.#pendingRestore) await this.#undoRestore()
      if (this.#resumeOnRelease) await this.#resume()
    } finally {
      this.#hold.release()
    }
  }
}
