/*
 * Maps the name of a preview action to the function that carries it out and answers with a tool
 * result. Click, fill and type check their ref first and then, like press and scroll, go through
 * observed, which compares the visible text before and after the action. The refs on the page tie
 * the calls together: a snapshot replaces them and an observed action can add to them, so a
 * snapshot has to come before an action that names a ref.
 */
import { setTimeout as pause } from 'node:timers/promises'
import { plainObject } from '../../core/loose-values.ts'
import { clamp, imageToolResult, plainTextResult, type ToolResult } from '../tools/guest-tool.ts'
import type { PreviewArgs } from '../tools/preview-tool.ts'
import { pageOperation, SNAPSHOT_SCRIPT } from './page-operations.ts'
import type { PreviewPage } from './preview-page.ts'
import {
  type PreviewElement,
  validatePreviewElements,
  validatePreviewPoint,
  validatePreviewSnapshot,
} from './preview-snapshot.ts'
import { pageErrorLine, previewElementLine, previewSnapshotText, visibleTextChange } from './preview-text.ts'

const PREVIEW_MAX_WAIT_MS = 10_000
const SETTLE_AFTER_ACTION_MS = 100
/** What the page script answers for elements that it has filled itself. */
const FILLED_BY_SCRIPT: unknown[] = ['select', 'checkbox', 'radio', 'picker']

export interface ActionContext {
  /** The refs of the latest snapshot. */
  refs(): PreviewPage['refs']
  loadedPage(): Promise<PreviewPage>
  signal?: AbortSignal
}

type Action = (args: PreviewArgs, context: ActionContext) => Promise<ToolResult>

/**
 * Runs before the page is loaded, so a bad ref fails without touching the page. An empty string
 * counts as missing, and an empty map is told apart from a ref that the map lacks.
 */
function knownRef(action: string, ref: string | undefined, refs: PreviewPage['refs']): string {
  if (!ref) {
    const hint = action === 'click' ? ' Coordinate clicks are not supported.' : ''
    throw new Error(`preview.${action} requires ref from a preview snapshot.${hint}`)
  }
  if (refs.size === 0) throw new Error(`preview.${action} requires a fresh preview snapshot first.`)
  if (!refs.has(ref)) throw new Error(`Unknown preview ref ${JSON.stringify(ref)}; take a new snapshot.`)
  return ref
}

/**
 * The name is kept with the ref because newElementLines sends both to the page, where a known ref
 * with another name counts as renamed.
 */
const namesByRef = (elements: PreviewElement[]) => elements.map(({ ref, name }) => [ref, name] as const)

/** Lines for what can be used since the latest snapshot, such as a form that a click has opened, or what has a new name. */
async function newElementLines(page: PreviewPage): Promise<string[]> {
  // Without refs there is nothing to compare with, for instance when a key is pressed before the
  // first snapshot.
  if (page.refs.size === 0) return []
  const script = pageOperation('newElements', [Object.fromEntries(page.refs)])
  const elements = validatePreviewElements(await page.runPreviewScript(script, page.limits.quickScript))
  // Later entries win: if e1 was "Delete" and comes back as "Delete it", it keeps its ref under
  // the new name, and refs that are not reported stay usable.
  page.refs = new Map([...page.refs, ...namesByRef(elements)])
  return elements.length > 0
    ? ['New or renamed interactive elements:', ...elements.map(previewElementLine)]
    : []
}

