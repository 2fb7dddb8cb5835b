import { errorCode, errorMessage } from '../../core/coded-error.ts'
import type { AppRuntimeStatus, RuntimeSetupStatus } from '../../core/records/runtime-records.ts'
import type { WorkspaceKernel } from '../kernel/workspace-kernel.ts'

const BLOCKED_SETUP: RuntimeSetupStatus = {
  state: 'blocked',
  executionAllowed: false,
  error: { code: 'WORKSPACE_ACCESS_REMOVED', message: 'Access removed' },
}

export function registerRuntimeChannels(kernel: WorkspaceKernel): void {
  const { runtime, audit } = kernel
  const { ipc, application } = kernel.options

  const whileAllowed = <T>(act: () => T): T | AppRuntimeStatus =>
    kernel.runtimeAllowed
      ? act()
      : { ...runtime.status(), state: 'blocked', url: null, error: 'Access removed' }

  ipc.handle('runtime-setup-status', () => runtime.setupStatus({ developmentMode: !application.packaged }))
  ipc.handle('runtime-setup-prepare', async () => {
    if (!kernel.runtimeAllowed) return BLOCKED_SETUP
    try {
      return await runtime.prepareSetup({
        onStatus: (status) => kernel.sendEvent('runtime-setup-status', status),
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
  ipc.handle('workspace-url', () => (kernel.runtimeAllowed ? kernel.appUrl : ''))
  ipc.handle('app-runtime-status', () => whileAllowed(() => kernel.shownStatus(runtime.status())))
  ipc.handle('app-runtime-start', () => whileAllowed(() => kernel.startApp()))
  ipc.handle('app-runtime-stop', () => runtime.stop())
  ipc.handle('app-runtime-restart', () => whileAllowed(() => kernel.restartApp()))
}
