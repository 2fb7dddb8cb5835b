import { toast } from 'sonner'
import type { ChannelArgument } from '../../host/core/ipc/channels.ts'
import { shellApi } from '../bridge/bridge.ts'
import { toastFailure } from '../bridge/call-results.ts'
import { LACKS, type PageState } from '../preview-script/page-state.ts'
import { reportLimit } from '../preview-script/report-limit.ts'
import { useShellUiStore } from '../ui-state/shell-ui-store.ts'
import { sanitizePickedElement } from './picked-element.ts'
import { previewTexts } from './texts.ts'

type DiagReport = ChannelArgument<'diag-report'>

export type PreviewMessage =
  | { kind: 'element-picker:selected'; element: unknown }
  | { kind: 'element-picker:cancelled' }
  | { kind: 'element-picker:error'; error: unknown }
  | { kind: 'file:save-copy'; reference: unknown }
  | { kind: 'document' }
  | { kind: 'page-state'; state: PageState }
  | { kind: 'diag'; report: DiagReport }

/** The origin that messages of this page carry; null for an address whose page has none. */
function pageOrigin(url: string): string | null {
  if (!URL.canParse(url)) return null
  const { origin } = new URL(url)
  return origin === 'null' ? null : origin
}

function cut(value: unknown, limit: number): string | undefined {
  return typeof value === 'string' && value !== '' ? value.slice(0, limit) : undefined
}

function position(value: unknown): number | undefined {
  return Number.isInteger(value) && (value as number) >= 1 && (value as number) <= 10_000_000
    ? (value as number)
    : undefined
}

function readDiag(data: Record<string, unknown>, origin: string): DiagReport | null {
  const message = cut(data.message, 2000)
  if (message === undefined) return null
  const source = cut(data.source, 1000)
  const report: DiagReport = {
    kind: 'runtime',
    level: data.level === 'warn' || data.level === 'console.error' ? data.level : 'error',
    message,
  }
  const stack = cut(data.stack, 6000)
  const line = position(data.line)
  const column = position(data.column)
  if (stack !== undefined) report.stack = stack
  if (source !== undefined && pageOrigin(source) === origin) report.source = source
  if (line !== undefined) report.line = line
  if (column !== undefined) report.column = column
  return report
}

const isLack = (value: unknown): value is keyof typeof LACKS =>
  typeof value === 'string' && Object.hasOwn(LACKS, value)

/** Reads what the app's page posted. Any page can post anything: what is not a known message is nothing. */
export function readPreviewMessage(data: unknown, origin: string): PreviewMessage | null {
  if (typeof data !== 'object' || data === null) return null
  const message = data as Record<string, unknown>
  switch (message.__quorlin) {
    case 'element-picker:selected':
      return { kind: message.__quorlin, element: message.element }
    case 'element-picker:cancelled':
    case 'document':
      return { kind: message.__quorlin }
    case 'element-picker:error':
      return { kind: message.__quorlin, error: message.error }
    case 'file:save-copy':
      return { kind: message.__quorlin, reference: message.reference }
    case 'page-state': {
      const openedAt = Number(message.openedAt)
      const failedAt = Number(message.failedAt)
      const used = message.used === 'now' || message.used === 'before' ? message.used : 'never'
      const lacks = isLack(message.lacks) ? message.lacks : null
      const hasBuildError = message.hasBuildError === true
      return { kind: 'page-state', state: { openedAt, lacks, hasBuildError, failedAt, used } }
    }
    case 'diag': {
      const report = readDiag(message, origin)
      return report && { kind: 'diag', report }
    }
    default:
      return null
  }
}

/** Hears the page in the preview frame, and it alone: not the frames that it holds, nor any other page. */
export function hearFrame(
  frameWindow: () => Window | null | undefined,
  url: string,
  act: (message: PreviewMessage) => void,
): () => void {
  const origin = pageOrigin(url)
  if (origin === null) return () => {}
  const hear = (event: MessageEvent) => {
    const source = frameWindow()
    if (!source || event.source !== source || event.origin !== origin) return
    const message = readPreviewMessage(event.data, origin)
    if (message) act(message)
  }
  globalThis.addEventListener('message', hear)
  return () => globalThis.removeEventListener('message', hear)
}

/** A page that hasn't answered by then hangs. */
const PAGE_ANSWERS_MS = 5000

/** What the page in the frame has of a turn that began then. Null when it doesn't answer. */
export function askPageState(
  frameWindow: () => Window | null | undefined,
  url: string,
  turnBeganAt: number,
): Promise<PageState | null> {
  const { promise, resolve } = Promise.withResolvers<PageState | null>()
  const timer = setTimeout(resolve, PAGE_ANSWERS_MS, null)
  const stopHearing = hearFrame(frameWindow, url, (message) => {
    if (message.kind === 'page-state') resolve(message.state)
  })
  frameWindow()?.postMessage({ __quorlin: 'page-state', turnBeganAt }, pageOrigin(url) ?? '/')
  return promise.finally(() => {
    clearTimeout(timer)
    stopHearing()
  })
}

/** Does what the app's page asks for. */
export function followPreview(
  frameWindow: () => Window | null | undefined,
  url: string,
  workspaceId: string | null,
): () => void {
  const ui = useShellUiStore.getState()
  const withinLimit = reportLimit()
  let copying = false

  async function saveCopy(reference: unknown) {
    if (copying || workspaceId === null) return
    copying = true
    try {
      const answer = await shellApi().fileSaveCopy({ workspaceId, reference })
      if (!answer.ok) toastFailure(answer)
      else if ('saved' in answer.value) toast.success(previewTexts.savedCopy)
    } catch (failure) {
      toastFailure(failure)
    } finally {
      copying = false
    }
  }

  function act(message: PreviewMessage) {
    switch (message.kind) {
      case 'element-picker:selected': {
        const element = sanitizePickedElement(message.element)
        if (element) ui.receivePickedElement(element)
        else ui.cancelElementPicker()
        return
      }
      case 'element-picker:error':
        console.warn('Element picker error', String(message.error).slice(0, 500))
        ui.cancelElementPicker()
        return
      case 'element-picker:cancelled':
        ui.cancelElementPicker()
        return
      case 'file:save-copy':
        void saveCopy(message.reference)
        return
      case 'diag':
        // Our script in the app keeps to the limit, but the app's own scripts can post as much as they like.
        if (!withinLimit()) return
        // A report that cannot be kept is not worth disturbing the person for.
        shellApi()
          .reportDiag(message.report)
          .catch(() => {})
    }
  }

  return hearFrame(frameWindow, url, act)
}

/** Tells the page in the frame whether the person is pointing. A new page never takes over an old pick. */
export function pickerSender(frameWindow: () => Window | null | undefined) {
  let lastUrl = ''
  let started = false
  return (url: string, picking: boolean) => {
    const replaced = lastUrl !== '' && lastUrl !== url
    lastUrl = url
    if (replaced && picking) {
      useShellUiStore.getState().cancelElementPicker()
      return
    }
    const origin = pageOrigin(url)
    if (origin === null || (!picking && !started)) return
    started = picking
    try {
      frameWindow()?.postMessage({ __quorlin: `element-picker:${picking ? 'start' : 'cancel'}` }, origin)
    } catch {
      // The frame may be on its way out; its successor starts without a pick.
    }
  }
}
