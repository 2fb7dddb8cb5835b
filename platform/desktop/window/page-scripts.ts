import { menuPanel } from './menu-script.ts'

/**
 * Functions whose source runs inside the browser's pages. They see their parameters and the page's globals,
 * nothing else of this module.
 */
declare const window: PageWindow
declare const document: PageDocument
declare const navigation: {
  addEventListener(type: 'navigate', listener: (event: NavigateEvent) => void): void
}
declare const XMLHttpRequest: new () => {
  readonly responseText: string
  open(method: string, address: string, asynchronous: boolean): void
  send(body: string): void
}
declare const MessageChannel: new () => { port1: PagePort; port2: PagePort }
declare const MessageEvent: new (type: string, init: object) => unknown
declare const MutationObserver: new (
  changed: () => void,
) => { observe(node: unknown, options: object): void; disconnect(): void }

type Json = Record<string, unknown>

interface PageWindow {
  readonly top: PageWindow
  readonly parent: PageWindow
  readonly [name: string]: unknown
  addEventListener(type: string, listener: (event: PageEvent) => void, options?: unknown): void
  removeEventListener(type: string, listener: (event: PageEvent) => void, options?: unknown): void
  dispatchEvent(event: unknown): boolean
}

interface PageDocument {
  title: string
  readonly head: unknown
  execCommand(name: string): boolean
  addEventListener(type: string, listener: () => void): void
}

interface NavigateEvent {
  readonly destination: { readonly url: string; readonly sameDocument: boolean }
  readonly downloadRequest: string | null
  preventDefault(): void
}

interface PagePort {
  onmessage: (event: { data: Json }) => void
  postMessage(message: unknown): void
}

interface PageEvent {
  readonly isTrusted: boolean
  readonly ports: PagePort[]
  readonly code: string
  /** Absent when the browser fills in a field. */
  readonly key?: string
  readonly ctrlKey: boolean
  readonly shiftKey: boolean
  readonly altKey: boolean
  readonly metaKey: boolean
  readonly repeat: boolean
  readonly screenX: number
  readonly screenY: number
  readonly defaultPrevented: boolean
  readonly clipboardData: { setData(type: string, text: string): void }
  preventDefault(): void
  stopImmediatePropagation(): void
}

/** A key that the window takes. `code` is the physical key, `key` the character or name it gives. */
export interface KeyPattern {
  code?: string
  key?: string
  control: boolean
  shift: boolean
  alt: boolean
  meta: boolean
  /** The page still sees the key; only what the browser would do with it is prevented. */
  pass?: boolean
}

/** In the page's own world: the bridge object, which holds its port where no page script can reach it. */
function pageBridge(
  name: string,
  calls: Record<string, string>,
  events: Record<string, string>,
  handshake: string,
): void {
  if (window !== window.top) return
  const waiting = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>()
  const subscriptions = new Map<string, Set<{ callback(payload: unknown): void }>>()
  let port: PagePort
  let lastId = 0

  const receive = ({ data }: { data: Json }) => {
    if (data.event !== undefined) {
      for (const subscription of [...(subscriptions.get(data.event as string) ?? [])]) {
        // One failing callback must not keep the event from the others.
        try {
          subscription.callback(data.payload)
        } catch (error) {
          setTimeout(() => {
            throw error
          })
        }
      }
      return
    }
    const call = waiting.get(data.id as number)
    waiting.delete(data.id as number)
    if (data.refused) call?.reject(new Error(data.refused as string))
    else call?.resolve(data.value)
  }
  window.addEventListener(
    handshake,
    (event) => {
      event.stopImmediatePropagation()
      port = event.ports[0]!
      port.onmessage = receive
    },
    { once: true, capture: true },
  )

  const bridge: Json = {}
  for (const [method, channel] of Object.entries(calls)) {
    bridge[method] = (argument?: unknown) =>
      new Promise((resolve, reject) => {
        const id = ++lastId
        port.postMessage({ id, channel, argument })
        waiting.set(id, { resolve, reject })
      })
  }
  for (const [method, event] of Object.entries(events)) {
    bridge[method] = (callback: (payload: unknown) => void) => {
      const subscription = { callback }
      const all = subscriptions.get(event) ?? new Set()
      subscriptions.set(event, all.add(subscription))
      return () => {
        all.delete(subscription)
      }
    }
  }
  Object.defineProperty(globalThis, name, { value: Object.freeze(bridge), enumerable: true })
}

/**
 * In the page's own world: what the page asks is asked by a box of the desktop. The page stands still until the
 * answer comes, as it would for the browser's own dialog.
 */
function pageQuestions(address: string): void {
  if (window !== window.top) return
  const ask = (kind: string, message: unknown): boolean => {
    const request = new XMLHttpRequest()
    request.open('POST', address, false)
    request.send(JSON.stringify({ kind, message: String(message ?? '') }))
    return request.responseText === 'yes'
  }
  Object.assign(window, {
    alert: (message: unknown) => void ask('alert', message),
    confirm: (message: unknown) => ask('confirm', message),
  })
}

