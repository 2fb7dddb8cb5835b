import { untilAborted } from '../core/async/until-aborted.ts'
import { abortError, CodedError, errorCode, isAbortError, userError } from '../core/coded-error.ts'
import type { Interruption } from '../core/records/assistant-records.ts'
import type { AppRuntimePhase, AppRuntimeState, AppRuntimeStatus } from '../core/records/runtime-records.ts'
import type { DiagnosticJournal } from '../workspaces/diagnostics/diagnostic-journal.ts'
import type { DiagnosticsRecorder } from '../workspaces/diagnostics/diagnostics-recorder.ts'
import { type AppState, closingStatus, RAW_STATES, type SharingView, shownStatus } from './app-status.ts'
import { describeFailure, rootCauseText } from './runtime-failure.ts'

/** What may follow what. */
const MOVES: Record<AppState['name'], readonly AppState['name'][]> = {
  stopped: ['starting'],
  starting: ['live', 'crashed', 'stopped'],
  live: ['stopping', 'stopped', 'crashed'],
  stopping: ['stopped', 'crashed'],
  crashed: ['starting', 'stopped'],
}

/** What a person can ask for. While it has a `busy`, the assistant's tools are refused with that. */
const INTENTS = {
  start: { wanted: 'running', shows: 'starting', phase: 'preparing app', busy: null },
  stop: { wanted: 'stopped', shows: 'stopping', phase: 'stopping app process', busy: 'stopping' },
  restart: { wanted: 'running', shows: 'restarting', phase: 'stopping app process', busy: 'restarting' },
} as const

/** For whom the app can be held. Without a phase the window sees what the app itself does meanwhile. */
const HOLDS = {
  'replaced source': {
    phase: 'waiting for active app work',
    busy: 'quiescing project',
    endsRun: 'design-change',
  },
  'recovery point': {
    phase: 'saving a recovery point',
    busy: 'saving a recovery point',
    endsRun: 'recovery-point',
  },
  restore: {
    phase: 'checkpointing and replacing project',
    busy: 'restoring a recovery point',
    endsRun: 'recovery-restore',
  },
  'folder access': { phase: null, busy: 'changing folder access', endsRun: null },
  'system packages': { phase: null, busy: 'changing system packages', endsRun: null },
  'design change': { phase: null, busy: 'changing the design', endsRun: null },
} as const satisfies Record<string, HoldTraits>

interface HoldTraits {
  phase: AppRuntimePhase | null
  busy: string
  /** What the chat says of the assistant's run that this hold ends first. */
  endsRun: Interruption | null
}

export interface HoldOptions {
  /** For the journal. */
  name?: string
  endsRun?: Interruption
}

export type HoldReason = keyof typeof HOLDS
type Wish = 'running' | 'stopped'

export interface StartStep {
  signal: AbortSignal
  show(phase: AppRuntimePhase): void
}

/** What does to the app what `AppLife` has decided. Its calls never overlap. */
export interface AppControl {
  installPackages(step: StartStep & { reinstall: boolean }): Promise<unknown>
  /** Answers the app's address once the app answers. After a failure or an abort nothing of its server is left. */
  startServer(signal: AbortSignal): Promise<string>
  /** Ends the server and every command in the guest. */
  stopAll(): Promise<unknown>
  /** What is known of the server's process. */
  processStatus(): Partial<AppRuntimeStatus>
  outputTail(): string
}

export interface HeldStart {
  /** Installs the app's packages, whether or not they seem to be there. */
  reinstall?: boolean
  signal?: AbortSignal
}

/** The app in the hands of whoever holds it. Only `wantRunning` changes what becomes of it afterwards. */
export interface HeldApp {
  /** Aborted when the app closes. From then on it doesn't start. */
  readonly closing: AbortSignal
  /** Aborted when nobody waits to see the app run any more: after a Stop, or when another source is to follow. */
  readonly unwanted: AbortSignal
  /** Whether another source is to follow. */
  readonly outdated: boolean
  /** Counts as the person's Start, unless they have asked for something since. */
  wantRunning(): void
  show(phase: AppRuntimePhase): void
  /** Leaves a live app alone. Fails when the app doesn't come up. */
  start(options?: HeldStart): Promise<void>
  stop(): Promise<void>
}

interface Intent {
  readonly kind: 'intent'
  readonly name: keyof typeof INTENTS
  readonly wanted: Wish
  readonly shows: AppRuntimeState
  readonly busy: string | null
  phase: AppRuntimePhase | null
  /** Set while only the assistant's last turn has asked for it. */
  afterTurn: boolean
  /** How often the app had been started when this was asked for. */
  readonly starts: number
  abort: AbortController
  readonly outcome: PromiseWithResolvers<void>
}

