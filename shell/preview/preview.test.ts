/*
 * Covers the decisions behind the preview without drawing any of it: which cover a runtime state
 * gets, how a frame's attempts proceed, when a page is reloaded after a change, what a posted
 * message is reduced to, and what a failed setup advises. Most tests walk a table of cases. Those
 * on frames and reloads use the real shell store, which `freshPage` prepares, so the order of
 * steps within them matters. Expected texts are written out in full and must be changed along with
 * the wording they check.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { AppRuntimeStatus, RuntimeSetupStatus } from '../../host/core/records/runtime-records.ts'
import { useWorkspaceStore } from '../apps/workspace-store.ts'
import type { PageState } from '../preview-script/page-state.ts'
import { runtimeStatus } from '../testing/small-host.ts'
import { freshPage } from '../testing/store-stage.ts'
import { useShellUiStore } from '../ui-state/shell-ui-store.ts'
import { superviseFrame } from './frame-load.ts'
import { loadAnewIfMissed, reloadDue } from './missed-change.ts'
import { previewCover } from './preview-cover.ts'
import { readPreviewMessage } from './preview-messages.ts'
import { runtimeSetupMessage } from './runtime-setup.ts'

/**
 * The healthy base that other setups below are spread from.
 */
const ready: RuntimeSetupStatus = { state: 'ready', executionAllowed: true, error: null }

test('each state of the app has its cover', () => {
  // Without `canRetry: false` a degraded setup doesn't block, and the ordinary crash or pause
  // cover appears.
  const hopeless: RuntimeSetupStatus = { ...ready, state: 'degraded', canRetry: false }
  const installing = runtimeStatus('starting', { phase: 'installing dependencies' })
  // The last column is the cover's text if it has one, otherwise its kind. `more` overrides single
  // members of the calm situation built in the loop.
  const cases: [runtime: AppRuntimeStatus, more: object, cover: string][] = [
    [installing, {}, 'Installing app dependencies…'],
    [runtimeStatus('restarting'), {}, 'Updating your app…'],
    [runtimeStatus('restarting'), { morphing: true }, 'none'],
    [runtimeStatus('crashed'), {}, 'Something went wrong while opening it. Try again.'],
    [
      runtimeStatus('crashed', { error: 'ENOSPC: no space left on device, write' }),
      {},
      'The disk is full. Free up some space and try again.',
    ],
    [
      runtimeStatus('crashed', {
        error:
          'App process exited unexpectedly (Workspace write quota exceeded (9 of 5 bytes). Delete files.)',
      }),
      {},
      'Its source has grown beyond its limit. Start the app again, and ask the assistant to delete what it doesn’t need.',
    ],
    [
      runtimeStatus('crashed', { error: 'Timed out waiting for the owner app Shape and initial state' }),
      {},
      'It hasn’t arrived from its owner yet. Ask them to open the app in Quorlin, then try again.',
    ],
    [runtimeStatus('crashed'), { acting: true }, 'Getting your app ready…'],
    [runtimeStatus('crashed'), { setup: hopeless }, 'blocked'],
    [runtimeStatus('stopped'), {}, 'paused'],
    [runtimeStatus('stopped'), { switching: true }, 'Switching…'],
    [runtimeStatus('stopped'), { switching: true, switchStep: 'Installing jq…' }, 'Installing jq…'],
    [runtimeStatus('live'), {}, 'none'],
    [runtimeStatus('stopping'), {}, 'none'],
  ]
  for (const [runtime, more, expected] of cases) {
    // `more` is spread last, so that its members replace the defaults above it.
    const cover = previewCover({
      runtime,
      setup: ready,
      acting: false,
      switching: false,
      switchStep: null,
      morphing: false,
      ...more,
    })
    assert.equal('text' in cover ? cover.text : cover.kind, expected)
  }
})

