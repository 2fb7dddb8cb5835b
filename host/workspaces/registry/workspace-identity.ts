/*
 * Gives the window its view of the open app and carries name changes into the app's record. Each
 * change goes through `record.change` first, and only then is the view built and sent, so that an
 * event shows what was stored.
 */
import type { SendShellEvent } from '../../core/ipc/channels.ts'
import type { WorkspaceIdentityView } from '../../core/records/app-records.ts'
import type { AppRecord } from './app-record.ts'
import { workspaceIdentityView } from './workspace-record.ts'

export interface WorkspaceIdentityOptions {
  record: AppRecord
  sendEvent: SendShellEvent
  nameChanged: () => void
}

export function createWorkspaceIdentity({ record, sendEvent, nameChanged }: WorkspaceIdentityOptions) {
  const current = () => workspaceIdentityView(record.current)

  function announce(): WorkspaceIdentityView {
    const view = current()
    sendEvent('workspace-identity-changed', view)
    return view
  }

  return {
    current,

    completeOnboarding(name?: string): WorkspaceIdentityView {
      record.change((registry, id) => registry.completeOnboarding(id, name))
      const view = announce()
      nameChanged()
      return view
    },

    adoptSharedName(shared: { name: string; revision: number }): void {
      // Taken before the change, because `record.current` is one object that the change writes
      // into.
      const before = record.current.name
      record.change((registry, id) => registry.adoptSharedName(id, shared))
      // A newer revision may bring the same name. It is stored, but no event goes out.
      if (record.current.name === before) return
      announce()
      sendEvent('workspaces-changed', {})
    },

    adoptSharedDeviceNames(shared: { names: Record<string, string>; revision: number }): void {
      record.change((registry, id) => registry.adoptSharedDeviceNames(id, shared))
    },
  }
}
