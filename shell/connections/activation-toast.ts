import { toast } from 'sonner'
import type { ShellEvents } from '../../host/core/ipc/channels.ts'
import { useShellUiStore } from '../ui-state/shell-ui-store.ts'

/** Leads to the connections that the assistant's last turn made the app ask for. It stays until it is answered. */
export function showConnectionActivationToast({
  requirements,
}: ShellEvents['connection-activation-required']): void {
  const [first, second] = requirements
  if (!first) return
  const labels = [
    ...new Set(requirements.map(({ label, provider }) => label || provider || 'External account')),
  ]
  const title = second
    ? `${requirements.length} integrations are ready to activate`
    : `${labels[0]} is ready to activate`
  toast.message(title, {
    id: 'connection-activation-required',
    description: (!second && first.reason) || `Review access for ${labels.join(', ')}.`,
    duration: Number.POSITIVE_INFINITY,
    closeButton: true,
    action: {
      label: 'Review and activate',
      onClick: () => useShellUiStore.getState().openSettings('connections'),
    },
  })
}
