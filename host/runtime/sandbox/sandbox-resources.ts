/*
 * Ends, makes and removes what the sandbox library holds for one app instance. The sandbox is
 * found by a name derived from the instance ID, volumes and snapshots by their owner labels, so
 * those of other instances are left alone. Ending tries a graceful stop and then a kill, and keeps
 * the record; removing waits for the stop and then deletes the record. Records are fetched anew
 * for each operation and refreshed after a stop, since the next step goes by their state.
 */
import { join } from 'node:path'
import type {
  SandboxLibrary,
  SandboxRecord,
  SandboxState,
  VolumeRecord,
} from '../../../platform/sandbox/sandbox.ts'
import { withDeadline } from '../../core/async/deadline.ts'
import { errorMessage, hasErrorCode } from '../../core/coded-error.ts'
import { ExecutionContractError } from '../contract/execution-contract.ts'
import { finishStateDiskRestore } from '../disks/state-disk-restore.ts'
import type { GuestVolume } from '../policy/guest-layout.ts'
import { isOwnedBy, ownerLabels, ROLE_LABEL, sandboxNameOf } from './sandbox-identity.ts'

const MIB = 1024 ** 2
export const KILL_TIMEOUT_MS = 1000
/**
 * A sandbox in one of these states has to be stopped before its record is removed; in any other
 * state it is removed directly.
 */
const LIVE_SANDBOX_STATES: SandboxState[] = ['starting', 'running', 'draining', 'paused']

export type RuntimeAudit = (operation: string, detail: Record<string, unknown>) => void

export interface SandboxResourcesOptions {
  library: SandboxLibrary
  msbHome: string
  instanceId: string
  stopTimeoutMs?: number
  operationTimeoutMs?: number
  audit?: RuntimeAudit
}

function isLive({ state }: SandboxRecord): boolean {
  return LIVE_SANDBOX_STATES.includes(state)
}

/** What the library keeps on this computer for one app: its sandbox, its volumes, its snapshots. */
export class SandboxResources {
  readonly #options: Required<SandboxResourcesOptions>
  readonly #name: string

  constructor(options: SandboxResourcesOptions) {
    // The given options are spread last, so they win over the defaults.
    this.#options = { stopTimeoutMs: 5000, operationTimeoutMs: 30_000, audit: () => {}, ...options }
    this.#name = sandboxNameOf(options.instanceId)
  }

