import type { ValidatedIpc } from '../core/ipc/validated-ipc.ts'
import type { HostRecoveryRecord } from '../core/records/app-records.ts'

/** Tells the page once that the watchdog had to bring the application back. */
export function registerHostRecoveryIpc(ipc: ValidatedIpc, recovery: HostRecoveryRecord | null): void {
  let untold = recovery
  ipc.handle('host-recovery-status', () => {
    const told = untold
    untold = null
    return told
  })
}
