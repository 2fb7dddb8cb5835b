import { randomUUID } from 'node:crypto'
import { existsSync, lstatSync, readdirSync, readFileSync, renameSync, rmdirSync } from 'node:fs'
import { basename, isAbsolute, join, resolve } from 'node:path'
import { isDesignPackId } from '../../core/app-config/design-pack-id.ts'
import { CodedError, errorMessage, hasErrorCode, userError } from '../../core/coded-error.ts'
import { environmentFaultOf } from '../../core/environment-fault.ts'
import { writeJsonAtomic } from '../../core/files/json-file.ts'
import { moveAside, removeTreeInPieces } from '../../core/files/remove-tree.ts'
import { treeWork } from '../../core/files/tree-work.ts'
import { plainObject } from '../../core/loose-values.ts'
import { UNTITLED_APP_NAME } from '../../core/product.ts'
import type { WorkspaceRecord } from '../../core/records/app-records.ts'
import { formatSchemaError, SHA256_HEX_PATTERN } from '../../core/schema-checks.ts'
import {
  assertUuid,
  ensureGlobalDirectories,
  ensureWorkspaceDirectories,
  type GlobalPaths,
  globalPaths,
  type WorkspacePaths,
  workspacePaths,
} from '../paths.ts'
import { giveUpRoom, hasRoomToOpen, reserveRoom } from './reserved-room.ts'
import { doomedFolder, folderBytes, folderOf, markUnfinished, reconcileFolders } from './workspace-folders.ts'
import {
  type JoinRequest,
  MAX_DEVICE_NAME,
  MAX_NAME,
  MAX_NAMED_DEVICES,
  MAX_REQUEST_ID,
  REGISTRY_VERSION,
  visibleText,
  type WorkspaceRegistryFile,
  workspaceRegistrySchema,
} from './workspace-record.ts'

export type WorkspaceEntry = WorkspaceRecord & { paths: WorkspacePaths }

export interface WorkspaceRegistryOptions {
  globalRoot: string
  templateDir: string
  now?: () => Date
  createId?: () => string
  /** Writes a design pack into a new app's source. */
  applyDesignPack?: (sourceDir: string, packId: string, starterDir: string) => unknown
  /** Removes what lies outside of a deleted app's folder: its volumes and snapshots, and its page's storage. */
  removeRuntimeData?: (localWorkspaceId: string) => Promise<void>
}

export interface CreateOptions {
  name?: string
  pendingOnboarding?: boolean
  designPackId?: string | null
  sourceState?: WorkspaceRecord['sourceState']
  /** Runs on the finished folder before the app is listed. */
  prepare?: (entry: WorkspaceEntry) => unknown
}

export interface JoinedAuthority {
  epoch?: unknown
  key?: string
  ownerPublicKeyPem?: string
  certificate?: { workspaceId?: string } & Record<string, unknown>
  members?: unknown[]
}

export interface CreateJoinedOptions {
  workspaceId: string
  name?: string
  authority: JoinedAuthority
  joinRequestId?: string | null
}

const INCOMPATIBLE = 'Workspace registry format is incompatible; use a new workspace data root'

function lastUse(record: WorkspaceRecord): string {
  return record.lastOpenedAt ?? record.createdAt
}

function unreadable(reason: string, cause?: unknown): CodedError {
  return new CodedError('INVALID_FILE', reason, { userMessage: INCOMPATIBLE, cause })
}

/**
 * The list of every app below the data root, and its only writer. Each operation reads the file, checks it
 * whole and writes it back; a folder that moves does so before the file, and the next start puts it back
 * where the file says when the process ended in between. Only a deletion goes on then.
 */
export class WorkspaceRegistry {
  readonly paths: GlobalPaths
  readonly templateDir: string
  readonly now: () => Date
  readonly createId: () => string
  readonly #options: WorkspaceRegistryOptions
  #lastRead: { text: string; file: WorkspaceRegistryFile } | null = null
  #doomed: string[]