/** Acts on the page, and answers with `message` and what became of the page's text. */
async function observed(
  { loadedPage, signal }: ActionContext,
  message: string,
  act: (page: PreviewPage) => Promise<unknown>,
): Promise<ToolResult> {
  const page = await loadedPage()
  const before = await page.visibleText()
  // Reading the text takes time, and a stop that arrives meanwhile must keep the action from
  // happening.
  signal?.throwIfAborted()
  const errors = new Set<string>()
  // Subscribed before the action so that errors thrown during it are caught. The set drops
  // repeated lines and keeps the order in which they came, of which the answer shows the first
  // three.
  const unsubscribe = page.window.onPageError((error) => errors.add(pageErrorLine(error)))
  let after: string | null
  try {
    await act(page)
    await pause(SETTLE_AFTER_ACTION_MS)
    // The action may have begun a navigation.
    after = await loadedPage().then(
      (shown) => shown.visibleText(),
      () => null,
    )
  } finally {
    unsubscribe()
  }
  const change =
    before === null || after === null
      ? 'Visible text could not be read; take a snapshot to see the result.'
      : visibleTextChange(before, after)
  // Without them the agent takes a snapshot.
  const appeared = after === null ? [] : await newElementLines(page).catch(() => [])
  return plainTextResult([message, change, ...appeared, ...[...errors].slice(0, 3)].join('\n'))
}

export const PREVIEW_ACTIONS: Record<NonNullable<PreviewArgs['action']>, Action> = {
  async snapshot(_args, { loadedPage }) {
    const page = await loadedPage()
    const snapshot = validatePreviewSnapshot(await page.runPreviewScript(SNAPSHOT_SCRIPT))
    // Replaced after validation, so an invalid answer from the page leaves the former refs in
    // place.
    page.refs = new Map(namesByRef(snapshot.elements))
    const picture = await page.capturePng()
    return imageToolResult(previewSnapshotText(snapshot), {
      data: picture.toString('base64'),
      mimeType: 'image/png',
    })
  },

  async click(args, context) {
    const ref = knownRef('click', args.ref, context.refs())
    return observed(context, `Clicked ${ref}.`, async (page) => {
      // The point is asked for at the time of the click, not taken from the snapshot, so an
      // element that has moved since is still hit.
      await page.click(validatePreviewPoint(await page.runPreviewScript(pageOperation('pointForRef', [ref]))))
    })
  },

  async fill({ text = '', ...args }, context) {
    const ref = knownRef('fill', args.ref, context.refs())
    return observed(context, `Filled ${ref}.`, async (page) => {
      const { kind } = plainObject(
        await page.runPreviewScript(pageOperation('focusRef', [ref, 'fill', text])),
      )
      if (FILLED_BY_SCRIPT.includes(kind)) return
      // An empty or omitted text means clearing the field, which takes a key press as there is
      // nothing to insert.
      await (text === '' ? page.press('Backspace') : page.insertText(text))
      await page
        .runPreviewScript(pageOperation('dispatchChange', [ref]), page.limits.quickScript)
        .catch(() => {
          // The text is in the field; these events only serve pages that wait for "change".
        })
    })
  },

  async type({ text = '', ...args }, context) {
    const ref = knownRef('type', args.ref, context.refs())
    return observed(context, `Typed into ${ref}.`, async (page) => {
      await page.runPreviewScript(pageOperation('focusRef', [ref, 'type', text]))
      await page.insertText(text)
    })
  },

  async press(args, context) {
    const key = args.key?.trim()
    if (!key) throw new Error('preview.press requires key.')
    return observed(context, `Pressed ${key}.`, (page) => page.press(key))
  },

  scroll({ direction = 'down', amount = 600 }, context) {
    // An amount of 9000 becomes 5000 and 0 becomes 1.
    const distance = clamp(amount, 1, 5000)
    return observed(context, `Scrolled ${direction} by ${Math.round(distance)}.`, (page) =>
      page.runPreviewScript(pageOperation('scroll', [direction, distance])),
    )
  },

  async wait({ ms = 500 }, { signal }) {
    // Clamped first, so -5 gives 0 and 20000 gives 10000. An abort ends the pause early with an
    // error.
    const duration = Math.round(clamp(ms, 0, PREVIEW_MAX_WAIT_MS))
    await pause(duration, undefined, { signal })
    return plainTextResult(`Waited ${duration}ms.`)
  },
}