test('a page that does not load, or crashes, is opened once more, then given up, and can be tried again', (t) => {
  // Only `setTimeout` is mocked, so half a minute of waiting passes in one tick.
  t.mock.timers.enable({ apis: ['setTimeout'] })
  freshPage()
  const url = 'http://127.0.0.1:4100/'
  // The stores must name the same app, address and revision as the target given to
  // `superviseFrame`; the end of this test shows that a frame which no longer matches stops
  // acting.
  useWorkspaceStore.setState({ activeId: 'garden' })
  useShellUiStore.getState().setRuntimeStatus(runtimeStatus('live', { url }))
  // Counts calls of the third argument, which runs when a page has loaded.
  let loads = 0
  const frame = superviseFrame({ workspaceId: 'garden', url, revision: 0 }, 30_000, () => loads++)
  // Each row acts on the state left by the rows before it, so they can't be reordered. A timeout
  // moves attempt 0 to 1, the late load event of attempt 0 is ignored, and a second timeout gives
  // up. Retrying restores the one automatic attempt: in attempt 3 a crash opens attempt 4, and a
  // crash there fails. A stopped page stays stopped, even if its document still reports or time
  // goes by.
  const steps: [act: () => void, attempt: number, phase: string][] = [
    [frame.start, 0, 'loading'],
    [() => t.mock.timers.tick(30_000), 1, 'loading'],
    [() => frame.loaded(0), 1, 'loading'],
    [() => t.mock.timers.tick(30_000), 1, 'failed'],
    [frame.retry, 2, 'loading'],
    [() => frame.loaded(2), 2, 'loaded'],
    [() => t.mock.timers.tick(90_000), 2, 'loaded'],
    [frame.retry, 3, 'loading'],
    [frame.documentArrived, 3, 'loaded'],
    [() => frame.loaded(3), 3, 'loaded'],
    [frame.crashed, 4, 'loading'],
    [frame.documentArrived, 4, 'loaded'],
    [frame.crashed, 4, 'failed'],
    [frame.retry, 5, 'loading'],
    [frame.stopped, 5, 'stopped'],
    [frame.documentArrived, 5, 'stopped'],
    [() => t.mock.timers.tick(90_000), 5, 'stopped'],
  ]
  for (const [act, attempt, phase] of steps) {
    act()
    assert.deepEqual([frame.store.getState().attempt, frame.store.getState().phase], [attempt, phase])
  }
  // Attempts 2, 3 and 4 loaded. Attempt 3 reported twice, by its document and by its load event,
  // and was counted once.
  assert.equal(loads, 3, 'a document counts once')

  // The retry opens attempt 6. Raising the revision then makes the store disagree with the frame's
  // target, so the timeout must not open attempt 7.
  frame.retry()
  useShellUiStore.setState({ iframeRevision: 1 })
  t.mock.timers.tick(30_000)
  assert.equal(frame.store.getState().attempt, 6, 'a frame that was replaced is left alone')
})

/**
 * Opened before the turn, told of everything and never used: the page that needs no reload. Cases
 * change single members of it.
 */
const sound: PageState = { openedAt: 5000, lacks: null, hasBuildError: false, failedAt: 0, used: 'never' }

test('after a turn, a page loads anew that may have missed what the turn has changed', () => {
  const change = { turnBeganAt: 10_000, changedAt: 20_000 }
  // The second column is the time of the reload, undefined for none. A page older than the change
  // is due 500 ms after it, at 20 500, to let the development server notice the file. One opened
  // after the change is due only if it lacks everything, at 20 000 + 5000 = 25 000, and not if it
  // opened at that moment or later. A failure at 7000 precedes the turn and doesn't count; one at
  // 12 000 does, even in a page that was used. A build error rules out a reload whatever else is
  // lacking.
  const cases: [page: Partial<PageState>, due: number | undefined][] = [
    [{}, undefined],
    [{ lacks: 'file' }, 20_500],
    [{ lacks: 'everything' }, 20_500],
    [{ lacks: 'script', hasBuildError: true }, undefined],
    [{ failedAt: 7000 }, undefined],
    [{ failedAt: 12_000, used: 'before' }, 20_500],
    [{ openedAt: 15_000 }, 20_500],
    [{ openedAt: 15_000, used: 'before' }, undefined],
    [{ openedAt: 15_000, used: 'before', lacks: 'update' }, 20_500],
    [{ openedAt: 20_050 }, undefined],
    [{ openedAt: 21_000, lacks: 'update' }, undefined],
    [{ openedAt: 21_000, lacks: 'everything' }, 25_000],
    [{ openedAt: 25_000, lacks: 'everything' }, undefined],
  ]
  for (const [page, due] of cases)
    assert.equal(reloadDue(change, { ...sound, ...page })?.at, due, JSON.stringify(page))
})

