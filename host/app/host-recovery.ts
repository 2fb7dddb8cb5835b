import type { ValidatedIpc } from '../core/ipc/validated-ipc.ts'
import type { Host } from './host.ts'

/** Tells the page once that the watchdog had to bring the application back. */
export function registerHostRecoveryIpc(ipc: ValidatedIpc, host: Pick<Host, 'recovery'>): void {
  ipc.handle('host-recovery-status', () => {
    const { recovery } = host
    host.recovery = null
    return recovery
  })
}
