/*
 * Keeps at most one app session open and carries out each move between apps, from start-up to
 * quitting. A public method that changes the open app puts its work on one queue through
 * #transition, where #switchTo checks the target and #replaceOpen closes the old session, opens
 * the next and falls back to the old one on failure. Code that already runs in a transition must
 * use the private methods, for awaiting another transition from there would wait for itself.
 * Shut-down sets the disposed flag at once but takes its turn on the same queue. What the person
 * should hear of a switch stays in one notice until it is taken.
 */
import { SerialQueue } from '../core/async/serial-queue.ts'
import { CodedError, errorMessage, hasErrorCode, userError, userMessageOf } from '../core/coded-error.ts'
import { environmentFaultOf, explainFailure } from '../core/environment-fault.ts'
import type { SendShellEvent } from '../core/ipc/channels.ts'
import { toIpcFailure } from '../core/ipc/ipc-result.ts'
import type { SwitchNotice, WorkspaceAccessState, WorkspaceRecord } from '../core/records/app-records.ts'
import type { RecoveryPointManifest } from '../recovery/points/point-manifest.ts'
import type { WorkspacePaths } from './paths.ts'
import { AppRecord } from './registry/app-record.ts'
import { MAX_NAME, MAX_REQUEST_ID, workspaceIdentityView } from './registry/workspace-record.ts'
import type {
  CreateOptions,
  JoinedAuthority,
  WorkspaceEntry,
  WorkspaceRegistry,
} from './registry/workspace-registry.ts'
import { runStage, type StageError } from './shutdown-stage.ts'

/** An open app, as far as the kernel must know it. */
export interface Session {
  /**
   * The kernel reads record.current anew each time, so a change made through the record shows
   * without a new session.
   */
  record: AppRecord
  /** What the person must know of this opening. */
  readonly notice?: SwitchNotice | null
  /**
   * When this rejects, the kernel calls dispose on the same session, so dispose has to cope with
   * one that is only partly opened.
   */
  initialize(): Promise<unknown>
  /**
   * Called once the session is active. The kernel ignores both the result and a rejection, as an
   * app that does not start still counts as open.
   */
  healthCheck(): Promise<unknown>
  /** Lets an app run for which the disk had too little room. False when it must be opened again for that. */
  takeNewRoom(): Promise<boolean>
  nameChanged(): void
  /**
   * The kernel reads the returned errors at shut-down. In a switch only a rejection counts, and it
   * makes the switch fail.
   */
  dispose(): Promise<{ errors: StageError[] }>
}

interface ConnectAnswer {
  requestId?: string
  status?: string
  error?: string
}

/**
 * The pending field tells the two answers apart: it is absent or false on a full package and true
 * while there is nothing to consume yet.
 */
interface JoinPackage {
  pending?: false
  workspace: { workspaceId: string; epoch: unknown; key: Uint8Array }
  membershipCertificate?: Record<string, unknown>
  ownerMembershipCertificate?: Record<string, unknown>
  ownerPublicKeyPem: string
}

/** What joining a shared app needs of the service that knows the other devices. */
export interface JoinService {
  redeemCode(code: string): Promise<ConnectAnswer>
  joinStatus(requestId: string): Promise<ConnectAnswer>
  consumeJoinPackage(requestId: string): Promise<JoinPackage | { pending: true }>
  workspaceAccess(record: WorkspaceRecord): Pick<WorkspaceAccessState, 'state'> | null
  prepareWorkspace(record: WorkspaceRecord): Promise<unknown>
  dispose(): unknown
}

interface Disposable {
  dispose(): unknown
}

export interface AppKernelOptions<S extends Session> {
  registry: WorkspaceRegistry
  createSession: (options: { record: AppRecord; paths: WorkspacePaths; emit: SendShellEvent }) => S
  auth?: Disposable | null
  connect?: JoinService | null
  connections?: Disposable | null
  emit: SendShellEvent
  /**
   * Not always followed by onSwitchEnd. That one is called only when a different session is active
   * at the end, so quitting, or a failure that leaves no app open, gives a begin alone.
   */
  onSwitchBegin?: () => void
  /**
   * Called after activeSession is set and before the warm-up starts, also when the previous app is
   * opened again after a failed switch.
   */
  onSessionActivated?: (session: S) => void
  onSwitchEnd?: () => void
  stagePrivateRecoveryImport?: (
    entry: WorkspaceEntry,
    archiveRoot: string,
    point: RecoveryPointManifest,
  ) => unknown
}

