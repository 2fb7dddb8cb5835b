import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { AppLife } from '../../runtime/app-life.ts'
import type { SourceWork } from '../../runtime/source/source-work.ts'
import { createDiagnosticsRecorder } from '../diagnostics/diagnostics-recorder.ts'
import { createAppPage } from './app-page.ts'
import type { KernelContext } from './kernel-context.ts'

/**
 * The time of the last source change in each case; one less or one more puts the workers before or
 * after it.
 */
const CHANGED_AT = 1000

test('service workers are retired before a page opens that they would give the earlier source', async () => {
  const cases: [
    workersSince: number | null,
    act: 'willOpen' | 'loadAnew' | 'turnHasChangedSource',
    steps: string[],
  ][] = [
    [null, 'willOpen', []],
    [CHANGED_AT - 1, 'willOpen', ['retire http://127.0.0.1:4100']],
    [CHANGED_AT + 1, 'willOpen', []],
    [null, 'loadAnew', ['reload-app']],
    [CHANGED_AT - 1, 'loadAnew', ['retire http://127.0.0.1:4100', 'reload-app']],
    // What it has kept can be older than itself.
    [CHANGED_AT + 1, 'turnHasChangedSource', ['retire http://127.0.0.1:4100', 'reload-app']],
  ]
  for (const [workersSince, act, expected] of cases) {
    const steps: string[] = []
    const workers = {
      oldestOf: () => workersSince,
      retire: async (origin: string) => void steps.push(`retire ${origin}`),
    }
    const context = {
      paths: { sourceDir: '' },
      sendEvent: (name: string) => void steps.push(name),
      pageWorkers: () => workers,
    }
    // The address ends in a slash but the expected steps don't, because workers are retired by
    // origin.
    const page = createAppPage(context as unknown as KernelContext, {
      life: { url: 'http://127.0.0.1:4100/', runtimeAllowed: true } as AppLife,
      sourceWork: { run: async () => CHANGED_AT } as unknown as SourceWork,
      preview: { reload: async () => {} },
      diagnostics: createDiagnosticsRecorder({}),
    })
    const acts = {
      willOpen: page.willOpen,
      loadAnew: () => page.loadAnew('a test'),
      // This path retires even workers newer than the change, since it compares their age with
      // Infinity instead of `CHANGED_AT`.
      turnHasChangedSource: () => page.turnHasChangedSource(0),
    }
    await acts[act]()
    assert.deepEqual(steps, expected, `${act}, workers since ${workersSince}`)
  }
})
