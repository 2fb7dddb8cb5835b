/*
 * Describes moments of the update and bug report screens that are hard to reach with a real host.
 * Each scene pairs scripted answers, which put the host into the wanted state, with steps that
 * lead the page to the place where it shows. The two builders supply complete states, of which a
 * scene changes a few fields.
 */
import type { Page } from 'playwright-core'
import type { BugReportState, UpdateStatus } from '../../host/core/records/support-records.ts'
import type { Scene } from './scenes.ts'

/**
 * By default a written draft that hasn't been sent. The merge is shallow: a `draft` in `more`
 * replaces both the description and the reply address.
 */
export function reportState(more: Partial<BugReportState> = {}): BugReportState {
  return {
    draft: { description: 'My recipes are gone after I pressed “Sort”.', replyEmail: 'ada@mail.example' },
    details: 'Quorlin: 1.0.0\nSystem: linux 6.12.0 (x64)',
    workspaceId: null,
    supportFile: null,
    pending: null,
    receipt: null,
    storageWarning: '',
    sending: false,
    ...more,
  }
}

export function updateStatus(state: UpdateStatus['state'], more: Partial<UpdateStatus> = {}): UpdateStatus {
  return {
    state,
    currentVersion: '1.0.0',
    availableVersion: null,
    automaticDownload: true,
    progress: null,
    lastChecked: null,
    message: null,
    restartRequired: false,
    releaseNotes: null,
    ...more,
  }
}

/**
 * Takes the names first and the page later, so that its result can stand directly as a scene's
 * `steps`.
 */
const press =
  (...names: string[]) =>
  async (page: Page) => {
    // One click after the other, as a button may appear only through the click before it;
    // Playwright waits for each. The exact name keeps a longer label from matching as well.
    for (const name of names) await page.getByRole('button', { name, exact: true }).click()
  }

/**
 * Taken from the default state, so that the report under review says the same as the draft it was
 * made from.
 */
const { draft, details } = reportState()
const supportFile = JSON.stringify({ format: 'quorlin-diagnostics', version: 1, events: [] }, null, 2)
const bugReportPrepare = { value: reportState() }

export const supportScenes: Record<string, Scene> = {
  'update downloading': {
    answers: {
      appUpdateStatus: {
        value: updateStatus('downloading', {
          availableVersion: '1.1.0',
          progress: 42,
          lastChecked: '2026-03-01T09:00:00.000Z',
          releaseNotes: 'Apps start faster.\nSorting keeps every recipe.',
        }),
      },
    },
    // The tab exists only inside the settings and the notes only inside the tab, hence the order.
    // `press` looks for buttons, so the tab is clicked by its own role.
    async steps(page) {
      await press('Settings')(page)
      await page.getByRole('tab', { name: 'Updates' }).click()
      await press('What’s new')(page)
    },
  },
  'update stuck': {
    answers: {
      appUpdateStatus: {
        value: updateStatus('error', { restartRequired: true, message: 'Update preparation stopped.' }),
      },
    },
    // Nothing is pressed: the answered status alone brings up the dialog, and the step waits until
    // it is there.
    steps: (page) => page.getByRole('dialog').waitFor(),
  },
  'report in review': {
    answers: { bugReportPrepare, bugReportReview: { value: { report: { ...draft, details, supportFile } } } },
    steps: press('Report a bug', 'Review report'),
  },
  'report unconfirmed': {
    answers: {
      bugReportPrepare,
      bugReportSubmit: {
        value: { error: 'Receipt hasn’t been confirmed.', pending: true, storageWarning: '' },
      },
    },
    steps: press('Report a bug', 'Send report', 'Discard draft'),
  },
  'report received': {
    answers: {
      bugReportPrepare: { value: reportState({ receipt: '0b9f6c1e-52d4-4c7a-9d35-7f1e8a64c2b0' }) },
    },
    steps: press('Report a bug'),
  },
}
