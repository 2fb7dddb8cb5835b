/*
 * Collects every view that tests and screenshots can show, by name. A scene combines host state
 * and answers, which travel to the page in its address, with steps that act on the page once it is
 * drawn. The small builders here make common answers and common clicks; scenes of chat, models,
 * connections, recovery, sharing and support are spread in from their own modules. Answers have to
 * survive JSON, whereas steps stay in the test process and reach into the page through Playwright.
 */
import type { Page } from 'playwright-core'
import type { RuntimeSetupStatus } from '../../host/core/records/runtime-records.ts'
import { chatScenes } from '../chat/testing/scenes.ts'
import { connectionScenes } from '../connections/testing/scenes.ts'
import { sharingScenes } from '../sharing/testing/scenes.ts'
import type { PageScript } from './in-page.ts'
import { modelScenes } from './model-scenes.ts'
import { recoveryScenes } from './recovery-scenes.ts'
import { activeAccess, appRecord, folderGrant, hostState, runtimeStatus } from './small-host.ts'
import { supportScenes } from './support-scenes.ts'

/** One thing that a person can see: how the host answers, and what they did to get there. */
export interface Scene extends Omit<PageScript, 'appUrl'> {
  /** The page of the sample app that is there to be seen; without one no app runs. */
  app?: '/' | '/never' | '/careless'
  /**
   * Runs after the heading has appeared and the page has settled; the page settles once more
   * afterwards. The result is ignored, so a step can return whatever its last call gives, but a
   * rejection makes the whole visit fail.
   */
  steps?(page: Page): Promise<unknown>
}

/**
 * Contains “household”, by which `openSwitcher` finds the button when this app is the current one,
 * and “shared”, which one scene replaces with “former” to get a second long name.
 */
const longName =
  'The shared household budget, shopping list and holiday planner of the Featherstonehaugh family'

/**
 * Without a `state` of its own, a scene stays `degraded`. `setup({ state: 'idle' })` changes just
 * that and keeps execution disallowed and the error null.
 */
function setup(status: Partial<RuntimeSetupStatus>): PageScript['answers'] {
  return {
    runtimeSetupStatus: { value: { state: 'degraded', executionAllowed: false, error: null, ...status } },
  }
}

/**
 * Takes whatever `runtimeStatus` takes. It returns an object with one key, as `setup` does, so
 * both can be spread into the same answers without overwriting each other.
 */
function runtime(...status: Parameters<typeof runtimeStatus>): PageScript['answers'] {
  return { appRuntimeStatus: { value: runtimeStatus(...status) } }
}

/**
 * Playwright waits for the button and refuses to click if several match. A string matches any part
 * of the name regardless of case; a pattern is for names that need more care.
 */
const button = (page: Page, name: string | RegExp) => page.getByRole('button', { name }).click()
/**
 * Looks for the button by app name, so a scene that uses this needs a current app whose name fits
 * the pattern.
 */
const openSwitcher = (page: Page) => page.getByRole('button', { name: /Recipe box|household/ }).click()
/**
 * Returns a function of the page, so `openSettings('Delete')` can be a scene's steps as it stands.
 * Longer scenes call the result with their page and await it before going on.
 */
const openSettings = (tab: string) => async (page: Page) => {
  await button(page, 'Settings')
  await page.getByRole('tab', { name: tab }).click()
}
const openDesigns = (page: Page) => button(page, /Change design$/)
const withoutDesigns: PageScript['answers'] = {
  designPacksCatalog: { failure: { code: 'UNEXPECTED', message: 'The designs could not be read.' } },
}
/**
 * A frame that is still `inert` does not count, so this waits until the app can be used and not
 * merely until its frame exists.
 */
const appIsShown = (page: Page) => page.locator('iframe:not([inert])').waitFor()

/**
 * The order of the keys is the order in which the screenshots visit them. Names must be unique
 * across the spread groups too, since a later entry silently replaces an earlier one of the same
 * name. They also become file names, with spaces turned into hyphens.
 */
