import { explainFailure } from '../../host/core/environment-fault.ts'
import type {
  AppRuntimeStatus,
  RuntimeSetupStatus,
  SharedAppLate,
} from '../../host/core/records/runtime-records.ts'
import { switcherTexts } from '../apps/texts.ts'
import { shellApi } from '../bridge/bridge.ts'
import { useShellUiStore } from '../ui-state/shell-ui-store.ts'
import { phaseTexts, previewTexts } from './texts.ts'

/** What lies over the app while there is nothing of it to see. */
export type PreviewCover =
  | { kind: 'none' }
  | { kind: 'progress'; text: string }
  | { kind: 'blocked' }
  | { kind: 'crashed'; text: string }
  | { kind: 'paused' }

export interface PreviewSituation {
  runtime: AppRuntimeStatus
  setup: RuntimeSetupStatus
  /** A start or restart from this pane waits for its answer. */
  acting: boolean
  switching: boolean
  switchStep: string | null
  morphing: boolean
}

export function runtimePhaseLabel({ state, phase }: Pick<AppRuntimeStatus, 'state' | 'phase'>): string {
  return (phase && phaseTexts[phase]) ?? (state === 'restarting' ? previewTexts.updating : previewTexts.ready)
}

const sharedAppLate: SharedAppLate = 'Timed out waiting for the owner app Shape and initial state'

/** How the host begins to tell that an app was ended for its source. */
const endedForSource = 'Workspace write quota exceeded'

function crashText(error: string | null): string {
  const { text, late, sourceTooLarge } = previewTexts.crashed
  if (error?.includes(endedForSource)) return sourceTooLarge
  return error === sharedAppLate ? late : (explainFailure(error, null) ?? text)
}

export function previewCover({
  runtime,
  setup,
  acting,
  switching,
  switchStep,
  morphing,
}: PreviewSituation): PreviewCover {
  const { state } = runtime
  // The app being closed reports that it has stopped; offering to start it again would be a lie.
  if (switching) return { kind: 'progress', text: switchStep ?? switcherTexts.switching }
  if (state === 'starting' || state === 'restarting')
    return morphing ? { kind: 'none' } : { kind: 'progress', text: runtimePhaseLabel(runtime) }
  if (acting) return { kind: 'progress', text: previewTexts.ready }
  if (state !== 'crashed' && state !== 'stopped') return { kind: 'none' }
  if (setup.state === 'degraded' && setup.canRetry === false) return { kind: 'blocked' }
  return state === 'crashed' ? { kind: 'crashed', text: crashText(runtime.error) } : { kind: 'paused' }
}

/** Starts a paused app, restarts any other. */
export async function bringUpApp() {
  const { runtimeStatus } = useShellUiStore.getState()
  const api = shellApi()
  return runtimeStatus.state === 'stopped' ? api.appRuntimeStart() : api.appRuntimeRestart()
}
