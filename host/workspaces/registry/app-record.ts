import type { WorkspaceRecord } from '../../core/records/app-records.ts'
import type { WorkspaceRegistry } from './workspace-registry.ts'

/**
 * The record of an open app. `current` always is what the registry holds, and stays the same object: whoever was
 * given it reads each change. Only `change` writes to it.
 */
export class AppRecord {
  readonly current: Readonly<WorkspaceRecord>
  readonly #registry: WorkspaceRegistry

  constructor(registry: WorkspaceRegistry, localWorkspaceId: string) {
    const { paths: _, ...record } = registry.get(localWorkspaceId)
    this.#registry = registry
    this.current = record
  }

  change(store: (registry: WorkspaceRegistry, id: string) => WorkspaceRecord): Readonly<WorkspaceRecord> {
    return Object.assign(this.current, store(this.#registry, this.current.localWorkspaceId))
  }
}