const SWITCHING = 'Workspace is switching. Try again in a moment.'
const PREVIOUS_IS_BACK = "That app couldn't be opened, so the previous app is back."

/**
 * The message serves as the user message too, so the person reads the same words that the caller
 * gets.
 */
export class WorkspaceSwitchingError extends CodedError {
  constructor(message = SWITCHING) {
    super('WORKSPACE_SWITCHING', message, { userMessage: message })
  }
}

/**
 * Needs at least one failure. One failure names its app and may add the reason; two give “Quorlin
 * couldn’t open 2 apps.” without a reason, as one app's reason would not fit both.
 */
function startupNotice(failures: { record: WorkspaceRecord; error: unknown }[]): SwitchNotice {
  const { record, error } = failures[0]!
  const alone = failures.length === 1
  const what = `Quorlin couldn’t open ${alone ? `“${record.name}”` : `${failures.length} apps`}.`
  const reason = alone && userMessageOf(error)
  return { tone: 'error', message: explainFailure(error, reason ? `${what} ${reason}` : what) }
}

/**
 * Owns the one open app. Every change of which app is open runs on one queue: the old session is closed
 * completely before the next is built, and comes back when the next can't be opened.
 */
export class AppKernel<S extends Session = Session> {
  readonly registry: WorkspaceRegistry
  readonly #options: AppKernelOptions<S>
  /**
   * Null between the closing of one app and the activation of the next, and again from the moment
   * shut-down closes it. Callers must expect that no app is open.
   */
  activeSession: S | null = null
  /**
   * Kept with its session, so that closing an app waits for its own warm-up and for no other.
   */
  activeWarmup: { session: S; promise: Promise<void> } | null = null
  readonly #transitions = new SerialQueue()
  /**
   * Set when quitting is requested and never cleared. Work that is already running looks at it to
   * stop opening further apps.
   */
  disposed = false
  shutdownPromise: Promise<{ errors: StageError[] }> | null = null
  /**
   * One slot: a later switch replaces a notice that nobody has taken yet.
   */
  #notice: SwitchNotice | null = null

  constructor(options: AppKernelOptions<S>) {
    if (!options.registry) throw new CodedError('INVALID_ARGUMENT', 'AppKernel requires WorkspaceRegistry')
    if (!options.createSession) {
      throw new CodedError('INVALID_ARGUMENT', 'AppKernel requires a workspace session factory')
    }
    this.registry = options.registry
    this.#options = options
  }

  listWorkspaces(options?: { includeTrash?: boolean }): WorkspaceRecord[] {
    return this.registry.list(options)
  }

  current(): WorkspaceRecord | null {
    return this.activeSession?.record.current ?? null
  }

  takeNotice(): SwitchNotice | null {
    const notice = this.#notice
    this.#notice = null
    return notice
  }

