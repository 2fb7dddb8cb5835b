/*
 * Turns a runtime setup status into a title, a detail and an action to show, and starts the setup
 * on request. runtimeSetupMessage is a chain of early returns, so its order is its priority: the
 * state first, then the error and remedy codes, then a general message.
 */
import { toast } from 'sonner'
import { isShortOfSpace } from '../../host/core/environment-fault.ts'
import type { RuntimeSetupStatus } from '../../host/core/records/runtime-records.ts'
import { useShellUiStore } from '../ui-state/shell-ui-store.ts'
import { setupMessages, setupTexts } from './setup-texts.ts'

export interface SetupMessage {
  title: string
  detail: string
  action: 'setup' | 'retry' | null
}

const computerSettings = new Set([
  'enable-apple-virtualization',
  'repair-kvm-access',
  'enable-windows-hypervisor-platform',
  'enable-virtualization',
])

export function runtimeSetupMessage(status: RuntimeSetupStatus): SetupMessage {
  if (status.state === 'idle') return { ...setupMessages.idle, action: 'setup' }
  if (status.state === 'verifying') return { ...setupMessages.verifying, action: null }

  const error = status.error?.code
  const remedy = status.remediation?.code
  // Only the degraded state offers a retry, and there a missing canRetry still allows it: just an
  // explicit false takes it away.
  const retry = status.state === 'degraded' && status.canRetry !== false ? 'retry' : null

  if (error === 'WORKSPACE_ACCESS_REMOVED') return { ...setupMessages.removed, action: null }
  if (error === 'PLATFORM_UNSUPPORTED' || remedy === 'unsupported-platform')
    return { ...setupMessages.unsupported, action: null }
  if (remedy === 'reinstall-runtime' || remedy === 'replace-runtime')
    return { ...setupMessages.reinstall, action: null }
  // The same value picks the words and the button, so the text says to try again only when there
  // is a button for it.
  if (isShortOfSpace(status))
    return { ...(retry ? setupMessages.diskRetry : setupMessages.diskReopen), action: retry }
  if (remedy === 'repair-runtime-storage') return { ...setupMessages.storage, action: retry }
  if (remedy && computerSettings.has(remedy)) {
    // On Linux the sandbox says what is missing, with the command that helps.
    const help = remedy === 'repair-kvm-access' ? status.remediation?.detail : null
    // A null or empty help spreads nothing, which leaves the general detail in place; otherwise it
    // must come after the message to replace that detail.
    return { ...setupMessages.computer, ...(help && { detail: help }), action: retry }
  }
  // A manual-development-setup remedy gets the general message without a button, even when
  // canRetry is true.
  return { ...setupMessages.other, action: remedy === 'manual-development-setup' ? null : retry }
}

export async function prepareRuntime(): Promise<void> {
  try {
    await useShellUiStore.getState().prepareRuntime()
  } catch {
    // What went wrong is in the status event that came before: the banner tells it.
    toast.error(setupTexts.failed)
  }
}