  constructor(options: WorkspaceRegistryOptions) {
    this.#options = options
    this.paths = ensureGlobalDirectories(globalPaths(options.globalRoot))
    this.templateDir = options.templateDir
    this.now = options.now ?? (() => new Date())
    this.createId = options.createId ?? randomUUID
    if (!existsSync(this.paths.registryPath)) {
      this.#write({ version: REGISTRY_VERSION, workspaces: [], joinRequests: [] })
    }
    const doomed = reconcileFolders(this.paths, this.#parse().workspaces)
    const { workspaces } = this.#read()
    this.#doomed = doomed.filter((id) => !workspaces.some((record) => record.localWorkspaceId === id))
  }

  list({ includeTrash = false }: { includeTrash?: boolean } = {}): WorkspaceRecord[] {
    return this.#read()
      .workspaces.filter((record) => includeTrash || record.lifecycle === 'active')
      .sort((a, b) => (lastUse(a) < lastUse(b) ? 1 : lastUse(a) > lastUse(b) ? -1 : 0))
  }

  get(localWorkspaceId: string): WorkspaceEntry {
    return this.#entry(this.#find(this.#read(), localWorkspaceId))
  }

  joinRequests(): JoinRequest[] {
    return this.#read().joinRequests
  }

  async create({
    name = UNTITLED_APP_NAME,
    pendingOnboarding = false,
    designPackId = null,
    sourceState = 'blank',
    prepare,
  }: CreateOptions = {}): Promise<WorkspaceEntry> {
    if (designPackId !== null && !isDesignPackId(designPackId)) throw new Error('Invalid design pack ID')
    const record = this.#newRecord({
      name: visibleText(name, MAX_NAME, 'workspace name'),
      activeDesignPackId: designPackId,
      sourceState,
      onboardingCompletedAt: pendingOnboarding ? null : this.#time(),
    })
    return this.#build(record, async (entry) => {
      await this.#copyTemplate(entry.paths.sourceDir)
      if (designPackId !== null) await this.#applyDesign(entry.paths.sourceDir, designPackId)
      await prepare?.(entry)
    })
  }

  async createJoined({
    workspaceId,
    name = 'Shared app',
    authority,
    joinRequestId = null,
  }: CreateJoinedOptions): Promise<WorkspaceEntry> {
    const sharedId = assertUuid(workspaceId, 'shared workspace ID')
    this.#refuseSecond(sharedId)
    if (!authority?.key || authority.certificate?.workspaceId !== sharedId) {
      throw new CodedError('INVALID_INPUT', 'Joined workspace authority is incomplete')
    }
    const record = this.#newRecord({
      workspaceId: sharedId,
      name: visibleText(name, MAX_NAME, 'workspace name'),
      joined: true,
      joinRequestId:
        joinRequestId === null ? null : visibleText(joinRequestId, MAX_REQUEST_ID, 'join request ID'),
      onboardingCompletedAt: this.#time(),
    })
    return this.#build(record, async ({ paths }) => {
      await this.#copyTemplate(paths.sourceDir)
      writeJsonAtomic(paths.meshAuthorityPath, {
        version: 3,
        workspaceId: sharedId,
        epoch: authority.epoch,
        key: authority.key,
        ownerPublicKeyPem: authority.ownerPublicKeyPem,
        certificate: authority.certificate,
        members: authority.members ?? [authority.certificate],
        revokedDeviceIds: [],
        lastMembershipTransition: null,
        controlCheckedAt: null,
        updatedAt: this.#time(),
      })
    })
  }

  async createPrivateCopy({
    name = 'Recovered private copy',
    sourceDir,
  }: {
    name?: string
    sourceDir: string
  }): Promise<WorkspaceEntry> {
    if (typeof sourceDir !== 'string' || !isAbsolute(sourceDir)) {
      throw new CodedError('INVALID_ARGUMENT', 'Private copy source must be trusted and absolute')
    }
    const source = resolve(sourceDir)
    if (!lstatSync(source, { throwIfNoEntry: false })?.isDirectory()) {
      throw new CodedError('INVALID_ARGUMENT', 'Private copy source must be a regular directory')
    }
    const record = this.#newRecord({
      name: visibleText(name, MAX_NAME, 'workspace name'),
      sourceState: 'shaped',
      onboardingCompletedAt: this.#time(),
    })
    return this.#build(record, ({ paths }) => treeWork.run('copyTree', source, paths.sourceDir))
  }

  addJoinRequest(requestId: string): JoinRequest[] {
    const id = visibleText(requestId, MAX_REQUEST_ID, 'join request ID')
    const file = this.#read()
    if (!file.joinRequests.some((request) => request.requestId === id)) {
      file.joinRequests.push({ requestId: id, createdAt: this.#time() })
      this.#write(file)
    }
    return file.joinRequests
  }

  removeJoinRequest(requestId: string): JoinRequest[] {
    const file = this.#read()
    file.joinRequests = file.joinRequests.filter((request) => request.requestId !== requestId)
    this.#write(file)
    return file.joinRequests
  }

  rename(localWorkspaceId: string, name?: string): WorkspaceRecord {
    return this.#change(localWorkspaceId, (record) => {
      if (record.lifecycle !== 'active') {
        throw userError('WORKSPACE_LIFECYCLE', 'Cannot rename a trashed workspace')
      }
      this.#ownName(record, name)
    })
  }

  completeOnboarding(localWorkspaceId: string, name?: string): WorkspaceRecord {
    return this.#change(localWorkspaceId, (record) => {
      this.#ownName(record, name)
      record.onboardingCompletedAt ??= this.#time()
    })
  }

  adoptSharedName(
    localWorkspaceId: string,
    { name, revision }: { name: string; revision: number },
  ): WorkspaceRecord {
    const given = visibleText(name, MAX_NAME, 'workspace name')
    return this.#change(localWorkspaceId, (record) => {
      if (revision < record.nameRevision) return false
      if (revision === record.nameRevision && given === record.name) return false
      record.name = given
      record.nameRevision = revision
    })
  }

  nameDevice(localWorkspaceId: string, deviceId: string, name: string): WorkspaceRecord {
    return this.#change(localWorkspaceId, (record) => {
      if (record.joined) {
        throw userError('NOT_OWNER', 'Only the owner of this shared app can name its devices.')
      }
      if (!SHA256_HEX_PATTERN.test(deviceId)) throw new CodedError('INVALID_ARGUMENT', 'Device ID is invalid')
      if (name.trim() === '') {
        delete record.deviceNames[deviceId]
      } else {
        const named = Object.keys(record.deviceNames)
        if (!(deviceId in record.deviceNames) && named.length >= MAX_NAMED_DEVICES) {
          throw new CodedError('INVALID_ARGUMENT', 'Too many devices are named')
        }
        record.deviceNames[deviceId] = visibleText(name, MAX_DEVICE_NAME, 'device name')
      }
      record.deviceNamesRevision = this.#nextRevision(record.deviceNamesRevision)
    })
  }

  adoptSharedDeviceNames(
    localWorkspaceId: string,
    { names, revision }: { names: Record<string, string>; revision: number },
  ): WorkspaceRecord {
    return this.#change(localWorkspaceId, (record) => {
      if (revision <= record.deviceNamesRevision) return false
      record.deviceNames = { ...names }
      record.deviceNamesRevision = revision
    })
  }

  setActiveDesignPack(localWorkspaceId: string, designPackId: string | null): WorkspaceRecord {
    if (designPackId !== null && !isDesignPackId(designPackId)) throw new Error('Invalid design pack ID')
    return this.#change(localWorkspaceId, (record) => {
      record.activeDesignPackId = designPackId
    })
  }

  setSourceState(localWorkspaceId: string, sourceState: WorkspaceRecord['sourceState']): WorkspaceRecord {
    if (sourceState !== 'blank' && sourceState !== 'shaped') {
      throw new CodedError('INVALID_ARGUMENT', 'Invalid workspace source state')
    }
    return this.#change(localWorkspaceId, (record) => {
      if (record.sourceState === sourceState) return false
      record.sourceState = sourceState
    })
  }

  /** Fails with the registry's own words when the app can't be opened. */
  requireOpenable(localWorkspaceId: string): WorkspaceRecord {
    const record = this.#find(this.#read(), localWorkspaceId)
    if (record.lifecycle !== 'active') {
      throw userError('WORKSPACE_LIFECYCLE', 'Cannot open a trashed workspace')
    }
    return record
  }

  /** Fails on a disk that is too full for an app to open, also for the one that would be closed for it. */
  requireRoom(): void {
    if (!hasRoomToOpen(this.paths.workspacesDir))
      throw new CodedError('ENOSPC', 'No space left to open an app')
  }

  /** Keeps a little room for a later `makeRoomToTrash`. */
  reserveRoom(): Promise<void> {
    return reserveRoom(this.paths.reservedRoomPath)
  }

  /** As `requireRoom`, for a move to the Trash, which `makeRoomToTrash` may follow. */
  requireRoomToTrash(): void {
    if (!existsSync(this.paths.reservedRoomPath)) this.requireRoom()
  }

  /** Lets an app go to the Trash on a full disk too, also the open one, for which another must open first. */
  makeRoomToTrash(): void {
    giveUpRoom(this.paths.reservedRoomPath)
  }

  markOpened(localWorkspaceId: string): WorkspaceRecord {
    this.requireOpenable(localWorkspaceId)
    // The next start opens the app that was used last. While the computer's clock was ahead, others got later times.
    const others = this.#read().workspaces.filter((record) => record.localWorkspaceId !== localWorkspaceId)
    const latest = Math.max(0, ...others.map((record) => Date.parse(lastUse(record))))
    return this.#change(localWorkspaceId, (record) => {
      record.lastOpenedAt = new Date(Math.max(this.now().getTime(), latest + 1)).toISOString()
    })
  }

  trash(localWorkspaceId: string): WorkspaceRecord {
    return this.#move(localWorkspaceId, 'active', 'trash')
  }

  restore(localWorkspaceId: string): WorkspaceRecord {
    const record = this.#find(this.#read(), localWorkspaceId)
    // A shared app may have been joined again since.
    if (record.lifecycle === 'trash') this.#refuseSecond(record.workspaceId)
    return this.#move(localWorkspaceId, 'trash', 'active')
  }

  /** Deletes an app for good and at once. What is left of it on the disk is for `removeDoomed`, which may take minutes. */
  async doom(localWorkspaceId: string): Promise<string> {
    const record = this.#find(this.#read(), localWorkspaceId)
    if (record.lifecycle !== 'trash') {
      throw userError('WORKSPACE_LIFECYCLE', 'Only trashed workspaces can be permanently deleted')
    }
    const id = record.localWorkspaceId
    await moveAside(folderOf(this.paths, record), doomedFolder(this.paths, id))
    try {
      this.#write(this.#read())
    } catch {
      // On a full disk, the list waits for the room that the app's files leave.
    }
    return id
  }

  async permanentlyDelete(
    localWorkspaceId: string,
  ): Promise<{ localWorkspaceId: string; deletedBytes: number }> {
    const id = await this.doom(localWorkspaceId)
    const deletedBytes = await folderBytes(doomedFolder(this.paths, id))
    await this.removeDoomed(id)
    return { localWorkspaceId: id, deletedBytes }
  }

  /** Removes what an earlier run could not: called once the window is up, since it may take long. */
  async finishDeletions(): Promise<void> {
    for (const id of this.#doomed.splice(0)) await this.removeDoomed(id)
  }

  async removeDoomed(id: string): Promise<void> {
    const doomed = doomedFolder(this.paths, id)
    try {
      await this.#options.removeRuntimeData?.(id)
      for (const name of readdirSync(doomed)) await removeTreeInPieces(join(doomed, name))
      // On a full disk there is room for the list only now, and until then this folder tells that the app is deleted.
      if (this.#parse().workspaces.some((record) => record.localWorkspaceId === id)) this.#write(this.#read())
      rmdirSync(doomed)
    } catch {
      // The app is deleted; what is left of it is removed at the next start.
    }
    await this.reserveRoom()
  }

  /** Two apps would take part in the same sharing as one device. */
  #refuseSecond(workspaceId: string): void {
    const { workspaces } = this.#read()
    if (workspaces.some((record) => record.lifecycle === 'active' && record.workspaceId === workspaceId)) {
      throw userError('WORKSPACE_EXISTS', 'This shared workspace already exists locally')
    }
  }

  #time(): string {
    return this.now().toISOString()
  }

  #entry(record: WorkspaceRecord): WorkspaceEntry {
    const { localWorkspaceId, lifecycle } = record
    return { ...record, paths: workspacePaths(this.paths, localWorkspaceId, { lifecycle }) }
  }

  #newRecord(fields: Partial<WorkspaceRecord> & { name: string }): WorkspaceRecord {
    const now = this.#time()
    const localWorkspaceId = assertUuid(this.createId(), 'generated local workspace ID')
    const workspaceId = fields.workspaceId ?? assertUuid(this.createId(), 'generated shared workspace ID')
    if (this.#read().workspaces.some((record) => record.localWorkspaceId === localWorkspaceId)) {
      throw new CodedError('INVALID_ARGUMENT', 'Generated duplicate workspace ID')
    }
    return {
      version: 2,
      localWorkspaceId,
      workspaceId,
      nameRevision: 0,
      joined: false,
      deviceNames: {},
      deviceNamesRevision: 0,
      lifecycle: 'active',
      sourceState: 'blank',
      activeDesignPackId: null,
      joinRequestId: null,
      createdAt: now,
      updatedAt: now,
      lastOpenedAt: null,
      trashedAt: null,
      onboardingCompletedAt: null,
      ...fields,
    }
  }

  /** Fills a new app's folder and lists the app only when nothing is missing. */
  async #build(record: WorkspaceRecord, fill: (entry: WorkspaceEntry) => unknown): Promise<WorkspaceEntry> {
    const entry = this.#entry(record)
    const finished = markUnfinished(this.paths, record.localWorkspaceId)
    try {
      ensureWorkspaceDirectories(entry.paths)
      await fill(entry)
      await treeWork.run('flushTree', entry.paths.sourceDir)
      writeJsonAtomic(entry.paths.metadataPath, record)
      // The same shared app may have come back from the Trash meanwhile.
      this.#refuseSecond(record.workspaceId)
      const file = this.#read()
      file.workspaces.push(record)
      if (record.joinRequestId !== null) {
        file.joinRequests = file.joinRequests.filter(({ requestId }) => requestId !== record.joinRequestId)
      }
      this.#write(file)
    } catch (error) {
      await removeTreeInPieces(entry.paths.workspaceRoot).catch(() => {
        // The mark stays, so the next start removes the rest.
      })
      if (!existsSync(entry.paths.workspaceRoot)) finished()
      throw error
    }
    finished()
    return entry
  }

  async #copyTemplate(sourceDir: string): Promise<void> {
    if (!existsSync(this.templateDir)) {
      throw new CodedError('TEMPLATE_MISSING', 'workspace template not found')
    }
    await treeWork.run('copyTree', this.templateDir, sourceDir)
  }

  async #applyDesign(sourceDir: string, designPackId: string): Promise<void> {
    if (!existsSync(join(sourceDir, 'components.json'))) {
      throw new CodedError('INVALID_INPUT', 'Selected design pack requires the generated-app starter')
    }
    await this.#options.applyDesignPack?.(sourceDir, designPackId, this.templateDir)
  }

  #ownName(record: WorkspaceRecord, name?: string): void {
    if (name === undefined) return
    if (record.joined) throw userError('NOT_OWNER', 'Only the owner of this shared app can rename it.')
    const given = visibleText(name, MAX_NAME, 'workspace name')
    if (given === record.name) return
    record.name = given
    record.nameRevision = this.#nextRevision(record.nameRevision)
  }

  /** By the clock: members remember the revisions of an owner that was put back to a backup. */
  #nextRevision(last: number): number {
    return Math.max(this.now().getTime(), last + 1)
  }

  /** `apply` answers false when it leaves the record as it is. */
  #change(localWorkspaceId: string, apply: (record: WorkspaceRecord) => unknown): WorkspaceRecord {
    const file = this.#read()
    const record = this.#find(file, localWorkspaceId)
    if (apply(record) === false) return record
    record.updatedAt = this.#time()
    writeJsonAtomic(this.#entry(record).paths.metadataPath, record)
    this.#write(file)
    return record
  }

  #move(
    localWorkspaceId: string,
    from: WorkspaceRecord['lifecycle'],
    to: WorkspaceRecord['lifecycle'],
  ): WorkspaceRecord {
    const file = this.#read()
    const record = this.#find(file, localWorkspaceId)
    if (record.lifecycle !== from) throw userError('WORKSPACE_LIFECYCLE', `Workspace is not ${from}`)
    const before = this.#entry(record).paths
    const old = { ...record }
    record.lifecycle = to
    record.trashedAt = to === 'trash' ? this.#time() : null
    record.updatedAt = this.#time()
    writeJsonAtomic(before.metadataPath, record)
    try {
      this.#moveThenWrite(before.workspaceRoot, folderOf(this.paths, record), file)
    } catch (error) {
      try {
        writeJsonAtomic(before.metadataPath, old)
      } catch {
        // Nothing reads this copy back, and on a full disk the first error is the one that tells why.
      }
      throw error
    }
    return record
  }

  #moveThenWrite(from: string, to: string, file: WorkspaceRegistryFile): void {
    renameSync(from, to)
    try {
      this.#write(file)
    } catch (error) {
      renameSync(to, from)
      throw error
    }
  }

  #find(file: WorkspaceRegistryFile, localWorkspaceId: string): WorkspaceRecord {
    const id = assertUuid(localWorkspaceId, 'local workspace ID')
    const record = file.workspaces.find((candidate) => candidate.localWorkspaceId === id)
    if (!record) throw userError('UNKNOWN_WORKSPACE', 'Unknown workspace')
    return record
  }

  #write(file: WorkspaceRegistryFile): void {
    writeJsonAtomic(this.paths.registryPath, file)
  }

  /** The file's content without deleted apps, checked whole; the caller may change what it gets. */
  #read(): WorkspaceRegistryFile {
    const file = this.#parse()
    const folders = {
      active: new Set(readdirSync(this.paths.workspacesDir)),
      trash: new Set(readdirSync(this.paths.trashDir)),
    }
    file.workspaces = file.workspaces.filter(
      ({ localWorkspaceId: id, lifecycle }) =>
        folders[lifecycle].has(id) || !folders.trash.has(basename(doomedFolder(this.paths, id))),
    )
    const seen = new Set<string>()
    for (const record of file.workspaces) {
      const { localWorkspaceId, lifecycle, name } = record
      if (seen.has(localWorkspaceId)) throw new CodedError('INVALID_FILE', 'Duplicate local workspace ID')
      seen.add(localWorkspaceId)
      if (!folders[lifecycle].has(localWorkspaceId)) {
        throw userError('WORKSPACE_STORAGE_MISSING', `Workspace storage is missing: ${name}`, {
          cause: userError('FOLDER_MISSING', `There is no folder ${folderOf(this.paths, record)}`),
        })
      }
    }
    return file
  }

  #parse(): WorkspaceRegistryFile {
    let text: string
    try {
      text = readFileSync(this.paths.registryPath, 'utf8')
    } catch (error) {
      if (hasErrorCode(error, 'ENOENT')) throw unreadable('Workspace registry is missing', error)
      // The list may be sound. Called incompatible, it would make people give up their apps.
      if (environmentFaultOf(error)) throw error
      throw unreadable(`Workspace registry is invalid: ${errorMessage(error)}`, error)
    }
    // The same text was judged before: only its copy is due.
    if (this.#lastRead?.text !== text) {
      this.#lastRead = { text, file: parseRegistry(text) }
    }
    return structuredClone(this.#lastRead.file)
  }
}

function parseRegistry(text: string): WorkspaceRegistryFile {
  let value: unknown
  try {
    value = JSON.parse(text)
  } catch (error) {
    throw unreadable(`Workspace registry is invalid: ${errorMessage(error)}`, error)
  }
  const result = workspaceRegistrySchema.safeParse(value)
  if (result.success) return result.data
  if (Number(plainObject(value).version) > REGISTRY_VERSION) {
    throw userError(
      'NEWER_VERSION_NEEDED',
      'Your apps were last used with a newer Quorlin. Update Quorlin to open them.',
    )
  }
  throw unreadable(`Workspace registry is invalid: ${formatSchemaError(result.error)}`, result.error)
}
