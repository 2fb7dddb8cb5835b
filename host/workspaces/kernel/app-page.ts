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
  /** In milliseconds since 1970; null for the many apps without any. */
  const workersSince = () => pageWorkers()?.oldestOf(origin()) ?? null

  /** Service workers go on answering with what they have kept of the source. */
  async function retireWorkers(changedAt: () => number | Promise<number> = lastSourceChange): Promise<void> {
    const since = workersSince()
    if (since === null) return
    try {
      if (since < (await changedAt())) await pageWorkers()?.retire(origin())
    } catch (error) {
      // As when the window is just closed. The next page of the app tries again.
      const message = `Service workers of the app stay: ${errorMessage(error)}`
      diagnostics.record({ kind: 'preview', level: 'warn', message })
    }
  }

  return {
    /** Before the window's page gets the app's address. The last change may be one that no turn has ended with, as after a kill. */
    willOpen: () => retireWorkers(),

    async loadAnew(reason: string): Promise<void> {
      if (!life.runtimeAllowed || life.url === null) return
      // Without workers, the page is shown at once.
      if (workersSince() !== null) await retireWorkers()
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
      await retireWorkers(() => Infinity)
      sendEvent('reload-app', { ifMissed: { turnBeganAt, changedAt } })
    },
  }
}

export type AppPage = ReturnType<typeof createAppPage>