test('a page that has missed a change loads anew once nobody writes in it or points at it', async (t) => {
  // Times this close to zero are long past, so the reload is due at once and only use or pointing
  // can delay it.
  const change = { turnBeganAt: 10, changedAt: 20 }
  const missed: PageState = { ...sound, openedAt: 5, lacks: 'everything' }
  // In the first case the page is in use when first asked, so the loop waits its 500 ms and asks
  // again; the timers are real here. After that reload the change stays in the store, so that the
  // next page is asked too. A page that gives no answer is reloaded once and the change is settled
  // at the same time. A page that missed nothing is settled without a reload.
  const cases: [answers: (PageState | null)[], reloads: number, settled: boolean][] = [
    [[{ ...missed, used: 'now' }, missed], 1, false],
    [[null], 1, true],
    [[{ ...missed, lacks: null }], 0, true],
  ]
  for (const [answers, reloads, settled] of cases) {
    freshPage()
    useShellUiStore.getState().followChange(change)
    // Each question takes one answer off the list, so the list shows afterwards how often the page
    // was asked.
    await loadAnewIfMissed(change, async () => answers.shift()!, t.signal)
    const { iframeRevision, sourceChange } = useShellUiStore.getState()
    // The empty list proves that every answer was used, and thus that the loop asked no less often
    // than expected.
    assert.deepEqual([answers, iframeRevision, sourceChange], [[], reloads, settled ? null : change])
  }

  // The page itself is idle here, so the active picker alone holds the reload back.
  useShellUiStore.getState().startElementPicker()
  let asked = 0
  const ask = async () => {
    // Pointing ends during the second question. The loop reads the picker's state after the
    // answer, so it reloads in that same round and doesn't ask a third time.
    if (++asked === 2) useShellUiStore.getState().cancelElementPicker()
    return missed
  }
  await loadAnewIfMissed(change, ask, t.signal)
  assert.equal(asked, 2)
})

test('what the app’s page posts is cut to what the host takes', () => {
  const origin = 'http://127.0.0.1:4100'
  // Builds a valid report, so that each case shows the effect of just the members it adds.
  const diag = (more: object) => {
    const message = readPreviewMessage({ __quorlin: 'diag', message: 'Oops', ...more }, origin)
    return message?.kind === 'diag' ? message.report : null
  }
  assert.deepEqual(
    diag({ level: 'info', line: 0, column: 7, source: 'https://elsewhere.example/a.js', extra: 1 }),
    {
      kind: 'runtime',
      level: 'error',
      message: 'Oops',
      column: 7,
    },
  )
  assert.equal(diag({ source: `${origin}/src/App.tsx` })?.source, `${origin}/src/App.tsx`)
  assert.equal(diag({ message: 'x'.repeat(5000) })?.message.length, 2000)
  // An array is an object too, but carries no known kind. A report with an empty message is
  // refused as a whole, since the message is the one member it can't do without.
  for (const nothing of [null, 'diag', [], { __quorlin: 'other' }, { __quorlin: 'diag', message: '' }])
    assert.equal(readPreviewMessage(nothing, origin), null)
})

test('a setup that went wrong says what to do', () => {
  // Title and steps are left empty, so the expected titles can't come from the remedy itself but
  // must follow from its code.
  const remedy = (code: string) => ({ code, title: '', steps: [], detail: null })
  // The action is the one offered to the person, null for none. The two cases on a full disk
  // differ in it: `canRetry: false` takes the retry away although the title is the same.
  const cases: [status: Partial<RuntimeSetupStatus>, title: string, action: string | null][] = [
    [{ state: 'idle' }, 'Get Quorlin ready', 'setup'],
    [{ state: 'verifying' }, 'Finishing setup…', null],
    [{ error: { code: 'ENOSPC', message: '' } }, 'Not enough space on your computer', 'retry'],
    [{ remediation: remedy('free-disk-space'), canRetry: false }, 'Not enough space on your computer', null],
    [{ remediation: remedy('repair-kvm-access') }, 'Your computer needs a setup change', 'retry'],
    [{ remediation: remedy('replace-runtime') }, 'Quorlin needs to be reinstalled', null],
    [{ remediation: remedy('manual-development-setup') }, 'Your app couldn’t start', null],
    [
      { state: 'blocked', error: { code: 'WORKSPACE_ACCESS_REMOVED', message: '' } },
      'This app is no longer available',
      null,
    ],
  ]
  for (const [status, title, action] of cases) {
    // Cases count as degraded unless they bring a state of their own, which is spread last.
    const message = runtimeSetupMessage({ ...ready, state: 'degraded', ...status })
    assert.deepEqual([message.title, message.action], [title, action])
  }
  // The line break and the indented command must come through unchanged, so that the person can
  // read and copy the command as it stands.
  const detail = 'Missing: passt. Run this, then try again:\n  sudo apt-get install passt'
  const remediation = { ...remedy('repair-kvm-access'), detail }
  assert.equal(runtimeSetupMessage({ ...ready, state: 'degraded', remediation }).detail, detail)
})
