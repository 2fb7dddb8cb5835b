/*
 * Lets backups and restores run against an ordinary file, where tests can read and replace the
 * content through `data`. `withMaintenance` lends the work a lease over a made-up guest, whose
 * whole running state is one flag. `mount` comes first, as it settles an open restore and makes
 * the file that the rest reads.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import type { AgentProgram, RunningSandbox } from '../../../platform/sandbox/sandbox.ts'
import { fileSha256 } from '../../core/files/file-digest.ts'
import { MaintenanceHold } from '../../runtime/disks/maintenance-hold.ts'
import { GuestLease, type MaintainedGuest } from '../../runtime/disks/maintenance-lease.ts'
import { finishStateDiskRestore } from '../../runtime/disks/state-disk-restore.ts'
import type { ManagedStateBackend, StateDiskLease } from '../backups/backup-context.ts'

/** The real lease and disk transaction over a plain file, with no guest to boot. */
export class FileDiskBackend implements ManagedStateBackend {
  readonly diskPath: string
  /** The label of every maintenance so far. */
  readonly maintenances: string[] = []
  /**
   * Set by the guest's `ensure` and cleared by its `stop`; no process is behind it.
   */
  #running = false
  #mounted = false

  constructor(diskPath: string) {
    this.diskPath = diskPath
  }

  get data(): string {
    return readFileSync(this.diskPath, 'utf8')
  }

  set data(content: string | Buffer) {
    writeFileSync(this.diskPath, content)
  }

  /** Like the first boot after an opening, which ends a transaction that a kill has left open. */
  async mount(): Promise<void> {
    if (this.#mounted) return
    await finishStateDiskRestore(this.diskPath)
    // Checked only after the unfinished restore, which works on the same path, so that 'empty'
    // isn't written while there is still content to put back.
    if (!existsSync(this.diskPath)) this.data = 'empty'
    // Set last, so a mount that failed can be tried again.
    this.#mounted = true
  }

  readStateContentDigest(): Promise<string> {
    return fileSha256(this.diskPath)
  }

  async withMaintenance<T>(
    operation: string,
    work: (lease: StateDiskLease) => Promise<T>,
    { resume = true } = {},
  ): Promise<T> {
    // Noted before the work, so a maintenance that fails is listed too.
    this.maintenances.push(operation)
    const lease = new GuestLease(new MaintenanceHold(operation), this.#guest(), { resume })
    try {
      return await work(lease)
    } finally {
      // The `await` on the work above keeps the lease until the work has settled, and a failure
      // releases it as well.
      await lease.release()
    }
  }

  #guest(): MaintainedGuest {
    // Each command succeeds. A program given as an object gets the digest of the file as its
    // output, a command given as text gets '0'.
    const execWith = async (program: string | AgentProgram) => ({
      success: true,
      stdout: typeof program === 'object' ? await this.readStateContentDigest() : '0',
    })
    return {
      snapshots: { activePath: null } as MaintainedGuest['snapshots'],
      operationTimeoutMs: 0,
      isAttached: () => this.#running,
      isKept: () => true,
      rollbackFailed: () => {},
      ensure: async () => {
        this.#running = true
        return { execWith } as unknown as RunningSandbox
      },
      stop: async () => {
        this.#running = false
      },
      locateStateDisk: async () => ({
        path: this.diskPath,
        volumeName: 'state',
        diskFormat: 'raw',
        filesystem: 'ext4',
      }),
    }
  }
}
