import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { test } from 'node:test'
import type { DesktopDialogs } from '../desktop.ts'
import { surroundings } from '../testing/test-surroundings.ts'
import { ZenityDialogs } from './dialogs.ts'
import { ExternalTools } from './external-tools.ts'

test('each dialog is asked for in the words of the tool, and its answer understood', async (t) => {
  const around = surroundings(t)
  around.environment.DISPLAY = ':none'
  // The fixed parent window 77 must turn up as `--attach=77`, which the first case checks.
  const dialogs = new ZenityDialogs(new ExternalTools(around.environment), async () => '77')
  // Without a `cancelButton` the last one cancels, so here Cancel is 1 and Restore is 0.
  const buttons = ['Restore', 'Cancel']
  // Each case holds its name, the call, the shell code that answers, the expected result and a
  // pattern for the recorded arguments.
  const cases: [string, (ask: DesktopDialogs) => Promise<unknown>, string, unknown, RegExp][] = [
    [
      'a chosen folder with a line break in its name',
      (ask) => ask.openDialog({ choose: 'directory', title: 'Folder' }),
      String.raw`printf '/home/a\nb\n'`,
      '/home/a\nb',
      /^--file-selection --directory --title=Folder --modal --attach=77$/m,
    ],
    [
      'a file to save, given up',
      (ask) =>
        ask.saveDialog({
          title: 'Save',
          defaultPath: '/d/a.json',
          filters: [{ name: 'JSON', extensions: ['json', 'txt'] }],
        }),
      'exit 1',
      null,
      /--save --confirm-overwrite --title=Save --filename=\/d\/a\.json --file-filter=JSON \| \*\.json \*\.txt/,
    ],
    [
      'the first button',
      (ask) =>
        ask.messageBox({
          type: 'warning',
          message: 'a <b> & \\n',
          detail: 'more',
          buttons,
          defaultButton: 1,
        }),
      'exit 0',
      0,
      /--icon-name=dialog-warning .*<b>a &lt;b&gt; &amp; \\\\n<\/b>\n\nmore.* --ok-label=Restore --cancel-label=Cancel --default-cancel/s,
    ],
    [
      'a closed box',
      (ask) => ask.messageBox({ type: 'question', message: '?', buttons }),
      'exit 1',
      1,
      /--question/,
    ],
    [
      'a cancel button that stands first',
      (ask) => ask.messageBox({ type: 'question', message: '?', buttons, cancelButton: 0 }),
      'exit 0',
      1,
      /--ok-label=Cancel --cancel-label=Restore/,
    ],
    [
      'a third button',
      (ask) => ask.messageBox({ type: 'question', message: '?', buttons: ['A', 'B', 'C'] }),
      'echo B; exit 1',
      1,
      /--ok-label=A --cancel-label=C --extra-button=B/,
    ],
    [
      'an only button',
      (ask) => ask.messageBox({ type: 'info', message: '!', buttons: ['OK'] }),
      'exit 1',
      0,
      /--info/,
    ],
  ]
  for (const [name, ask, answer, expected, asked] of cases) {
    // The script is written anew for each case. It records its arguments, joined by spaces, before
    // it answers, because an answer may end it with `exit`.
    around.tool('zenity', `printf '%s\\n' "$*" > ${around.path('asked')}; ${answer}`)
    assert.deepEqual(await ask(dialogs), expected, name)
    // The record is overwritten by each run, so it holds the arguments of this case alone.
    assert.match(readFileSync(around.path('asked'), 'utf8'), asked, name)
  }
})