interface Hold {
  readonly kind: 'hold'
  readonly name: string
  readonly reason: HoldReason
  readonly shows: AppRuntimeState | null
  readonly busy: string
  phase: AppRuntimePhase | null
  readonly unwanted: AbortController
  outdated: boolean
  work(): Promise<void>
  /** Answers whoever has asked for the hold. */
  conclude(failure: unknown): void
}

export interface AppLifeOptions {
  journal?: Pick<DiagnosticJournal, 'startOperation' | 'record'>
  diagnostics?: Pick<DiagnosticsRecorder, 'record'>
  sendEvent?: (name: 'app-runtime-status', status: AppRuntimeStatus) => void
  /** Resolves when the assistant's run has ended. */
  endAssistantRun?: (by: Interruption) => unknown
}

const overtaken = () => abortError('Overtaken by a newer action')
const interrupted = () => abortError('Interrupted by somebody who needs the app')
const RESTORING = 'Your app is being restored. Send your message again when that is done.'
const closed = () => new CodedError('APP_CLOSING', 'The app is being closed')

/**
 * What one open app is doing, and for whom it waits. Nobody else knows.
 *
 * `wanted` is what the person has asked for last; `state` is what is so, and moves along `MOVES` only. Whoever needs the
 * app to themselves holds it. One turn acts on the app at a time, a hold's or an intent's, and each end leads to
 * `#next`, which compares what is wanted with what is so. A hold or a newer intent aborts the intent that runs, and its
 * own turn comes when that has really ended.
 */
export class AppLife {
  /** Called whenever the app begins to answer, perhaps at a new address. */
  onReady: () => void = () => {}
  /** Called when it no longer does. From then on any local program can take its port. */
  onGone: () => void = () => {}
  /** Refuses a start by throwing. A restore isn't asked: it has to try the app before it is done. */
  assertStartAllowed: () => void = () => {}
  /** Null until sharing is there. */
  sharing: SharingView | null = null
  readonly #options: AppLifeOptions
  /** Null until the runtime is there. */
  #control: AppControl | null = null
  #wanted: Wish = 'stopped'
  #state: AppState = { name: 'stopped' }
  #revision = 0
  #changedAt = new Date().toISOString()
  #turn: Intent | Hold | null = null
  /** What the person has asked for last, until it is done. */
  #intent: Intent | null = null
  readonly #holds: Hold[] = []
  #wishes = 0
  #starts = 0
  readonly #closing = new AbortController()
  /** Aborted when a hold is asked for, and new when the last has ended. */
  #free = new AbortController()
  #released = Promise.withResolvers<void>()
  #settled = Promise.withResolvers<void>()

  constructor(options: AppLifeOptions = {}) {
    this.#options = options
  }

  attach(control: AppControl): void {
    this.#control = control
  }

  get state(): AppState {
    return this.#state
  }

  get wanted(): Wish {
    return this.#wanted
  }

  /** Aborted when the app closes. */
  get closing(): AbortSignal {
    return this.#closing.signal
  }

  /** Where the app answers; null while it doesn't. */
  get url(): string | null {
    return this.#state.name === 'live' ? this.#state.url : null
  }

