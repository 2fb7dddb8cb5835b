/*
 * Connects each update request of the page to one method of the update service. Every handler
 * answers with the status that the method returns.
 */
import type { ValidatedIpc } from '../core/ipc/validated-ipc.ts'
import type { UpdateService } from './update-service.ts'

export function registerUpdateIpc(ipc: ValidatedIpc, updates: UpdateService): void {
  ipc.handle('app-update-status', () => updates.status())
  // Passes no options, so a check that a person asks for isn't quiet and shows its failure.
  ipc.handle('app-update-check', () => updates.check())
  ipc.handle('app-update-download', () => updates.download())
  ipc.handle('app-update-cancel', () => updates.cancel())
  ipc.handle('app-update-preferences', (_event, preferences) => updates.preferences(preferences))
  ipc.handle('app-update-restart', () => updates.restart())
  ipc.handle('app-update-restart-normally', () => updates.restartNormally())
}
