import { Play, RotateCw, Square } from 'lucide-react'
import { createAsyncAction } from '../bridge/async-action.ts'
import { shellApi } from '../bridge/bridge.ts'
import { Button } from '../controls/button.tsx'
import { StatusDot } from '../controls/status-dot.tsx'
import { useOwnStore } from '../controls/use-own-store.ts'
import { useShellUiStore } from '../ui-state/shell-ui-store.ts'
import { runtimeStateLabel } from './status-labels.ts'
import { statusTexts } from './texts.ts'

export function AppStatusSection() {
  const state = useShellUiStore((ui) => ui.runtimeStatus.state)
  const { busy, run } = useOwnStore(createAsyncAction)
  const { label, tone } = runtimeStateLabel(state)
  const send = (method: 'appRuntimeStart' | 'appRuntimeStop' | 'appRuntimeRestart') => async () => {
    const status = await run(() => shellApi()[method]())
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
        <div className="flex gap-2">
          <Button variant="outline" disabled={busy || state === 'live'} onClick={send('appRuntimeStart')}>
            <Play size={15} aria-hidden />
            {statusTexts.start}
          </Button>
          <Button variant="outline" disabled={busy || state === 'stopped'} onClick={send('appRuntimeStop')}>
            <Square size={15} aria-hidden />
            {statusTexts.stop}
          </Button>
          <Button variant="outline" disabled={busy} onClick={send('appRuntimeRestart')}>
            <RotateCw size={15} aria-hidden className={busy ? 'animate-spin' : undefined} />
            {statusTexts.restart}
          </Button>
        </div>
      </div>
    </section>
  )
}
