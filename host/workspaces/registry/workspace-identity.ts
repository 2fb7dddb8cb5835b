import type { SendShellEvent } from '../../core/ipc/channels.ts'
import type { WorkspaceIdentityView, WorkspaceRecord } from '../../core/records/app-records.ts'
import { workspaceIdentityView } from './workspace-record.ts'
import type { WorkspaceRegistry } from './workspace-registry.ts'

export interface WorkspaceIdentityOptions {
  registry: WorkspaceRegistry
  /** The open app's own copy of its record; kept equal to the registry's. */
  record: WorkspaceRecord
  sendEvent: SendShellEvent
  nameChanged: () => void
}

export function createWorkspaceIdentity({
  registry,
  record,
  sendEvent,
  nameChanged,
}: WorkspaceIdentityOptions) {
  const id = record.localWorkspaceId

  function announce(changed: WorkspaceRecord): WorkspaceIdentityView {
    const view = workspaceIdentityView(changed)
    sendEvent('workspace-identity-changed', view)
    return view
  }

  return {
    current: (): WorkspaceIdentityView => workspaceIdentityView(registry.get(id)),

    completeOnboarding(name?: string): WorkspaceIdentityView {
      Object.assign(record, registry.completeOnboarding(id, name))
      const view = announce(record)
      nameChanged()
      return view
    },

    adoptSharedName(shared: { name: string; revision: number }): void {
      const adopted = registry.adoptSharedName(id, shared)
      Object.assign(record, adopted.record)
      if (!adopted.changed) return
      announce(record)
      sendEvent('workspaces-changed', {})
    },

    adoptSharedDeviceNames(shared: { names: Record<string, string>; revision: number }): void {
      Object.assign(record, registry.adoptSharedDeviceNames(id, shared).record)
    },
  }
}

export type WorkspaceIdentity = ReturnType<typeof createWorkspaceIdentity>