/** In our own world of the main frame: passes the bridge's messages on and holds the window's title. */
function bridgeGate(
  handshake: string,
  binding: string,
  title: string,
  longCalls: string,
  longText: number,
): void {
  if (window !== window.top) return
  // A page that begins while this script is being replaced gets both. Two would overwrite each other's title for ever.
  const holdEarlierTitle = Reflect.get(globalThis, 'holdTitle')
  if (holdEarlierTitle) return void holdEarlierTitle(title)
  const send = window[binding] as (text: string) => void
  const { port1, port2 } = new MessageChannel()
  port1.onmessage = ({ data }) => {
    const text = JSON.stringify(data)
    if (text.length < longText) send(text)
    else fetch(longCalls, { method: 'POST', body: text, mode: 'no-cors' })
  }
  // A long message must not be overtaken by the next one.
  let lastDelivery = Promise.resolve()
  const deliver = async ({ text, address }: { text?: string; address?: string }) =>
    port1.postMessage(JSON.parse(text ?? (await (await fetch(address!)).text())))
  let wanted = title
  const holdTitle = () => {
    // The browser joins blanks when it reads a title. Compared as it stands, such a one would be set for ever.
    const read = wanted.split(/[\t\n\f\r ]+/).filter(Boolean)
    if (document.title !== read.join(' ')) document.title = wanted
  }
  Object.assign(globalThis, {
    deliver: (message: { text?: string; address?: string }) => {
      lastDelivery = lastDelivery.then(() => deliver(message)).catch(console.error)
    },
    holdTitle: (next: string) => {
      wanted = next
      holdTitle()
    },
  })
  window.dispatchEvent(new MessageEvent(handshake, { ports: [port2] }))
  const observer = new MutationObserver(holdTitle)
  const changes = { childList: true, subtree: true, characterData: true }
  observer.observe(document, changes)
  // Once the head is complete, the rest of a busy page need not be watched.
  document.addEventListener('DOMContentLoaded', () => {
    observer.disconnect()
    holdTitle()
    observer.observe(document.head, changes)
  })
}

/** What `nextNotice` in a frame gives, one at a time. */
export type FrameNotice =
  | { key: number; repeat: boolean }
  | { focus: true }
  | { menu: { at?: { x: number; y: number } } }
  | { item: string }
  | { stopped: string }

/** In our own world of every frame: takes keys before the page, and reports focus, menu and stopped navigations. */
function frameWatcher(keys: KeyPattern[]): void {
  const notices: FrameNotice[] = []
  let wake = () => {}
  const tell = (notice: FrameNotice) => {
    notices.push(notice)
    wake()
  }
  Object.assign(globalThis, {
    tellNotice: tell,
    nextNotice: async () => {
      while (notices.length === 0) {
        await new Promise<void>((resolve) => {
          wake = resolve
        })
      }
      return notices.shift()
    },
  })
  const takeKey = (event: PageEvent) => {
    if (!event.isTrusted) return
    const index = keys.findIndex(
      (key) =>
        (key.code === undefined || key.code === event.code) &&
        (key.key === undefined || key.key === event.key?.toLowerCase()) &&
        key.control === event.ctrlKey &&
        key.shift === event.shiftKey &&
        key.alt === event.altKey &&
        key.meta === event.metaKey,
    )
    if (index < 0) return
    event.preventDefault()
    if (keys[index]!.pass) return
    event.stopImmediatePropagation()
    tell({ key: index, repeat: event.repeat })
  }
  const askForMenu = (event: PageEvent) => {
    if (!event.isTrusted || event.defaultPrevented) return
    event.preventDefault()
    tell({ menu: { at: { x: event.screenX, y: event.screenY } } })
  }
  const tellFocus = () => tell({ focus: true })
  // Chromium keeps a removed frame reachable for a moment only if it has such a listener; `HungFrames` needs that.
  const stayReachable = () => {}
  const isOwnPage = window === window.top
  const isApp = !isOwnPage && window.parent === window.top
  const listen = () => {
    window.addEventListener('keydown', takeKey, true)
    window.addEventListener('contextmenu', askForMenu)
    window.addEventListener('focus', tellFocus)
    window.addEventListener('blur', tellFocus)
    if (isApp) window.addEventListener('pagehide', stayReachable)
  }
  listen()
  // An app that writes its page anew with `document.write` takes every listener off.
  new MutationObserver(listen).observe(document, { childList: true })
  if (isOwnPage) document.addEventListener('visibilitychange', tellFocus)
  if (isApp) {
    // The page's `frame-src` would stop these too, but by showing an error page in place of the frame's document.
    navigation.addEventListener('navigate', (event) => {
      const { url, sameDocument } = event.destination
      if (sameDocument || event.downloadRequest !== null || /^(https?|about):/.test(url)) return
      event.preventDefault()
      tell({ stopped: url })
    })
  }
}

/** Uses `execCommand`, which needs a user gesture (the caller simulates one) but no clipboard permission. */
function copyText(text: string): boolean {
  const put = (event: PageEvent) => {
    event.clipboardData.setData('text/plain', text)
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  window.addEventListener('copy', put, true)
  const copied = document.execCommand('copy')
  window.removeEventListener('copy', put, true)
  return copied
}

function source<Parameters extends unknown[]>(
  body: (...parameters: Parameters) => unknown,
  ...parameters: Parameters
): string {
  return `(${body})(${parameters.map((parameter) => JSON.stringify(parameter)).join(', ')})`
}

const showMenu = `globalThis.showMenu = (${menuPanel})((notice) => tellNotice(notice))`

export const pageScripts = {
  menu: `if (window === window.top) ${showMenu}`,
  bridge: (...parameters: Parameters<typeof pageBridge>) => source(pageBridge, ...parameters),
  questions: (...parameters: Parameters<typeof pageQuestions>) => source(pageQuestions, ...parameters),
  gate: (...parameters: Parameters<typeof bridgeGate>) => source(bridgeGate, ...parameters),
  watcher: (...parameters: Parameters<typeof frameWatcher>) => source(frameWatcher, ...parameters),
  copyText: (...parameters: Parameters<typeof copyText>) => source(copyText, ...parameters),
}
