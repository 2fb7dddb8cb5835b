/*
 * Reports on the app's runtime and carries out its setup, start, stop and restart. While
 * life.runtimeAllowed is false, preparing setup answers with a blocked status, the URL is empty
 * and the start, stop and restart actions are skipped.
 */
import { errorCode, errorMessage } from '../../core/coded-error.ts'
import type { ValidatedIpc } from '../../core/ipc/validated-ipc.ts'
import type { AppRuntimeStatus, RuntimeSetupStatus } from '../../core/records/runtime-records.ts'
import type { KernelContext } from '../kernel/kernel-context.ts'
import type { WorkspaceKernel } from '../kernel/workspace-kernel.ts'

const BLOCKED_SETUP: RuntimeSetupStatus = {
  state: 'blocked',
  executionAllowed: false,
  error: { code: 'WORKSPACE_ACCESS_REMOVED', message: 'Access removed' },
}

export function registerRuntimeChannels(
  ipc: ValidatedIpc,
  { life, runtime, audit, app, page }: WorkspaceKernel,
  { application, sendEvent }: KernelContext,
): void {
  // The status is read after the action settles, so it reflects the result. A skipped action still
  // yields a status, while a failed one rejects without any.
  const acted = async (act: () => Promise<unknown>): Promise<AppRuntimeStatus> => {
    if (life.runtimeAllowed) await act()
    return life.shownStatus()
  }

  ipc.handle('runtime-setup-status', () => runtime.setupStatus({ developmentMode: !application.packaged }))
  ipc.handle('runtime-setup-prepare', async () => {
    if (!life.runtimeAllowed) return BLOCKED_SETUP
    try {
      // Interim statuses travel as events; the final one is the channel's answer.
      return await runtime.prepareSetup({
        onStatus: (status) => sendEvent('runtime-setup-status', status),
      })
    } catch (error) {
      audit('runtime', 'setup_failed', 'Runtime: setup_failed', {
        outcome: 'failed',
        code: errorCode(error),
        error: errorMessage(error).slice(0, 500),
      })
      throw error
    }
  })
  ipc.handle('workspace-url', () => (life.runtimeAllowed ? app.url() : ''))
  ipc.handle('app-runtime-status', async () => {
    // Awaited first, so the status is read after the page's preparation.
    await page.willOpen()
    return life.shownStatus()
  })
  // startApp is passed as a bare function, as restartApp is below, so neither may rely on this;
  // stop keeps its receiver through the arrow.
  ipc.handle('app-runtime-start', () => acted(app.startApp))
  ipc.handle('app-runtime-stop', () => acted(() => life.stop()))
  ipc.handle('app-runtime-restart', () => acted(app.restartApp))
}
