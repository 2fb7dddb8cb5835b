import type { PageBridge } from '../desktop.ts'
import { DesktopError } from '../desktop-error.ts'
import { jsonChunks } from '../json-chunks.ts'
import type { BridgeRouter } from '../window/bridge-router.ts'
import type { MenuRequest } from '../window/menu-script.ts'
import { pageScripts } from '../window/page-scripts.ts'
import type { ProtocolSession } from './browser-connection.ts'
import type { PageHost } from './page-host.ts'

/** The isolated world of our scripts in every frame, and its binding in the main frame. Page scripts see neither. */
export const OWN_WORLD = 'quorlin'
const BINDING = 'quorlinTell'
const HANDSHAKE = 'quorlin-bridge'

export interface PageGateOptions {
  session: ProtocolSession
  frameId: string
  bridge: PageBridge
  title: string
  calls: BridgeRouter
  pageHost: PageHost
  /** Answers the page's `alert` and `confirm`, for which it stands still. */
  askPerson(question: PageQuestion): Promise<boolean>
  /** The page in the main frame as callers know it; undefined while that is none of ours. */
  trustedUrl(): string | undefined
}

export interface PageQuestion {
  kind: 'alert' | 'confirm'
  message: string
}

/** Longer texts travel over HTTP: the debugging protocol is far slower for large messages. */
const LONG_TEXT = 100_000

/** The only way between this process and the window's own page. Other frames have none. */
export class PageGate {
  readonly #options: PageGateOptions
  #title: string
  /** Execution context of our own world in the main frame's present page. */
  #context: number | undefined
  /** Aborted when that page is gone. */
  #page = new AbortController()
  #titleScript: string | undefined
  /** Where the page's side sends calls with long arguments. */
  readonly #longCalls: string

  static async open(options: PageGateOptions): Promise<PageGate> {
    const gate = new PageGate(options)
    const { session, bridge, pageHost, askPerson } = options
    const addScript = (source: string, worldName?: string) =>
      session.send('Page.addScriptToEvaluateOnNewDocument', { source, worldName })
    const questions = pageHost.offer(async (text) => ((await askPerson(JSON.parse(text))) ? 'yes' : 'no'))
    // The browser does all this in the order in which it is asked.
    await Promise.all([
      // First of all scripts: it must already listen when the other side hands over its port.
      addScript(pageScripts.bridge(bridge.name, bridge.calls, bridge.events, HANDSHAKE)),
      addScript(pageScripts.questions(questions)),
      addScript(pageScripts.menu, OWN_WORLD),
      gate.#addTitleScript(),
      session.send('Runtime.enable'),
      session.send('Runtime.addBinding', { name: BINDING, executionContextName: OWN_WORLD }),
    ])
    return gate
  }

  private constructor(options: PageGateOptions) {
    const { session, frameId, title, pageHost } = options
    this.#options = options
    this.#title = title
    this.#longCalls = pageHost.offer((text) => {
      this.#hear(text, this.#context)
      return ''
    })
    session.on('Runtime.bindingCalled', (params) => this.#hear(params.payload, params.executionContextId))
    session.on('Runtime.executionContextCreated', ({ context }) => {
      if (context.name === OWN_WORLD && context.auxData.frameId === frameId) this.#turnTo(context.id)
    })
    session.on('Runtime.executionContextsCleared', () => this.#turnTo(undefined))
  }

  get title(): string {
    return this.#title
  }

  setTitle(title: string): void {
    this.#title = title
    this.#call('holdTitle', title)
    this.#addTitleScript().catch(() => {})
  }

  sendEvent(event: string, payload: unknown): void {
    this.#deliver({ event, payload })
  }

  showMenu(request: MenuRequest): void {
    this.#call('showMenu', request)
  }

  async copyText(text: string): Promise<void> {
    const { result } = await this.#options.session.send('Runtime.evaluate', {
      expression: pageScripts.copyText(text),
      contextId: this.#context,
      userGesture: true,
    })
    if (result.value !== true) throw new DesktopError('CLIPBOARD', 'The text could not be copied')
  }

  /** Each new page starts with the title of that moment, so the script is replaced with every title. */
  async #addTitleScript(): Promise<void> {
    const { session } = this.#options
    const { identifier } = await session.send('Page.addScriptToEvaluateOnNewDocument', {
      worldName: OWN_WORLD,
      source: pageScripts.gate(HANDSHAKE, BINDING, this.#title, this.#longCalls, LONG_TEXT),
    })
    // Read only now: another title's script may have been added meanwhile.
    const previous = this.#titleScript
    if (previous) session.tell('Page.removeScriptToEvaluateOnNewDocument', { identifier: previous })
    this.#titleScript = identifier
  }

  #turnTo(context: number | undefined): void {
    this.#context = context
    this.#page.abort()
    this.#page = new AbortController()
  }

  async #hear(text: string, context: number | undefined): Promise<void> {
    const url = this.#options.trustedUrl()
    if (context === undefined || context !== this.#context || url === undefined) return
    const { id, channel, argument } = JSON.parse(text)
    const event = { frame: { url, isMainFrame: true }, pageGone: this.#page.signal }
    const answer = await this.#options.calls.answer(event, channel, argument)
    // The page that asked may be gone; its successor must not get the answer.
    if (context === this.#context) this.#deliver({ id, ...answer })
  }

  #deliver(message: object): void {
    if (this.#context === undefined) return
    const chunks = jsonChunks(message, LONG_TEXT)
    const { value: text, done } = chunks.next()
    this.#call('deliver', done ? { text } : { address: this.#options.pageHost.offerText(text, chunks) })
  }

  #call(name: 'deliver' | 'holdTitle' | 'showMenu', value: unknown): void {
    if (this.#context === undefined) return
    this.#options.session.tell('Runtime.callFunctionOn', {
      functionDeclaration: `function (value) { ${name}(value) }`,
      executionContextId: this.#context,
      arguments: [{ value }],
      silent: true,
    })
  }
}