  /** Ends what an earlier process left running, and tells what it left to keep. */
  async reconcile() {
    const { library, instanceId } = this.#options
    let sandboxesStopped = 0
    let cursor: string | undefined
    // The list comes in pages; a null or empty cursor ends the loop.
    do {
      const page = await library.Sandbox.list({ labels: ownerLabels(instanceId), cursor })
      for (const record of page.sandboxes) {
        // The labels narrow the list to this owner, and the name picks the one sandbox that this
        // class manages.
        if (record.name !== this.#name) continue
        // Ending refreshes the record, so the removal below sees the new state and waits only if
        // the sandbox is still live.
        if (isLive(record)) {
          await this.#end(record)
          sandboxesStopped++
        }
        await this.#remove(record, 'Owned VM stop')
      }
      cursor = page.cursor ?? undefined
    } while (cursor)
    return {
      reconciled: true,
      sandboxesStopped,
      volumesPreserved: (await this.#ownedVolumes()).length,
      snapshotsPreserved: (await this.#ownedSnapshots()).length,
    }
  }

  /** Ends the app's sandbox if there is one, also while it starts. */
  async endSandbox(): Promise<void> {
    // A sandbox that doesn't exist becomes undefined and there is nothing to end; other errors go
    // to the caller.
    const record = await this.#options.library.Sandbox.get(this.#name).catch((error) => {
      if (!hasErrorCode(error, 'sandboxNotFound')) throw error
    })
    if (record && isLive(record)) await this.#end(record)
  }

  /**
   * Asks for a stop within the timeout and kills if that fails. A failed kill is audited with both
   * messages but not thrown, so callers must go by the refreshed state and not take a return as
   * proof that the sandbox is down.
   */
  async #end(record: SandboxRecord): Promise<void> {
    const { stopTimeoutMs, instanceId, audit } = this.#options
    try {
      await record.stopWithTimeout(stopTimeoutMs)
    } catch (stopError) {
      await record.killWithTimeout(KILL_TIMEOUT_MS).catch((killError) => {
        const [stop, kill] = [stopError, killError].map((error) => errorMessage(error).slice(0, 500))
        audit('owned_vm_kill_failed', { instanceId, sandboxName: this.#name, stop, kill })
      })
    }
    await record.refresh()
  }

  /**
   * Waits for a live sandbox up to the operation timeout, then deletes its record. If the sandbox
   * vanishes at any step, the aim is reached and the error is dropped.
   */
  async #remove(record: SandboxRecord, label: string): Promise<void> {
    try {
      if (isLive(record)) {
        await withDeadline(record.waitUntilStopped(), this.#options.operationTimeoutMs, label)
        await record.refresh()
      }
      await record.remove()
    } catch (error) {
      if (!hasErrorCode(error, 'sandboxNotFound')) throw error
    }
  }

  async #ownedVolumes(): Promise<VolumeRecord[]> {
    const volumes = await this.#options.library.Volume.list()
    return volumes.filter(({ labels }) => isOwnedBy(labels, this.#options.instanceId))
  }

  async #ownedSnapshots(): Promise<string[]> {
    const { library, instanceId } = this.#options
    const owned: string[] = []
    for (const { path } of await library.Snapshot.list()) {
      try {
        // The labels are read from the opened snapshot, so each one is opened in turn.
        if (isOwnedBy((await library.Snapshot.open(path)).labels, instanceId)) owned.push(path)
      } catch {
        // One that can't be opened is nobody's to use.
      }
    }
    return owned
  }

  /** Makes the volumes that are missing; answers all of them as they are. */
  async prepareVolumes(expected: readonly GuestVolume[]): Promise<GuestVolume[]> {
    const { library, instanceId, msbHome } = this.#options
    // One listing, taken before anything is created, serves all the expected volumes.
    const existing = new Map((await library.Volume.list()).map((volume) => [volume.name, volume]))
    const prepare = async (volume: GuestVolume): Promise<GuestVolume> => {
      const { name, key } = volume
      const labels = { ...ownerLabels(instanceId), [ROLE_LABEL]: key }
      const found =
        existing.get(name) ??
        (await library.Volume.create(
          volume.kind === 'disk'
            ? { name, labels, kind: 'disk', sizeMib: volume.sizeMib }
            : { name, labels, kind: 'directory', quotaMib: volume.quotaMib },
        ))
      // Kind and owner are checked before the restore below, so a volume that fails the check
      // never has its disk file touched.
      const asFound = asItIs(volume, found, instanceId)
      // Just the volume with the key "state" may have a restore to finish, and it is not returned
      // until that is done.
      if (key === 'state') await finishStateDiskRestore(join(msbHome, 'volumes', name, 'disk.raw'))
      return asFound
    }
    // The volumes are prepared side by side; the answer keeps the order of the expected ones, and
    // one failure rejects the whole call.
    return Promise.all(expected.map(prepare))
  }

  /** Stops and forgets the app's sandbox, if there is one; its volumes stay. */
  async removeSandbox(label = 'System sandbox stop'): Promise<void> {
    // Unlike endSandbox, this never kills: if the stop fails, the error goes to the caller and the
    // record stays.
    const { library, stopTimeoutMs, operationTimeoutMs } = this.#options
    try {
      const record = await library.Sandbox.get(this.#name)
      if (isLive(record)) {
        // The library gets the stop timeout, and the deadline also bounds the call itself in case
        // it doesn't return.
        await withDeadline(record.stopWithTimeout(stopTimeoutMs), operationTimeoutMs, label)
        await record.refresh()
      }
      await this.#remove(record, label)
    } catch (error) {
      if (!hasErrorCode(error, 'sandboxNotFound')) throw error
    }
  }

  async removeVolumes(): Promise<void> {
    const { library } = this.#options
    for (const { name } of await this.#ownedVolumes()) {
      // A volume that disappeared since the listing counts as removed; any other error ends the
      // loop with the remaining volumes untouched.
      await library.Volume.remove(name).catch((error) => {
        if (!hasErrorCode(error, 'volumeNotFound')) throw error
      })
    }
  }

  async removeSnapshots(): Promise<void> {
    for (const path of await this.#ownedSnapshots()) await this.#options.library.Snapshot.remove(path)
  }
}

/**
 * A volume keeps the size that it was made with: the expected one follows the size of this computer's disk,
 * and an app must not lose its data when that changes.
 */
function asItIs(expected: GuestVolume, found: VolumeRecord, instanceId: string): GuestVolume {
  const mismatch = (what: string) =>
    new ExecutionContractError(`Persistent volume ${what} mismatch for ${expected.name}`)
  // Compares only disk against not disk, because the two differ in which size member applies.
  if ((found.kind === 'disk') !== (expected.kind === 'disk')) throw mismatch('kind')
  if (!isOwnedBy(found.labels, instanceId)) throw mismatch('ownership')
  if (expected.kind === 'directory') return { ...expected, quotaMib: found.quotaMib ?? expected.quotaMib }
  // The library reports bytes and the layout counts MiB: 10737418240 / 1048576 = 10240. A capacity
  // that is absent or 0 falls back to the expected size.
  return { ...expected, sizeMib: found.capacityBytes ? found.capacityBytes / MIB : expected.sizeMib }
}
