/*
 * Shows the runtime state of the app and offers to start, stop or restart it. The state is read
 * from the shared UI store, and the status that a call answers with is written back there, so the
 * label, the dot and the buttons follow one value. Which call is running is kept apart from it, in
 * an action store that belongs to this section.
 */
import { Play, RotateCw, Square } from 'lucide-react'
import { createAsyncAction } from '../bridge/async-action.ts'
import { shellApi } from '../bridge/bridge.ts'
import { Button } from '../controls/button.tsx'
import { StatusDot } from '../controls/status-dot.tsx'
import { useOwnStore } from '../controls/use-own-store.ts'
import { useShellUiStore } from '../ui-state/shell-ui-store.ts'
import { runtimeStateLabel } from './status-labels.ts'
import { statusTexts } from './texts.ts'

/**
 * In the state named by doneIn a button has nothing left to do and is disabled: Start in 'live',
 * Stop in 'stopped'. No state equals null, so Restart is held back only by its own run.
 */
const ACTIONS = [
  { method: 'appRuntimeStart', text: statusTexts.start, Icon: Play, doneIn: 'live' },
  { method: 'appRuntimeStop', text: statusTexts.stop, Icon: Square, doneIn: 'stopped' },
  { method: 'appRuntimeRestart', text: statusTexts.restart, Icon: RotateCw, doneIn: null },
] as const

export function AppStatusSection() {
  const state = useShellUiStore((ui) => ui.runtimeStatus.state)
  const { busy, pending, run } = useOwnStore(createAsyncAction)
  const { label, tone } = runtimeStateLabel(state)
  // The method name is also the key of the run, which is what each button compares with pending.
  const send = async (method: (typeof ACTIONS)[number]['method']) => {
    const status = await run(() => shellApi()[method](), method)
    // A run that ends without a status leaves the shown state as it was.
    if (status) useShellUiStore.getState().setRuntimeStatus(status)
  }
  return (
    <section className="flex flex-col gap-2.5">
      <h3>{statusTexts.heading}</h3>
      <div className="flex flex-wrap items-center gap-4 rounded-xl border border-line p-4">
        <div role="status" className="min-w-40 flex-1">
          <p className="flex items-center gap-2.5 font-medium">
            <StatusDot tone={tone} />
            {label}
          </p>
          {state === 'crashed' && <p className="text-soft">{statusTexts.crashAdvice}</p>}
        </div>
        <div className="flex flex-wrap gap-2">
          {ACTIONS.map(({ method, text, Icon, doneIn }) => (
            <Button
              key={method}
              variant="outline"
              // Only by its own run: a Stop must be possible while the app starts.
              disabled={pending === method || state === doneIn}
              onClick={() => send(method)}
            >
              <Icon
                size={15}
                aria-hidden
                className={busy && Icon === RotateCw ? 'animate-spin' : undefined}
              />
              {text}
            </Button>
          ))}
        </div>
      </div>
    </section>
  )
}
