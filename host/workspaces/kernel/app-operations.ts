import type { WorkspaceCollaboration } from '../../collaboration/collaboration.ts'
import type { AppRuntimeStatus } from '../../core/records/runtime-records.ts'
import type { RuntimeService } from '../../runtime/runtime-service.ts'
import type { KernelContext } from './kernel-context.ts'

/** What the window learns of the running app. It exists before the runtime, which reports through it. */
export function createAppView(
  { sendEvent }: KernelContext,
  { collaboration }: { collaboration: WorkspaceCollaboration },
) {
  const runtimeAllowed = () => collaboration.workspaceAccess.runtimeAllowed !== false
  const readyListeners: (() => void)[] = []

  return {
    runtimeAllowed,
    /** A status as it may reach the window. */
    shownStatus(status: AppRuntimeStatus): AppRuntimeStatus {
      const isSaving = collaboration.savingRecoveryPoint && ['stopping', 'stopped'].includes(status.state)
      return collaboration.shownRuntimeStatus(
        isSaving ? { ...status, state: 'restarting', phase: 'saving a recovery point' } : status,
      )
    },
    /** For services that show the app or talk to it: they start anew, in the order of these calls. */
    onAppReady(listener: () => void): void {
      readyListeners.push(listener)
    },
    /** The app answers again, at what may be a new address. */
    reloadApp(): void {
      if (!runtimeAllowed()) return
      sendEvent('reload-app', {})
      for (const listener of readyListeners) listener()
    },
  }
}

export type AppView = ReturnType<typeof createAppView>

/** Starting the app as a person or a switch asks for it. A device that has joined gets the app first. */
export function createAppOperations({
  runtime,
  collaboration: { bootstrap },
}: {
  runtime: RuntimeService
  collaboration: WorkspaceCollaboration
}) {
  const startWith = (start: () => Promise<AppRuntimeStatus>) =>
    bootstrap.requiresSharedBootstrap ? bootstrap.bootstrapSharedWorkspace() : start()
  return {
    /** The app's address; empty while it has none. */
    url: () => runtime.status().url ?? '',
    startApp: () => startWith(() => runtime.start()),
    restartApp: () => startWith(() => runtime.restart()),
  }
}
