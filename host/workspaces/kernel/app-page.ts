import type { PreviewHarness } from '../../assistant/preview/preview-harness.ts'
import { errorMessage } from '../../core/coded-error.ts'
import type { AppLife } from '../../runtime/app-life.ts'
import type { SourceWork } from '../../runtime/source/source-work.ts'
import type { DiagnosticsRecorder } from '../diagnostics/diagnostics-recorder.ts'
import type { KernelContext } from './kernel-context.ts'

interface Needs {
  life: AppLife
  sourceWork: SourceWork
  preview: Pick<PreviewHarness, 'reload'>
  diagnostics: DiagnosticsRecorder
}

/** The app's page, in the window and in the assistant's own. Whoever changes what it shows says so here. */
export function createAppPage(
  { paths, sendEvent, pageWorkers }: KernelContext,
  { life, sourceWork, preview, diagnostics }: Needs,
) {
  const lastSourceChange = () => sourceWork.run('lastSourceChange', paths.sourceDir)
  const origin = () => URL.parse(life.url ?? '')?.origin ?? ''

  async function retireWorkers(): Promise<void> {
    try {
      await pageWorkers()?.retire(origin())
    } catch (error) {
      // As when the window is just closed. The app's next start tries again.
      const message = `Service workers of the app stay: ${errorMessage(error)}`
      diagnostics.record({ kind: 'preview', level: 'warn', message })
    }
  }

  return {
    async loadAnew(reason: string): Promise<void> {
      if (!life.runtimeAllowed || life.url === null) return
      const workersSince = pageWorkers()?.oldestOf(origin()) ?? null
      // Workers go on answering with what they have kept of the source. Without any, the page is shown at once.
      if (workersSince !== null && workersSince < (await lastSourceChange())) await retireWorkers()
      diagnostics.record({
        kind: 'preview',
        level: 'info',
        message: `The app’s page is loaded anew: ${reason}`,
      })
      sendEvent('reload-app', {})
      void preview.reload()
    },

    /** A page that was told of each change stays as it is, with what the person has written in it. */
    async turnHasChangedSource(turnBeganAt: number): Promise<void> {
      const changedAt = await lastSourceChange()
      if (!life.runtimeAllowed) return
      await retireWorkers()
      sendEvent('reload-app', { ifMissed: { turnBeganAt, changedAt } })
    },
  }
}

export type AppPage = ReturnType<typeof createAppPage>
