import type { Desktop } from '../../platform/desktop/desktop.ts'
import type { ValidatedIpc } from '../core/ipc/validated-ipc.ts'
import type { UpdateStatus } from '../core/records/support-records.ts'

export interface UpdateService {
  status(): UpdateStatus
}

/** This build has no signed feed to look for updates in, and says so. */
export function createDisabledUpdates(currentVersion: string): UpdateService {
  return {
    status: () => ({
      state: 'disabled',
      currentVersion,
      availableVersion: null,
      automaticDownload: false,
      progress: null,
      lastChecked: null,
      message: 'Automatic updates are not enabled for this build.',
      restartRequired: false,
      releaseNotes: null,
    }),
  }
}

export function registerUpdateIpc(ipc: ValidatedIpc, updates: UpdateService): void {
  ipc.handle('app-update-status', () => updates.status())
}

/** For as long as the page has no place of its own for updates. */
export async function showUpdateStatus(
  { dialogs }: Pick<Desktop, 'dialogs'>,
  updates: UpdateService,
): Promise<void> {
  const { currentVersion, message } = updates.status()
  await dialogs.messageBox({
    type: 'info',
    title: 'Updates',
    message: `Quorlin ${currentVersion}`,
    detail: message ?? '',
    buttons: ['OK'],
  })
}
