/*
 * Lists the states of the page that can be put on view, each under a name. A scene joins data for
 * the scripted host, namely its state and answers, with optional Playwright steps that go on from
 * the loaded page. The small helpers build parts of the answers or steps that several scenes
 * share. Scenes without steps are reached by the host's answers alone.
 */
import type { Page } from 'playwright-core'
import type { RuntimeSetupStatus } from '../../host/core/shell-records.ts'
import type { PageScript } from './in-page.ts'
import { activeAccess, appRecord, hostState, runtimeStatus } from './small-host.ts'

/** One thing that a person can see: how the host answers, and what they did to get there. */
export interface Scene extends Omit<PageScript, 'appUrl'> {
  /** Whether the app is there to be seen; false leaves the address to the answers. */
  app?: boolean
  /**
   * To JavaScript an object with this method is a thenable. Awaiting a scene, or returning it from
   * an async function, would call the method with a resolve function in place of the page.
   */
  then?(page: Page): Promise<unknown>
}

/**
 * Long enough to show how names are cut or wrapped. It must keep the word 'household', by which
 * openSwitcher finds its button.
 */
const longName = 'The shared household budget, shopping list and holiday planner of the Featherstonehaugh family'

/**
 * The given fields come last and win over the defaults: setup({ state: 'idle' }) is idle, yet
 * execution stays disallowed. The result has one key, other than that of runtime(), so both can be
 * spread into the same answers.
 */
function setup(status: Partial<RuntimeSetupStatus>): PageScript['answers'] {
  return {
    runtimeSetupStatus: { value: { state: 'degraded', executionAllowed: false, error: null, ...status } },
  }
}

/**
 * Takes whatever runtimeStatus takes, so the two signatures cannot drift apart.
 */
function runtime(...status: Parameters<typeof runtimeStatus>): PageScript['answers'] {
  return { appRuntimeStatus: { value: runtimeStatus(...status) } }
}

/**
 * A string matches part of a name, whatever its case, and Playwright refuses to click when several
 * buttons match.
 */
const button = (page: Page, name: string | RegExp) => page.getByRole('button', { name }).click()
/**
 * The switcher's button is found by the name of the active app. A scene that opens it needs an
 * active app whose name matches this pattern.
 */
const openSwitcher = (page: Page) => page.getByRole('button', { name: /Recipe box|household/ }).click()
/**
 * Returns a step instead of running it, so that openSettings('Delete') can stand as a scene's
 * then. Inside another step it has to be called a second time, with the page.
 */
const openSettings = (tab: string) => async (page: Page) => {
  await button(page, 'Settings')
  await page.getByRole('tab', { name: tab }).click()
}
/**
 * The frame can be in the page before it may be used; this waits until one is visible and no
 * longer inert.
 */
const appIsShown = (page: Page) => page.locator('iframe:not([inert])').waitFor()

export const scenes: Record<string, Scene> = {
  'app running': { app: true, then: appIsShown },
  'app pointing': {
    app: true,
    async then(page) {
      await appIsShown(page)
      await button(page, 'Point at UI')
    },
  },
  'app element selected': {
    app: true,
    async then(page) {
      // The frame must be there first, because the code below reads its window and address.
      await appIsShown(page)
      // This function runs in the browser and cannot reach the variables of this module, so it
      // makes all it needs itself.
      await page.evaluate(() => {
        const frame = document.querySelector('iframe')!
        const element = { label: 'button “Add recipe”', tagName: 'BUTTON' }
        // Plays the app's part in the picker. Built by hand, the event can name the frame as its
        // source and the frame's address as its origin; a postMessage from the page would carry
        // the page's own.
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
  'app with the solid': { app: true, slow3d: true, then: appIsShown },
  'app installing': { answers: runtime('starting', { phase: 'installing dependencies' }) },
  'app crashed': { answers: runtime('crashed', { error: 'The server ended with status 1' }) },
  'app paused': { answers: runtime('stopped') },
  'app never loads': { answers: runtime('live', { url: 'http://127.0.0.1:9/never' }) },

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
    answers: { designPacksCatalog: { failure: { code: 'UNEXPECTED', message: 'The designs could not be read.' } } },
  },

  'switcher with two apps': { app: true, then: openSwitcher },
  'switcher with one app': { app: true, state: hostState([appRecord('Recipe box')]), then: openSwitcher },
  'switcher with long names and Trash': {
    app: true,
    state: hostState([
      appRecord(longName),
      ...['Reading list', 'Garden diary', longName.replace('shared', 'former')].map((name) => appRecord(name)),
      appRecord('Old experiments', { lifecycle: 'trash' }),
      appRecord(`${longName} 2`, { lifecycle: 'trash' }),
    ]),
    then: openSwitcher,
  },
  switching: {
    app: true,
    // Only the start of the switch is sent, so the page is seen in the middle of it.
    then: (page) => page.evaluate(() => scriptedHost.send('onWorkspaceTransition', { state: 'switching' })),
  },
  'switch failed': {
    app: true,
    answers: {
      workspaceOpen: { failure: { code: 'WORKSPACE_DAMAGED', message: 'Quorlin couldn’t open “Reading list”, and the previous app could not be opened again either.' } },
    },
    async then(page) {
      await openSwitcher(page)
      // The scene gives no state of its own, so this app has to be among the host's default ones.
      // The click leads to the workspaceOpen failure above.
      await page.getByRole('menuitem', { name: 'Reading list' }).click()
    },
  },

  'new app': {
    app: true,
    async then(page) {
      await openSwitcher(page)
      await page.getByRole('menuitem', { name: 'New app' }).click()
    },
  },
  'rename refused': {
    app: true,
    answers: {
      workspaceRename: {
        failure: { code: 'NOT_OWNER', message: 'Only the owner of this shared app can rename it.' },
      },
    },
    async then(page) {
      await openSwitcher(page)
      await page.getByRole('menuitem', { name: 'Rename current app…' }).click()
      // The keys go to whatever has the focus, so the menu item must have moved it into the name
      // field by now.
      await page.keyboard.type('Cook book')
      await page.keyboard.press('Enter')
      // The refusal comes after an answer from the host; without this wait the scene could end
      // before it is shown.
      await page.getByRole('alert').waitFor()
    },
  },

  palette: { app: true, then: (page) => page.keyboard.press('Control+k') },
  'palette without a match': {
    app: true,
    async then(page) {
      await page.keyboard.press('Control+k')
      // Typed into the focused palette; the word is there to match no command.
      await page.keyboard.type('teapot')
    },
  },
  'settings appearance': { app: true, then: openSettings('Appearance') },
  'settings delete': { app: true, then: openSettings('Delete') },
  'settings delete confirmation': {
    app: true,
    state: hostState([appRecord(longName)]),
    async then(page) {
      // The first call makes the step and the second runs it.
      await openSettings('Delete')(page)
      await button(page, 'Move app to Trash')
    },
  },

  'zen mode': {
    app: true,
    // Zen mode is entered by the host's event, not by a key, since the page does not handle that
    // key itself.
    then: (page) => page.evaluate(() => scriptedHost.send('onZenChanged', { zen: true })),
  },
  'host recovered': { app: true, answers: { hostRecoveryStatus: { value: { reason: 'unresponsive' } } } },
  'previous app is back': {
    app: true,
    answers: {
      workspaceSwitchNotice: {
        value: { tone: 'error', message: "That app couldn't be opened, so the previous app is back." },
      },
    },
  },
}
