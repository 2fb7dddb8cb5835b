/*
 * Keeps the record of which folders a workspace may use and brings the guest's mounts into line
 * with it. It holds no list of its own: each question is answered from the config store, so a
 * stored status takes effect at once. A new folder is checked, stored as `applying`, mounted and
 * then stored as `granted`; a revocation goes through `revoking` in the same way. Active grants
 * that fail a check become `unavailable` and the others carry on. `initialize` should run before
 * other changes, because it settles the statuses that an earlier run left halfway.
 */
import { randomUUID } from 'node:crypto'
import { existsSync, realpathSync } from 'node:fs'
import { homedir } from 'node:os'
import { basename } from 'node:path'
import { CodedError, errorMessage, errorStack, userError } from '../../core/coded-error.ts'
import type { FolderGrantView } from '../../core/records/source-records.ts'
import type { WorkspaceConfigStore } from '../../workspaces/config-store.ts'
import { assertUuid, UUID_PATTERN } from '../../workspaces/paths.ts'
import type { RuntimeAudit } from '../sandbox/sandbox-resources.ts'
import type { OnFolderLost } from './folder-grants.ts'
import { canonicalGrantFolder, refusedFolder, scanGrantFolder } from './folder-inspection.ts'
import { grantRefusal, systemFolderRoots } from './grant-policy.ts'
import {
  type FolderGrantMount,
  type FolderGrantRecord,
  folderGrantMount,
  folderGrantView,
  folderGrantWarning,
  GRANT_SCHEMA_VERSION,
  type GrantedFolder,
  type GrantMode,
  grantedFolder,
  guestPathOf,
  isActive,
  isWithdrawn,
  parseGrantRecord,
} from './grant-record.ts'

const MAX_LABEL = 120

/**
 * Gives each change its audit name and the status that its record gets when mounting fails.
 * Neither status counts as granted; at the next open a `revoke-error` is completed, while an
 * `error` stays as it is.
 */
const CHANGES = {
  'grant-added': { operation: 'folder_grant', failedStatus: 'error' },
  'grant-revoked': { operation: 'folder_revoke', failedStatus: 'revoke-error' },
} as const

export type GrantChange = 'startup' | keyof typeof CHANGES
export type ApplyGrants = (
  mounts: FolderGrantMount[],
  options: { reason: GrantChange; onLost: OnFolderLost },
) => Promise<unknown>

export interface FolderGrantServiceOptions {
  localWorkspaceId: string
  globalPaths: { globalRoot: string }
  configStore: Pick<WorkspaceConfigStore, 'listHostFolders' | 'upsertHostFolder' | 'revokeHostFolder'>
  /** Replaces all of the guest's folder mounts. */
  applyGrants: ApplyGrants
  /**
   * Called with the canonical path before the scan. Without it the scan makes the first read; a
   * rejection ends the selection with nothing stored.
   */
  confirmAccess?: ((path: string) => Promise<void>) | null
  platform?: NodeJS.Platform
  homeDir?: string
  systemRoots?: readonly string[]
  /**
   * Used in place of `randomUUID`. What it returns must still be a UUID, or the grant is refused.
   */
  uuid?: () => string
  audit?: RuntimeAudit
}

export interface FolderSelection {
  hostPath: string
  mode?: GrantMode
  label?: string
  platformAccessRef?: string | null
  /** The person chose the folder in the system's own dialog. */
  confirmed?: boolean
}

/** A granted folder is always a real path, so what it is compared with must be one too. */
function realPathOf(path: string): string {
  // `realpathSync` throws on a path that doesn't exist, such as a storage root that has yet to be
  // created, so that one is compared as given.
  return existsSync(path) ? realpathSync(path) : path
}

async function requireUnchanged({ id, hostPath, guestPath }: FolderGrantRecord): Promise<void> {
  // The first half fails if the folder has gone, became a link or is now reached through one. The
  // second catches a stored guest path that doesn't belong to the id.
  if ((await canonicalGrantFolder(hostPath)) !== hostPath || guestPath !== guestPathOf(id)) {
    throw new CodedError('FOLDER_GRANT_CHANGED', 'Folder grant identity changed')
  }
}

/**
 * The folders of the person's that one app may use. A change is stored before it is mounted, with a status
 * from which the next open can finish it.
 */
export class FolderGrantService {
  readonly localWorkspaceId: string
  readonly warning = folderGrantWarning
  readonly #options: FolderGrantServiceOptions

  constructor(options: FolderGrantServiceOptions) {
    this.localWorkspaceId = assertUuid(options.localWorkspaceId)
    this.#options = options
  }

