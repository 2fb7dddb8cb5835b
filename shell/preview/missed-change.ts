import type { SourceChange } from '../../host/core/records/runtime-records.ts'
import { LACKS, type PageState } from '../preview-script/page-state.ts'
import { useShellUiStore } from '../ui-state/shell-ui-store.ts'
import { noteReload } from './reload-note.ts'

/** How long the app's development server may take to notice a changed file. Until then it answers with the old one. */
const NOTICED_MS = 500
/** And how long it may believe that a file is missing which it has just looked for in vain. */
const FOUND_MS = 5000
const LOOK_AGAIN_MS = 500

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, Math.max(0, ms)))

interface DueReload {
  at: number
  reason: string
}

/**
 * When a page is to load anew that may not show what a turn of the assistant has changed, and why; null for any other. A sound
 * one in which nothing has failed since the turn began was told of each change, unless it opened meanwhile, and keeps what the
 * person has done in it.
 */
export function reloadDue(
  { turnBeganAt, changedAt }: SourceChange,
  { openedAt, lacks, hasBuildError, failedAt, used }: PageState,
): DueReload | null {
  if (hasBuildError) return null
  if (openedAt >= changedAt) {
    const at = changedAt + FOUND_MS
    return lacks === 'everything' && openedAt < at ? { at, reason: LACKS.everything } : null
  }
  const at = changedAt + NOTICED_MS
  if (lacks) return { at, reason: LACKS[lacks] }
  if (failedAt > turnBeganAt) return { at, reason: 'something had failed in it' }
  return openedAt > turnBeganAt && used === 'never' ? { at, reason: 'it had opened during the turn' } : null
}

/**
 * Loads the app anew if its page has missed the change, as soon as nobody is using it or pointing at it. `ask`
 * answers null for a page that hangs.
 */
export async function loadAnewIfMissed(
  change: SourceChange,
  ask: () => Promise<PageState | null>,
  signal: AbortSignal,
): Promise<void> {
  const { settleChange, refreshFrame } = useShellUiStore.getState()
  await pause(change.changedAt + NOTICED_MS - Date.now())
  while (!signal.aborted) {
    const page = await ask()
    if (signal.aborted) return
    const due = page ? reloadDue(change, page) : { at: 0, reason: 'it didn’t answer' }
    if (due === null) return settleChange(change)
    const isOccupied = page?.used === 'now' || useShellUiStore.getState().elementPickerActive
    if (due.at <= Date.now() && !isOccupied) {
      // The next page is asked too, but one that hangs again is left to the person.
      if (!page) settleChange(change)
      noteReload(due.reason)
      return refreshFrame()
    }
    await pause(LOOK_AGAIN_MS)
  }
}
