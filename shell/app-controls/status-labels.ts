/*
 * Translates the states of the runtime and of a folder grant into what the sections show: a text
 * with a tone, or the tone alone.
 */
import type { AppRuntimeState } from '../../host/core/records/runtime-records.ts'
import type { FolderGrantView } from '../../host/core/records/source-records.ts'
import type { Tone } from '../controls/tone.ts'
import { statusTexts } from './texts.ts'

interface StateLabel {
  label: string
  tone: Tone
}

/**
 * Partial, because a state without an entry is allowed: it gets the text for an unavailable status
 * and the tone 'warn'.
 */
const STATE_LABELS: Partial<Record<AppRuntimeState, StateLabel>> = {
  live: { label: statusTexts.running, tone: 'ok' },
  starting: { label: statusTexts.starting, tone: 'warn' },
  restarting: { label: statusTexts.starting, tone: 'warn' },
  crashed: { label: statusTexts.crashed, tone: 'err' },
  stopped: { label: statusTexts.stopped, tone: 'default' },
}

export function runtimeStateLabel(state: AppRuntimeState): StateLabel {
  return STATE_LABELS[state] ?? { label: statusTexts.unavailable, tone: 'warn' }
}

/**
 * Whatever is neither 'granted' nor 'error' is a warning, so 'unavailable' gives 'warn'.
 */
export function folderTone({ status }: FolderGrantView): Tone {
  if (status === 'granted') return 'ok'
  return status === 'error' ? 'err' : 'warn'
}