  /** Checks every stored grant again, mounts those that pass, and finishes what a crash cut off. */
  async initialize(): Promise<FolderGrantView[]> {
    const records = this.#options.configStore.listHostFolders().map(parseGrantRecord)
    // One record of another workspace or format stops everything before a status is changed.
    // Elsewhere `#records` just leaves out records of other workspaces.
    if (!records.every((record) => this.#isOwn(record) && record.schemaVersion === GRANT_SCHEMA_VERSION)) {
      throw userError(
        'INVALID_FILE',
        'Folder grant format or workspace ownership is incompatible; use a new workspace data root',
      )
    }
    await this.#retireFailing(async (record) => {
      await requireUnchanged(record)
      // Its own id is left out, or each grant would be refused for overlapping itself.
      this.#requireGrantable(record.hostPath, record.id)
      await scanGrantFolder(record.hostPath)
    })
    // If this fails, the loop below doesn't run and the halfway statuses stay stored for the next
    // open.
    await this.#apply('startup')
    for (const record of this.#records()) {
      // The record is read anew after mounting, so a folder reported lost in the meantime is
      // `unavailable` by now and is not marked as granted.
      if (record.status === 'applying' && isActive(record)) this.#store(record, 'granted')
      if (record.status === 'revoking' || record.status === 'revoke-error') this.#markRevoked(record)
    }
    return this.list()
  }

  list({ includeRevoked = true } = {}): FolderGrantView[] {
    return this.#records()
      .filter((record) => includeRevoked || !isWithdrawn(record))
      .map(folderGrantView)
  }

  activeForMount(): FolderGrantMount[] {
    return this.#active().map(folderGrantMount)
  }

  activeForAssistant(): GrantedFolder[] {
    return this.#active().map(grantedFolder)
  }

  async createFromTrustedSelection(
    selection: FolderSelection,
  ): Promise<{ grant: FolderGrantView; warning: string }> {
    if (selection.confirmed !== true) {
      throw new CodedError(
        'INVALID_ARGUMENT',
        'Folder access requires explicit user confirmation after the platform picker',
      )
    }
    const hostPath = await canonicalGrantFolder(selection.hostPath)
    // Refuses a hopeless choice before the person is asked anything and before a scan that may be
    // long.
    this.#requireGrantable(hostPath)
    // Before the scan, which is a read too: it would raise the system's question with no notice and no way out.
    await this.#options.confirmAccess?.(hostPath)
    await scanGrantFolder(hostPath)
    // Another folder may have been granted in the meantime.
    this.#requireGrantable(hostPath)

    // Nothing is awaited between the check above and this store. Of two overlapping folders chosen
    // at once, the first to get here is stored, and the other then finds it among the active
    // grants.
    const record = this.#store(this.#newRecord({ ...selection, hostPath }), 'applying')
    await this.#mount(record, 'grant-added')
    // Read again because the guest may also have reported the folder lost; then the caller gets
    // that status and not `granted`.
    const mounted = this.#find(record.id)
    // It may have been revoked while it was being mounted.
    const grant = folderGrantView(isActive(mounted) ? this.#store(mounted, 'granted') : mounted)
    return { grant, warning: folderGrantWarning(record.mode) }
  }

  async revoke(id: string): Promise<FolderGrantView> {
    const record = this.#find(id)
    // Storing `revoking` first takes the record out of the active grants, so the mounts applied
    // next no longer include it. It becomes `revoked` only once the guest has accepted them.
    await this.#mount(this.#store(record, 'revoking'), 'grant-revoked')
    return folderGrantView(this.#markRevoked(record))
  }

  /**
   * Expects the record to be stored in its halfway status already, since the mounts are worked out
   * from the store and not from this argument. On failure it stores the failed status with the
   * error and rethrows, so the caller's final status is never written.
   */
  async #mount(record: FolderGrantRecord, reason: keyof typeof CHANGES): Promise<void> {
    const { audit } = this.#options
    const { operation, failedStatus } = CHANGES[reason]
    const detail = { grantId: record.id, mode: record.mode, guestPath: record.guestPath }
    try {
      // One folder that has gone since the open would make the guest refuse the whole change, a revocation too.
      await this.#retireFailing((other) => (other.id === record.id ? undefined : requireUnchanged(other)))
      await this.#apply(reason)
    } catch (error) {
      this.#store(record, failedStatus, error)
      const stack = errorStack(error)
      audit?.(`${operation}_failed`, { ...detail, error: errorMessage(error), stack, outcome: 'failed' })
      throw error
    }
    audit?.(operation, detail)
  }

  /**
   * Sends the whole list of active grants each time, not the difference. `onLost` may be called
   * long after the mount, so it looks for the id then and ignores a grant that is no longer
   * active.
   */
  #apply(reason: GrantChange): Promise<unknown> {
    const onLost: OnFolderLost = (id, failure) => {
      const record = this.#active().find((active) => active.id === id)
      if (record) this.#retire(record, failure)
    }
    return this.#options.applyGrants(this.activeForMount(), { reason, onLost })
  }

  /**
   * A failed check costs only its own record: the error is stored with it and the loop goes on.
   * The checks run one after another, so several silent drives add up their waits.
   */
  async #retireFailing(check: (record: FolderGrantRecord) => unknown): Promise<void> {
    for (const record of this.#active()) {
      try {
        await check(record)
      } catch (error) {
        this.#retire(record, error)
      }
    }
  }

  /**
   * `unavailable` takes the folder out of the mounts and out of what the assistant is told. No
   * later step turns it back into `granted`; the person has to add the folder again.
   */
  #retire(record: FolderGrantRecord, reason: unknown): void {
    this.#store(record, 'unavailable', reason)
    const detail = { grantId: record.id, error: errorMessage(reason), outcome: 'failed' }
    this.#options.audit?.('folder_unavailable', detail)
  }

  /**
   * Throws if the policy gives a reason against the path. The other grants are read from the store
   * at each call, so a second call sees what was stored since the first.
   */
  #requireGrantable(path: string, ignoredId?: string): void {
    const { globalPaths, platform = process.platform, homeDir = homedir(), systemRoots } = this.#options
    const refusal = grantRefusal(path, {
      platform,
      homeDir: realPathOf(homeDir),
      globalRoot: realPathOf(globalPaths.globalRoot),
      systemRoots: systemRoots ?? systemFolderRoots(platform),
      otherGrants: this.#active().filter(({ id }) => id !== ignoredId),
    })
    if (refusal) throw refusedFolder(refusal)
  }

  #newRecord({
    hostPath,
    label,
    platformAccessRef = null,
    ...selection
  }: FolderSelection): FolderGrantRecord {
    const id = (this.#options.uuid ?? randomUUID)()
    if (!UUID_PATTERN.test(id)) {
      throw new CodedError('INVALID_ARGUMENT', 'Folder grant ID generator did not return an opaque UUID')
    }
    // Writing has to be asked for by its exact name; a missing or unknown mode gives reading only.
    const mode = selection.mode === 'write' ? 'write' : 'read'
    // An empty label falls back to the folder's name, so `/Users/ada/Photos` becomes `Photos`. The
    // result is cut to 120 characters.
    return {
      schemaVersion: GRANT_SCHEMA_VERSION,
      id,
      localWorkspaceId: this.localWorkspaceId,
      label: (label || basename(hostPath) || 'Folder').slice(0, MAX_LABEL),
      hostPath,
      guestPath: guestPathOf(id),
      mode,
      platformAccessRef,
      granted: true,
      status: 'applying',
      createdAt: null,
      updatedAt: null,
      warning: folderGrantWarning(mode),
    }
  }

  #store(record: FolderGrantRecord, status: FolderGrantView['status'], failure?: unknown): FolderGrantRecord {
    // Derived from the status on each store, so the two can't disagree. Without a failure the
    // error is set to null, which clears that of an earlier attempt.
    const granted = status === 'applying' || status === 'granted'
    const error = failure === undefined ? null : errorMessage(failure)
    return parseGrantRecord(this.#options.configStore.upsertHostFolder({ ...record, granted, status, error }))
  }

  #markRevoked({ id }: FolderGrantRecord): FolderGrantRecord {
    return parseGrantRecord(this.#options.configStore.revokeHostFolder(id, { error: null }))
  }

  #isOwn(record: FolderGrantRecord): boolean {
    return record.localWorkspaceId === this.localWorkspaceId
  }

  #records(): FolderGrantRecord[] {
    const stored = this.#options.configStore.listHostFolders().map(parseGrantRecord)
    return stored.filter((record) => this.#isOwn(record))
  }

  /**
   * Finds revoked and unavailable grants too, and treats an id of another workspace as unknown.
   */
  #find(id: string): FolderGrantRecord {
    const record = this.#records().find((stored) => stored.id === id)
    if (!record) throw userError('UNKNOWN_FOLDER_GRANT', 'Unknown folder grant')
    return record
  }

  #active(): FolderGrantRecord[] {
    return this.#records().filter(isActive)
  }
}

export function createFolderGrantService(options: FolderGrantServiceOptions): FolderGrantService {
  return new FolderGrantService(options)
}