  createWorkspace(options: CreateOptions): Promise<WorkspaceRecord> {
    return this.#transition(async () => {
      // The defaulting with ?? lets an explicit false through. If the app then can't be opened it
      // stays in the list, unlike an import or the new app of a start.
      const created = await this.registry.create({
        ...options,
        pendingOnboarding: options.pendingOnboarding ?? true,
      })
      return this.#openNew(created)
    })
  }

  openWorkspace(localWorkspaceId: string): Promise<WorkspaceRecord> {
    return this.#transition(() => this.#switchTo(localWorkspaceId))
  }

  async openAtStartup(): Promise<{ record: WorkspaceRecord; error: unknown }[]> {
    const failures: { record: WorkspaceRecord; error: unknown }[] = []
    await this.#transition(async () => {
      for (const record of this.registry.list()) {
        try {
          // The first app that opens ends the loop, so the list's order decides which one the
          // person sees. No app is open before this, so a failure has nothing to bring back.
          return await this.#switchTo(record.localWorkspaceId)
        } catch (error) {
          // It ends this start. The next one must find the same app, and no new one.
          if (this.disposed || hasErrorCode(error, 'CONNECT_IDENTITY_MISMATCH')) throw error
          // Collected for the notice, and the loop goes on with the next app.
          failures.push({ record, error })
        }
      }
      return this.#openNewOrDiscard(await this.registry.create({ pendingOnboarding: true }))
    }).catch((error) => {
      // Quitting has cut it off. The next start finds the same apps.
      if (!this.disposed) throw error
    })
    // Set after the transition, so it replaces a notice that the opened session may have brought
    // along.
    if (failures.length > 0) this.#notice = startupNotice(failures)
    return failures
  }

  openRecoveryPrivateCopy({ sourceDir, name }: { sourceDir: string; name?: string }) {
    return this.#transition(async () => {
      // Read when the work gets its turn, not when it was asked for, so it is the app that is open
      // at that time.
      const previous = this.current()
      const copy = await this.registry.createPrivateCopy({
        name: (name ?? `${previous?.name ?? 'App'} — recovered copy`).slice(0, MAX_NAME),
        sourceDir,
      })
      // With the same local ID, #switchTo would find the app open already and return it as though
      // it were the copy.
      if (
        copy.localWorkspaceId === previous?.localWorkspaceId ||
        copy.workspaceId === previous?.workspaceId
      ) {
        throw new CodedError('INVALID_ARGUMENT', 'Private copy must receive fresh workspace identities')
      }
      const record = await this.#openNew(copy)
      // These two fields are added to the answer only. This method writes neither of them to the
      // registry.
      return { ...record, privateCopyOf: previous?.localWorkspaceId ?? null, sharingDisabled: true }
    }, 'Private copy created')
  }

  async importRecoveryPrivateCopy({
    archiveRoot,
    point,
  }: {
    archiveRoot: string
    point: RecoveryPointManifest
  }): Promise<WorkspaceRecord> {
    // Refuses at once instead of queueing, so an import can't start long after it was asked for
    // and on top of another switch.
    if (this.disposed || this.pendingTransitions > 0) throw new WorkspaceSwitchingError()
    return this.#transition(async () => {
      const created = await this.registry.create({
        name: `${point.workspace.name || 'App'} — recovered`.slice(0, MAX_NAME),
        sourceState: 'shaped',
        prepare: (entry) => this.#options.stagePrivateRecoveryImport?.(entry, archiveRoot, point),
      })
      return this.#openNewOrDiscard(created)
    }, 'Recovery archive imported')
  }

  joinRequests() {
    return this.registry.joinRequests()
  }

  async requestJoin(code: string): Promise<ConnectAnswer> {
    const answer = await this.#requireConnect().redeemCode(code)
    // Only a request that has an ID and came without an error is remembered, since joinRequests
    // lists what can still be followed up.
    if (answer.requestId && !answer.error) this.registry.addJoinRequest(answer.requestId)
    return answer
  }

  async joinRequestStatus(requestId: string): Promise<ConnectAnswer> {
    const connect = this.#requireConnect()
    try {
      const answer = await connect.joinStatus(requestId)
      // While a request is pending or approved it can still lead to a join and stays listed. Any
      // other status ends it, as does the error for an unknown request below.
      if (answer.status && answer.status !== 'pending' && answer.status !== 'approved') {
        this.registry.removeJoinRequest(requestId)
      }
      return answer
    } catch (error) {
      if (hasErrorCode(error, 'JOIN_REQUEST_NOT_FOUND')) this.registry.removeJoinRequest(requestId)
      throw error
    }
  }

  joinWorkspace(requestId: string) {
    // The text is kept only if another session has become active. A package that is still pending,
    // or an app that is open already, leaves no notice.
    return this.#transition(() => this.#join(requestId), 'Shared app joined. Receiving its Shape and data…')
  }

  renameWorkspace(localWorkspaceId: string, name: string): WorkspaceRecord {
    const session = this.activeSession
    let record: WorkspaceRecord
    // The caller's ID may be in upper case, while the comparison is with the record's lower-case
    // form.
    if (session?.record.current.localWorkspaceId === localWorkspaceId.toLowerCase()) {
      // Changing it through the session's own record keeps record.current up to date, which both
      // the event and nameChanged rely on.
      record = session.record.change((registry, id) => registry.rename(id, name))
      this.#options.emit('workspace-identity-changed', workspaceIdentityView(record))
      session.nameChanged()
    } else {
      record = this.registry.rename(localWorkspaceId, name)
    }
    this.#listChanged()
    return record
  }

  async trashWorkspace(
    localWorkspaceId: string,
    { deletePermanently = false }: { deletePermanently?: boolean } = {},
  ): Promise<WorkspaceRecord> {
    const trash = async () => {
      // The open app has to be closed before it is trashed, and #openAnother gives up the reserved
      // room at the right moment itself. For any other app the room is given up right here.
      if (this.current()?.localWorkspaceId === localWorkspaceId.toLowerCase()) await this.#openAnother()
      else this.registry.makeRoomToTrash()
      const record = this.registry.trash(localWorkspaceId)
      this.#listChanged()
      if (!deletePermanently) return record
      try {
        // Marks the app for deletion while still in the transition, so a later start can go on
        // with it. If this fails the app is already in the Trash, which the error's message says.
        await this.registry.doom(localWorkspaceId)
      } catch (error) {
        throw new CodedError('WORKSPACE_DELETE_FAILED', errorMessage(error), {
          userMessage:
            'The local copy was moved to Trash but could not be deleted. You can retry from Trash.',
          cause: error,
        })
      }
      this.#listChanged()
      return record
    }
    // The operation may begin even after quitting has been requested, because the person's wish to
    // trash the app must hold at the next start.
    const record = await this.#transition(trash, undefined, { whileQuitting: true })
    if (deletePermanently) {
      // No switch and no quitting waits for this: the next start goes on with it.
      await this.registry.removeDoomed(record.localWorkspaceId)
      void this.#offerNewRoom()
    }
    return record
  }

  restoreWorkspace(localWorkspaceId: string): WorkspaceRecord {
    const record = this.registry.restore(localWorkspaceId)
    this.#listChanged()
    return record
  }

  async permanentlyDeleteWorkspace(localWorkspaceId: string) {
    const deleted = await this.registry.permanentlyDelete(localWorkspaceId)
    this.#listChanged()
    // Not awaited: #discard calls this method from within a transition, and the offer may queue a
    // transition of its own, which could not run until the first one ends.
    void this.#offerNewRoom()
    return deleted
  }

  /** Deletes what earlier runs could not, which may take long. */
  async finishDeletions(): Promise<void> {
    await this.registry.finishDeletions()
    // Comes after the deletions, when the space they freed is there for the reserve.
    await this.registry.reserveRoom()
    void this.#offerNewRoom()
  }

  /** The open app may have found the disk full of the files that are gone now. */
  async #offerNewRoom(): Promise<void> {
    // An app that is still starting gets the chance to finish before it is asked whether it can
    // use the new room.
    await this.activeWarmup?.promise
    const session = this.activeSession
    try {
      if (!session || (await session.takeNewRoom())) return
      await this.#transition(async () => {
        // Another app may have been opened while this waited in the queue, and then there is
        // nothing left to do. #replaceOpen is called directly because #switchTo would return early
        // for the app that is already open.
        if (session === this.activeSession) await this.#replaceOpen(() => session.record.current)
      })
    } catch {
      // The window tells it, as of any app that can't start or be opened.
    }
  }

  shutdown(): Promise<{ errors: StageError[] }> {
    if (!this.shutdownPromise) {
      console.log('[shutdown] requested')
      // Set before the queue gets to the close. A running switch then opens no further app, and
      // those still waiting are refused when their turn comes, apart from a trashing.
      this.disposed = true
      // Goes straight to the queue, since #transition would refuse it now that disposed is set.
      // The stored promise gives later calls the same result and keeps the close from running
      // twice.
      this.shutdownPromise = this.#transitions.run(() => this.#close())
    }
    return this.shutdownPromise
  }

  async #close(): Promise<{ errors: StageError[] }> {
    this.#options.onSwitchBegin?.()
    const session = this.activeSession
    this.activeSession = null
    const errors: StageError[] = []
    // A step that fails adds to errors instead of ending the close, so the steps after it still
    // run.
    const stage = (name: string, step: () => unknown) => runStage('[shutdown]', name, step, errors)
    await stage('workspace', async () => {
      const report = await session?.dispose()
      // The session's own errors join the list, next to those that the stages catch.
      errors.push(...(report?.errors ?? []))
    })
    await stage('connections', () => this.#options.connections?.dispose())
    await stage('connect', () => this.#options.connect?.dispose())
    await stage('auth', () => this.#options.auth?.dispose())
    return { errors }
  }

  #listChanged(): void {
    // The payload is empty, so whoever shows the apps has to ask for the list again.
    this.#options.emit('workspaces-changed', {})
  }

  #requireConnect(): JoinService {
    if (this.#options.connect) return this.#options.connect
    throw new CodedError('CONNECT_NOT_CONFIGURED', 'Quorlin Connect is not configured', {
      userMessage: 'Quorlin Connect isn’t set up on this device.',
    })
  }

  get pendingTransitions(): number {
    return this.#transitions.pending
  }

  #transition<T>(operation: () => Promise<T>, success?: string, { whileQuitting = false } = {}): Promise<T> {
    return this.#transitions.run(async () => {
      // Taken when the turn comes. The comparison at the end is by object, so the same app opened
      // again counts as a change.
      const previous = this.activeSession
      let notice: SwitchNotice | null = success ? { tone: 'success', message: success } : null
      try {
        // Checked at the start of the turn, so work that was queued before quitting but has not
        // begun is refused too.
        if (!whileQuitting) this.#assertOpen()
        // The await matters: without it a rejection would pass by the catch and leave no notice.
        return await operation()
      } catch (error) {
        // True when the error has no words for the person and the app that was open before is open
        // again. If Bad fails without a user message and Second returns, the notice says that the
        // previous app is back.
        const back =
          userMessageOf(error) === null &&
          previous !== null &&
          this.current()?.localWorkspaceId === previous.record.current.localWorkspaceId
        notice = {
          tone: 'error',
          message: back ? explainFailure(error, PREVIOUS_IS_BACK) : toIpcFailure(error).message,
        }
        throw error
      } finally {
        // A target refused before the old app was closed leaves the same session active, so no
        // notice is stored and no reload follows. The caller still gets the error.
        if (this.activeSession !== null && this.activeSession !== previous) {
          // An error goes before the session's own notice, and that one before the success text.
          this.#notice = notice?.tone === 'error' ? notice : (this.activeSession.notice ?? notice)
          this.#options.onSwitchEnd?.()
        }
      }
    })
  }

  async #openNew(record: WorkspaceRecord): Promise<WorkspaceRecord> {
    await this.#switchTo(record.localWorkspaceId)
    this.#listChanged()
    return this.#currentRecord()
  }

  /** For an app that holds nothing of its own yet: when it can't open, it is not left in the list. */
  async #openNewOrDiscard(record: WorkspaceRecord): Promise<WorkspaceRecord> {
    try {
      return await this.#openNew(record)
    } catch (error) {
      // An import that only quitting has cut off: the next start opens it.
      if (this.disposed && record.sourceState === 'shaped') throw error
      // #replaceOpen has brought the previous app back, if there was one, before its error arrives
      // here. So the app that is thrown away is not the open one.
      await this.#discard(record).catch(() => {
        // The person can still delete it, and the first error tells why it could not open.
      })
      throw error
    }
  }

  async #discard({ localWorkspaceId }: WorkspaceRecord): Promise<void> {
    // Trashes through the registry and not through trashWorkspace, which would queue behind the
    // transition that this runs in.
    this.registry.trash(localWorkspaceId)
    await this.permanentlyDeleteWorkspace(localWorkspaceId)
  }

  /** Once quitting has begun, no app is opened or made any more. */
  #assertOpen(): void {
    if (this.disposed) throw new CodedError('KERNEL_DISPOSED', 'AppKernel is disposed')
  }

  #currentRecord(): WorkspaceRecord {
    const record = this.current()
    if (!record) throw new WorkspaceSwitchingError('No workspace is open.')
    return record
  }

  async #switchTo(localWorkspaceId: string): Promise<WorkspaceRecord> {
    this.#assertOpen()
    // A target that can't be opened must not cost the running app.
    const target = this.registry.requireOpenable(localWorkspaceId)
    const previous = this.activeSession
    if (previous?.record.current.localWorkspaceId === target.localWorkspaceId) return previous.record.current
    // With no app open there is nothing to lose, so the opening is tried even when room is short.
    if (previous) this.registry.requireRoom()
    return this.#replaceOpen(() => target)
  }

  /** For an open app that is to go to the Trash. Once quitting has begun it is only closed. */
  async #openAnother(): Promise<void> {
    // Checked while the app is still open, so a refusal here costs nothing.
    this.registry.requireRoomToTrash()
    // Has to be read now, as there is no current record once #replaceOpen has closed the app.
    const { localWorkspaceId } = this.#currentRecord()
    // Handed over as a function so that #replaceOpen can run it after the close. It picks the
    // first other app in the list, or creates one if there is none.
    const another = () => {
      // Only now: the app may be what fills the disk, and would take this room too.
      this.registry.makeRoomToTrash()
      this.#assertOpen()
      const other = this.registry.list().find((record) => record.localWorkspaceId !== localWorkspaceId)
      return other ?? this.registry.create()
    }
    await this.#replaceOpen(another).catch((error) => {
      // Only when quitting has left no app open is the error dropped, and the trashing goes on.
      // Otherwise it is passed on, so an app that was opened again is not trashed.
      if (!this.disposed || this.activeSession) throw error
    })
  }

  /** Asks for the next app once the open one is closed, which comes back when the next can't be opened. */
  async #replaceOpen(next: () => WorkspaceRecord | Promise<WorkspaceRecord>): Promise<WorkspaceRecord> {
    const previous = this.activeSession
    this.#options.onSwitchBegin?.()
    this.#options.emit('workspace-transition', { state: 'switching' })
    try {
      if (previous) await this.#closeSession(previous)
      const { localWorkspaceId } = await next()
      const session = await this.#openSession(localWorkspaceId, { markOpened: true })
      return this.#activate(session)
    } catch (error) {
      // Once quitting has begun the old app stays closed. The first error is rethrown even when
      // the old app is back, so the caller learns that the switch failed; if the return fails too,
      // #reopen's error takes its place.
      if (previous && !this.disposed) await this.#reopen(previous.record.current.localWorkspaceId, error)
      throw error
    }
  }

  async #closeSession(session: S): Promise<void> {
    const warmup = this.activeWarmup?.session === session ? this.activeWarmup.promise : null
    // Cleared before the dispose, so nothing is handed a session that is being closed.
    this.activeSession = null
    try {
      await session.dispose()
    } finally {
      // Closing is not held up by a long health check, yet the next app is not built until that
      // check has ended. It is awaited even if dispose fails.
      await warmup
    }
  }

  async #reopen(localWorkspaceId: string, cause: unknown): Promise<void> {
    try {
      // A forced return is not the person's choice, so it does not change which app counts as
      // opened last.
      this.#activate(await this.#openSession(localWorkspaceId, { markOpened: false }))
    } catch (error) {
      // Holds both errors, the target's first. No app is open after this.
      throw new AggregateError(
        [cause, error],
        'Target workspace failed and the previous workspace could not be restored',
      )
    }
  }

  async #openSession(localWorkspaceId: string, { markOpened }: { markOpened: boolean }): Promise<S> {
    const { paths } = this.registry.get(localWorkspaceId)
    const record = new AppRecord(this.registry, localWorkspaceId)
    const session = this.#options.createSession({ record, paths, emit: this.#options.emit })
    try {
      await session.initialize()
      // Noted only once the session is ready. A target that fails while the kernel is running on
      // therefore does not become the first choice of the next start.
      if (markOpened) noteOpening(record)
      return session
    } catch (error) {
      await session.dispose().catch(() => {
        // The opening failed already, and its reason is the one worth telling.
      })
      // The next start opens what was chosen last, also when quitting has cut that off.
      if (markOpened && this.disposed) noteOpening(record)
      throw error
    }
  }

  #activate(session: S): WorkspaceRecord {
    this.activeSession = session
    this.#options.onSessionActivated?.(session)
    // Not awaited: the switch is finished while the app may still be starting.
    const warmup = { session, promise: this.#warmUp(session) }
    this.activeWarmup = warmup
    void warmup.promise.then(() => {
      // A later switch may have put its own warm-up here, which this older one must not clear.
      if (this.activeWarmup === warmup) this.activeWarmup = null
    })
    return session.record.current
  }

  async #warmUp(session: S): Promise<void> {
    await session.healthCheck().catch(() => {
      // The app's own status tells the window what is wrong.
    })
  }

  async #join(requestId: string) {
    const { connect } = this.#options
    if (!connect) {
      throw userError('CONNECT_UNAVAILABLE', 'Quorlin Connect is not configured')
    }
    // The ID may come from outside the type checker, so it is made a string before its length is
    // checked.
    const id = String(requestId)
    if (id.length < 1 || id.length > MAX_REQUEST_ID) {
      throw userError('INVALID_INPUT', 'Join request ID is invalid')
    }
    // Leaves out the Trash, so a trashed copy does not count as an app that has been joined.
    const active = this.registry.list()
    // A request that was finished earlier is recognised by the ID kept in the record, so its
    // package is not asked for a second time.
    const finished = active.find((record) => record.joinRequestId === id)
    if (finished) return this.#resumeJoin(id, finished)

    const answer = await connect.consumeJoinPackage(id)
    if (answer.pending) return answer
    const { workspace, ownerMembershipCertificate, membershipCertificate, ownerPublicKeyPem } = answer
    // Another request may have brought in the same shared app before. Then that copy is used again
    // instead of a second one being made.
    const existing = active.find((record) => record.workspaceId === workspace.workspaceId)
    if (existing) {
      try {
        // Only “detached” stops the join. The error thrown here has another code than the one the
        // catch looks for, so it reaches the caller and the copy stays where it is.
        if (connect.workspaceAccess(existing)?.state === 'detached') {
          throw userError(
            'WORKSPACE_DETACHED',
            'This installation identity was removed from that shared workspace and cannot rejoin it. Detached data is never merged automatically.',
          )
        }
        // Finds out whether the device's identity still works before the open app is closed for
        // this one.
        await connect.prepareWorkspace(existing)
        return await this.#resumeJoin(id, existing)
      } catch (error) {
        // Such a copy can't be opened again. It goes to the Trash, for a backup may still bring its identity back.
        if (!hasErrorCode(error, 'DEVICE_IDENTITY_LOST')) throw error
        this.registry.trash(existing.localWorkspaceId)
      }
    }
    // Also reached after an old copy went to the Trash, and then the new record has the same
    // workspaceId. The members list holds just the certificates present, so a package without the
    // owner's gives one entry.
    const joined = await this.registry.createJoined({
      workspaceId: workspace.workspaceId,
      name: 'Shared app',
      joinRequestId: id,
      authority: {
        epoch: workspace.epoch,
        key: Buffer.from(workspace.key).toString('base64url'),
        ownerPublicKeyPem,
        certificate: membershipCertificate as JoinedAuthority['certificate'],
        members: [ownerMembershipCertificate, membershipCertificate].filter(Boolean),
      },
    })
    await this.#switchTo(joined.localWorkspaceId)
    this.#listChanged()
    return { joined: true as const, switched: true, workspace: this.#currentRecord() }
  }

  async #resumeJoin(requestId: string, record: WorkspaceRecord) {
    // Dropped before the switch, so the request is gone from the list even if the app then fails
    // to open.
    this.registry.removeJoinRequest(requestId)
    const switched = this.current()?.localWorkspaceId !== record.localWorkspaceId
    if (switched) await this.#switchTo(record.localWorkspaceId)
    return { joined: true as const, resumed: true as const, switched, workspace: this.#currentRecord() }
  }
}

/** Only the order of the apps depends on it, so a full disk keeps none from opening. */
function noteOpening(record: AppRecord): void {
  try {
    record.change((registry, id) => registry.markOpened(id))
  } catch (error) {
    // Any other fault is passed on, and after a successful initialize it makes #openSession
    // dispose the session and report the opening as failed.
    if (environmentFaultOf(error)?.kind !== 'full-disk') throw error
  }
}