export const scenes: Record<string, Scene> = {
  'app running': { app: '/', steps: appIsShown },
  'app pointing': {
    app: '/',
    async steps(page) {
      await appIsShown(page)
      await button(page, 'Point at UI')
    },
  },
  'app element selected': {
    app: '/',
    // The frame has to be there first, because its window and address go into the message below.
    async steps(page) {
      await appIsShown(page)
      // Plays the part of the sample app, which doesn't have to send anything itself. The event
      // carries the frame's own window and origin, as a real message from that frame would.
      await page.evaluate(() => {
        const frame = document.querySelector('iframe')!
        const element = { label: 'button “Add recipe”', tagName: 'BUTTON' }
        window.dispatchEvent(
          new MessageEvent('message', {
            source: frame.contentWindow,
            origin: new URL(frame.src).origin,
            data: { __quorlin: 'element-picker:selected', element },
          }),
        )
      })
    },
  },
  'app with the solid': { app: '/', slow3d: true, steps: appIsShown },
  'app installing': { answers: runtime('starting', { phase: 'installing dependencies' }) },
  'app crashed': { answers: runtime('crashed', { error: 'The server ended with status 1' }) },
  'app paused': { answers: runtime('stopped') },
  'app never loads': { app: '/never' },

  ...chatScenes,

  'setup needed': { answers: { ...setup({ state: 'idle' }), ...runtime('stopped') } },
  'setup running': { answers: { ...setup({ state: 'verifying' }), ...runtime('starting') } },
  'setup failed': {
    answers: {
      ...setup({ remediation: { code: 'repair-kvm-access', title: '', steps: [], detail: null } }),
      ...runtime('stopped'),
    },
  },
  'setup hopeless': {
    answers: {
      ...setup({
        canRetry: false,
        remediation: { code: 'reinstall-runtime', title: '', steps: [], detail: null },
      }),
      ...runtime('crashed'),
    },
  },

  'access checking': { answers: { workspaceAccessStatus: 'never' } },
  'access removed': {
    answers: {
      workspaceAccessStatus: {
        value: { ...activeAccess, state: 'detached', runtimeAllowed: false, detached: true },
      },
    },
  },
  'access unavailable': {
    answers: { workspaceAccessStatus: { failure: { code: 'UNEXPECTED', message: 'No answer' } } },
  },

  onboarding: { state: hostState([appRecord('Untitled app', { onboardingCompletedAt: null })]) },
  'onboarding without designs': {
    state: hostState([appRecord('Untitled app', { onboardingCompletedAt: null })]),
    answers: withoutDesigns,
  },
  'design chooser': { app: '/', steps: openDesigns },
  'design chooser without designs': { app: '/', answers: withoutDesigns, steps: openDesigns },

  'switcher with two apps': { app: '/', steps: openSwitcher },
  'switcher with one app': { app: '/', state: hostState([appRecord('Recipe box')]), steps: openSwitcher },
  'switcher with long names and Trash': {
    app: '/',
    state: hostState([
      appRecord(longName),
      ...['Reading list', 'Garden diary', longName.replace('shared', 'former')].map((name) =>
        appRecord(name),
      ),
      appRecord('Old experiments', { lifecycle: 'trash' }),
      appRecord(`${longName} 2`, { lifecycle: 'trash' }),
    ]),
    steps: openSwitcher,
  },
  switching: {
    app: '/',
    // Sent as an event after the page is drawn, since a transition is something the host announces
    // and not an answer to a question.
    steps: (page) => page.evaluate(() => scriptedHost.send('onWorkspaceTransition', { state: 'switching' })),
  },
  'switch failed': {
    app: '/',
    answers: {
      workspaceOpen: {
        failure: {
          code: 'WORKSPACE_DAMAGED',
          message:
            'Quorlin couldn’t open “Reading list”, and the previous app could not be opened again either.',
        },
      },
    },
    // The failure comes only when the menu item asks for the other app, so the page first opens
    // normally.
    async steps(page) {
      await openSwitcher(page)
      await page.getByRole('menuitem', { name: 'Reading list' }).click()
    },
  },

  'new app': {
    app: '/',
    async steps(page) {
      await openSwitcher(page)
      await page.getByRole('menuitem', { name: 'New app' }).click()
    },
  },
  'new app being made': {
    app: '/',
    answers: { workspaceCreate: 'never' },
    // Goes one click further than the scene before. With `workspaceCreate` left unanswered, the
    // view stays at the point where the app is being made.
    async steps(page) {
      await openSwitcher(page)
      await page.getByRole('menuitem', { name: 'New app' }).click()
      await page.getByRole('button', { name: 'Use this design' }).click()
    },
  },
  'rename refused': {
    app: '/',
    answers: {
      workspaceRename: {
        failure: { code: 'NOT_OWNER', message: 'Only the owner of this shared app can rename it.' },
      },
    },
    // Typing goes to whatever has the focus, so this relies on the menu item moving it to the name
    // field. Waiting for the alert makes sure that the refusal is on the page when the scene ends.
    async steps(page) {
      await openSwitcher(page)
      await page.getByRole('menuitem', { name: 'Rename current app…' }).click()
      await page.keyboard.type('Cook book')
      await page.keyboard.press('Enter')
      await page.getByRole('alert').waitFor()
    },
  },

  palette: { app: '/', steps: (page) => page.keyboard.press('Control+k') },
  'palette with one group left': {
    app: '/',
    // The shortcut must have moved the focus to the search field, as the keys are sent to the page
    // and not to a chosen element.
    async steps(page) {
      await page.keyboard.press('Control+k')
      await page.keyboard.type('theme')
    },
  },
  'palette without a match': {
    app: '/',
    async steps(page) {
      await page.keyboard.press('Control+k')
      await page.keyboard.type('zebra')
    },
  },
  ...modelScenes,
  ...connectionScenes,
  ...recoveryScenes,
  ...sharingScenes,
  ...supportScenes,
  'settings appearance': { app: '/', steps: openSettings('Appearance') },
  'settings app controls': { app: '/', steps: openSettings('App controls') },
  'settings app controls with a refused folder': {
    answers: {
      ...runtime('crashed'),
      hostFoldersList: {
        value: [folderGrant('Photos'), folderGrant(longName, { mode: 'write', status: 'applying' })],
      },
      hostFolderAddReadOnly: {
        failure: { code: 'FOLDER_GRANT_REFUSED', message: 'A filesystem root cannot be granted' },
      },
    },
    // The awaited text repeats the message of the scripted failure above; change both together or
    // the wait runs out.
    async steps(page) {
      await openSettings('App controls')(page)
      await button(page, 'Add read-only')
      await page.getByText('A filesystem root cannot be granted').waitFor()
    },
  },
  'settings app controls while macOS asks': {
    app: '/',
    answers: { hostFolderAddReadOnly: 'never' },
    // The click comes before the event, so the request is already pending when the host reports
    // that it is waiting. The Cancel button then shows that the page has taken this in.
    async steps(page) {
      await openSettings('App controls')(page)
      await button(page, 'Add read-only')
      await page.evaluate(() => scriptedHost.send('onHostFolderAccess', { waiting: true }))
      await page.getByRole('button', { name: 'Cancel' }).waitFor()
    },
  },
  'settings delete': { app: '/', steps: openSettings('Delete') },
  'settings delete confirmation': {
    app: '/',
    state: hostState([appRecord(longName)]),
    // Stops at the question and never confirms it, so the app stays where it is.
    async steps(page) {
      await openSettings('Delete')(page)
      await button(page, 'Move app to Trash')
    },
  },

  'zen mode': {
    app: '/',
    steps: (page) => page.evaluate(() => scriptedHost.send('onZenChanged', { zen: true })),
  },
  'host recovered': { app: '/', answers: { hostRecoveryStatus: { value: { reason: 'unresponsive' } } } },
  'previous app is back': {
    app: '/',
    answers: {
      workspaceSwitchNotice: {
        value: { tone: 'error', message: "That app couldn't be opened, so the previous app is back." },
      },
    },
  },
}
