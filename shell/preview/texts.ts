/*
 * Holds the words for the app preview: fixed labels and notices in previewTexts, and a line for
 * each covered startup phase in phaseTexts. Both are plain constants, and the imported type only
 * serves to check the keys.
 */
import type { AppRuntimePhase } from '../../host/core/records/runtime-records.ts'

/**
 * The nested entries pair a title with a text. crashed also has sourceTooLarge and late, two more
 * specific explanations without a title of their own.
 */
export const previewTexts = {
  label: 'Your app',
  frame: 'the app',
  pointing: 'Click part of the app to select it · Esc cancels',
  ready: 'Getting your app ready…',
  updating: 'Updating your app…',
  opening: 'Opening your app…',
  openingAgain: 'Trying to open your app again…',
  morphing: 'Morphing your app',
  retry: 'Try again',
  start: 'Start app',
  savedCopy: 'Saved a copy',
  blocked: { title: 'Your app can’t start yet', text: 'See the note above.' },
  crashed: {
    title: 'Your app couldn’t start',
    text: 'Something went wrong while opening it. Try again.',
    sourceTooLarge:
      'Its source has grown beyond its limit. Start the app again, and ask the assistant to delete what it doesn’t need.',
    late: 'It hasn’t arrived from its owner yet. Ask them to open the app in Quorlin, then try again.',
  },
  paused: { title: 'Your app is paused', text: 'Start it whenever you’re ready.' },
  stopped: {
    title: 'Your app was stopped',
    text: 'It kept Quorlin so busy that nothing else worked. Ask the assistant to mend it, or try again.',
  },
  unopened: { title: 'Your app didn’t finish opening', text: 'Try opening the preview again.' },
}

/**
 * Partial lets a phase go without a line, so a lookup can give undefined and its reader has to
 * allow for that. A key that isn't an AppRuntimePhase fails the type check, so a renamed phase
 * must be renamed here too.
 */
export const phaseTexts: Partial<Record<AppRuntimePhase, string>> = {
  'checking dependencies': 'Checking app dependencies…',
  'verifying existing dependencies': 'Verifying app dependencies…',
  'installing dependencies': 'Installing app dependencies…',
  'starting app process': 'Starting your app…',
  'preparing app': 'Getting your app ready…',
  'getting shared data': 'Getting the shared data…',
  'waiting for shared data': 'Waiting for this app’s data from another device. Open “Share app…” for more.',
  'shared data is lost':
    'No other device has this app’s data any more. Restore the last point in Settings → Recovery & checkpoints.',
  'saving a recovery point': 'Saving a Recovery point…',
}