  /** Whether an app that doesn't answer now will do so by itself. */
  get #comesBack(): boolean {
    return this.#wanted === 'running' && this.#state.name !== 'live' && this.#state.name !== 'crashed'
  }

  /** False once this device's access to a shared app was removed. */
  get runtimeAllowed(): boolean {
    return this.sharing?.runtimeAllowed !== false
  }

  /** For whom the app is held, or will be next. */
  get heldFor(): HoldReason | null {
    return this.#allHolds()[0]?.reason ?? null
  }

  /** Whether anybody acts on the app. */
  get busy(): boolean {
    return this.#turn !== null
  }

  status(): AppRuntimeStatus {
    const state = this.#state
    const turn = this.#turn
    // A turn that shows nothing of its own is short. An app that is held next isn't simply stopped meanwhile.
    const shown = turn?.shows ? turn : (this.#holds.find(({ shows }) => shows) ?? turn)
    return {
      ...this.#control?.processStatus(),
      revision: this.#revision,
      changedAt: this.#changedAt,
      state: shown?.shows ?? (turn && this.#comesBack ? 'restarting' : state.name),
      rawState: RAW_STATES[state.name],
      phase: shown?.phase ?? null,
      url: this.url,
      error: state.name === 'crashed' ? state.error : null,
    }
  }

  /** The status as the window has it. */
  shownStatus(): AppRuntimeStatus {
    if (!this.#closing.signal.aborted) return shownStatus(this.status(), this.sharing)
    return closingStatus(this.#turn?.kind === 'hold' ? this.#turn.phase : null)
  }

  /** Call when what `sharing` says has changed. */
  announce(): void {
    this.#options.sendEvent?.('app-runtime-status', this.shownStatus())
  }

  /** Like `restart` and `stop`, resolves when it is done or a newer action has come. */
  async start(): Promise<AppRuntimeStatus> {
    return this.#ask('start')
  }

  /** While somebody holds the app, this is only noted: the app is stopped when they let go. */
  async stop(): Promise<AppRuntimeStatus> {
    return this.#ask('stop')
  }

  async restart({ afterTurn = false } = {}): Promise<AppRuntimeStatus> {
    return this.#ask('restart', afterTurn)
  }

  /** A stop of the chat counts as a Stop while the app restarts only for the assistant's turn. */
  async cancelRestartAfterTurn(): Promise<AppRuntimeStatus | null> {
    return this.#intent?.afterTurn && !this.heldFor ? this.stop() : null
  }

  /** An action of the assistant, which is refused where a person would wait: a hold waits for the end of its run. */
  async forAssistant(label: string, act: () => Promise<AppRuntimeStatus>): Promise<AppRuntimeStatus> {
    if (this.heldFor) this.assertFree(label)
    const { signal } = this.#free
    return untilAborted(act(), signal).catch((error) => {
      if (signal.aborted) this.assertFree(label)
      throw error
    })
  }

  /** The guard of the assistant's tools. */
  assertFree(label: string): void {
    const busy = this.#closing.signal.aborted
      ? 'shutting down'
      : (this.#allHolds()[0]?.busy ?? this.#intent?.busy)
    if (!busy) return
    const message = `Runtime is ${busy}; retry ${label} when the app is live.`
    throw new CodedError('RUNTIME_TRANSITION_BUSY', message, { retryable: true })
  }

  /** Resolves when nobody holds the app. A restore ends in another chat, so it refuses the prompt. */
  async releasedForPrompt(): Promise<void> {
    while (this.heldFor) {
      if (this.heldFor === 'restore') throw userError('RESTORE_IN_PROGRESS', RESTORING)
      await untilAborted(this.#released.promise, this.#closing.signal)
    }
  }

  /** Resolves when nobody acts on the app or waits to. */
  async settled(): Promise<void> {
    while (this.#turn) await this.#settled.promise
  }

  /**
   * Gives the app to `work` alone, as soon as its turn comes. `work` must reach the app only through what it is given:
   * anything else would wait for the end of this very hold. Afterwards the app becomes what is wanted.
   */
  hold<T>(
    reason: HoldReason,
    work: (app: HeldApp) => Promise<T>,
    { name = reason, endsRun = HOLDS[reason].endsRun ?? undefined }: HoldOptions = {},
  ): Promise<T> {
    const { promise, resolve, reject } = Promise.withResolvers<T>()
    const { phase, busy } = HOLDS[reason]
    const { endAssistantRun } = this.#options
    let result: T
    const hold: Hold = {
      ...{ kind: 'hold', name, reason, busy, phase },
      shows: phase && 'restarting',
      unwanted: new AbortController(),
      outdated: false,
      async work() {
        if (endsRun) await endAssistantRun?.(endsRun)
        result = await work(app)
      },
      conclude: (failure) => (failure === undefined ? resolve(result) : reject(failure)),
    }
    const app = this.#give(hold)
    if (this.#closing.signal.aborted && this.heldFor) {
      reject(closed())
      return promise
    }
    if (reason === 'replaced source') this.#outdateSources()
    this.#holds.push(hold)
    this.#free.abort(interrupted())
    if (this.#turn === this.#intent && this.#intent?.wanted === 'running')
      this.#intent.abort.abort(interrupted())
    this.#next()
    this.announce()
    return promise
  }

  /** From now on nothing starts, and nobody waits for a hold. Whoever has the app may finish. */
  close(): void {
    if (this.#closing.signal.aborted) return
    this.#wanted = 'stopped'
    this.#closing.abort(closed())
    this.#overtake()
    for (const hold of this.#holds.splice(0)) hold.conclude(closed())
    this.announce()
  }

  /** Stops the app when whoever has it has finished. */
  async dispose(): Promise<void> {
    this.close()
    await this.settled()
    await this.#stopApp()
  }

  /** Call when the server has ended without being asked to. Null stands for a guest that was taken away. */
  serverEnded(error: string | null): void {
    if (this.#state.name !== 'live') return
    this.#move(error === null ? { name: 'stopped' } : { name: 'crashed', error }, 'the server has ended')
  }

  async #ask(name: Intent['name'], afterTurn = false): Promise<AppRuntimeStatus> {
    if (this.#closing.signal.aborted) return this.status()
    const { wanted } = INTENTS[name]
    this.#wanted = wanted
    this.#wishes++
    if (wanted === 'stopped') for (const hold of this.#allHolds()) hold.unwanted.abort(overtaken())
    if (wanted === 'stopped' && this.heldFor) {
      this.#overtake()
      return this.status()
    }
    const current = this.#intent
    const joins = current?.wanted === wanted && name !== 'restart'
    if (joins) current.afterTurn &&= afterTurn
    await (joins ? current : this.#intend(name, afterTurn)).outcome.promise
    return this.status()
  }

  #intend(name: Intent['name'], afterTurn = false): Intent {
    this.#overtake()
    const outcome = Promise.withResolvers<void>()
    outcome.promise.catch(() => {
      // Perhaps nobody waits for it. The status and the journal tell of a failed start.
    })
    const intent: Intent = {
      ...{ kind: 'intent', name, afterTurn, outcome, abort: new AbortController(), starts: this.#starts },
      ...INTENTS[name],
    }
    this.#intent = intent
    this.#next()
    return intent
  }

  #overtake(): void {
    const intent = this.#intent
    this.#intent = null
    intent?.abort.abort(overtaken())
    if (intent !== this.#turn) intent?.outcome.resolve()
  }

  #allHolds(): Hold[] {
    return this.#turn?.kind === 'hold' ? [this.#turn, ...this.#holds] : this.#holds
  }

  #outdateSources(): void {
    for (const hold of this.#allHolds()) {
      if (hold.reason !== 'replaced source') continue
      hold.outdated = true
      hold.unwanted.abort(overtaken())
    }
  }

  /** What now? */
  #next(): void {
    if (this.#turn) return
    const hold = this.#holds.shift()
    if (hold) return void this.#take(hold)
    if (this.#free.signal.aborted) this.#free = new AbortController()
    this.#released.resolve()
    this.#released = Promise.withResolvers()
    if (this.#intent && this.#isOver(this.#intent)) this.#overtake()
    if (this.#intent) return void this.#take(this.#intent)
    const { name } = this.#state
    // Whoever held the app may have left it otherwise than it is wanted. A crashed app stays as it is.
    if (this.#closing.signal.aborted) return
    if (this.#wanted === 'running' && name === 'stopped') this.#intend('start')
    else if (this.#wanted === 'stopped' && name === 'live') this.#intend('stop')
  }

  /** Whether somebody has held the app meanwhile and done what this asks for, or replaced the wish behind it. */
  #isOver({ wanted, starts }: Intent): boolean {
    if (wanted !== this.#wanted) return true
    return wanted === 'running' && this.#state.name === 'live' && this.#starts > starts
  }

  async #take(turn: Intent | Hold): Promise<void> {
    this.#turn = turn
    const { name } = turn
    const entry = this.#options.journal?.startOperation({
      subsystem: 'runtime',
      operation: name,
      message: `Runtime ${name}`,
      detail: { wanted: this.#wanted },
    })
    this.announce()
    let failure: unknown
    try {
      await (turn.kind === 'hold' ? turn.work() : this.#fulfil(turn))
    } catch (error) {
      failure = error ?? new Error('Unknown failure')
    }
    if (failure === undefined || isAbortError(failure)) {
      const outcome = failure === undefined ? 'completed' : 'was cut short'
      entry?.succeed({ message: `Runtime ${name} ${outcome}`, detail: { state: this.#state.name } })
    } else {
      const outputTail = this.#control?.outputTail()
      const detail = {
        code: errorCode(failure),
        ...describeFailure(failure),
        state: this.status(),
        outputTail,
      }
      entry?.fail({ message: `Runtime ${name} failed`, detail })
    }
    this.#turn = null
    if (turn.kind === 'intent') this.#conclude(turn, failure)
    this.#next()
    if (turn.kind === 'hold') turn.conclude(failure)
    this.announce()
    if (this.#turn) return
    this.#settled.resolve()
    this.#settled = Promise.withResolvers()
  }

  async #fulfil({ name, abort }: Intent): Promise<void> {
    if (name !== 'start') await this.#stopApp()
    if (name !== 'stop') await this.#startApp(abort.signal)
  }

  #conclude(intent: Intent, failure: unknown): void {
    const isLatest = this.#intent === intent
    if (isLatest && isAbortError(failure)) {
      // A hold has interrupted it. It begins again when that has ended.
      Object.assign(intent, { abort: new AbortController(), phase: INTENTS[intent.name].phase })
      return
    }
    if (isLatest) this.#intent = null
    if (isLatest && failure !== undefined) intent.outcome.reject(failure)
    else intent.outcome.resolve()
  }

  #give(hold: Hold): HeldApp {
    const wishes = this.#wishes
    const closing = this.#closing.signal
    const requireHeld = () => {
      if (this.#turn !== hold) throw new CodedError('INVALID_STATE', `Nobody holds the app for ${hold.name}`)
    }
    return {
      closing,
      unwanted: hold.unwanted.signal,
      get outdated() {
        return hold.outdated
      },
      wantRunning: () => {
        if (wishes === this.#wishes && !closing.aborted) this.#wanted = 'running'
      },
      show: (phase) => {
        hold.phase = phase
        this.announce()
      },
      start: async ({ reinstall, signal = closing } = {}) => {
        requireHeld()
        if (this.#state.name !== 'live') await this.#startApp(AbortSignal.any([closing, signal]), reinstall)
      },
      stop: async () => {
        requireHeld()
        await this.#stopApp({ forget: false })
      },
    }
  }

  async #startApp(signal: AbortSignal, reinstall = false): Promise<void> {
    signal.throwIfAborted()
    this.#starts++
    if (this.#state.name !== 'live') this.#move({ name: 'starting' })
    const turn = this.#turn
    const phase = turn?.phase ?? null
    try {
      await this.#bringUp(signal, reinstall)
    } catch (error) {
      const isStarting = this.#state.name === 'starting'
      if (isStarting)
        this.#move(signal.aborted ? { name: 'stopped' } : { name: 'crashed', error: rootCauseText(error) })
      throw signal.aborted ? signal.reason : error
    } finally {
      if (turn) turn.phase = phase
    }
  }

  async #bringUp(signal: AbortSignal, reinstall: boolean): Promise<void> {
    const control = this.#control
    if (!control) throw new CodedError('RUNTIME_UNAVAILABLE', 'The app is still being opened')
    if (!this.runtimeAllowed) {
      throw userError('WORKSPACE_ACCESS_REMOVED', 'Access to this workspace was removed')
    }
    if (this.heldFor !== 'restore') this.assertStartAllowed()
    const show = (phase: AppRuntimePhase) => this.#show(phase)
    await control.installPackages({ signal, show, reinstall })
    signal.throwIfAborted()
    if (this.#state.name === 'live') return
    // A live app may have crashed beside the install.
    if (this.#state.name !== 'starting') this.#move({ name: 'starting' })
    show('starting app process')
    const url = await control.startServer(signal)
    if (signal.aborted) await control.stopAll()
    signal.throwIfAborted()
    this.#move({ name: 'live', url })
    this.onReady()
  }

  /** A Recovery point goes by that name until it is saved, whatever it does with the app. */
  #show(phase: AppRuntimePhase): void {
    const turn = this.#turn
    if (!turn || turn.phase === 'saving a recovery point') return
    turn.phase = phase
    this.announce()
  }

  /** Without `forget` a crashed app stays one, with its error. */
  async #stopApp({ forget = true } = {}): Promise<void> {
    if (this.#state.name === 'live') this.#move({ name: 'stopping' })
    try {
      await this.#control?.stopAll()
    } catch (error) {
      if (this.#state.name === 'stopping') this.#move({ name: 'crashed', error: rootCauseText(error) })
      throw error
    }
    const { name } = this.#state
    if (name === 'stopping' || (forget && name === 'crashed')) this.#move({ name: 'stopped' })
  }

  #move(next: AppState, reason = this.#turn?.name): void {
    const from = this.#state.name
    if (!MOVES[from].includes(next.name)) throw new Error(`A ${from} app can't become ${next.name}`)
    this.#state = next
    this.#revision++
    this.#changedAt = new Date().toISOString()
    const { journal, diagnostics } = this.#options
    journal?.record({
      subsystem: 'runtime',
      operation: 'app-state',
      message: `The app is ${next.name}: ${reason}`,
      detail: { from, to: next.name, reason, wanted: this.#wanted },
    })
    if (from === 'live') this.onGone()
    this.announce()
    if (next.name !== 'crashed') return
    diagnostics?.record({
      kind: 'app-runtime',
      operation: 'process-crash',
      level: 'error',
      message: next.error,
      detail: { status: this.status(), outputTail: this.#control?.outputTail() },
    })
  }
}
