/*
 * Checks the title and description of the activation notice for no, one and several requirements,
 * run one after another on the same page.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { toast } from 'sonner'
import type { ConnectionActivationRequirement } from '../../host/core/records/connection-records.ts'
import { freshPage, lastToast } from '../testing/store-stage.ts'
import { showConnectionActivationToast } from './activation-toast.ts'

test('one notice tells what waits to be activated', () => {
  freshPage()
  // The last case counts 3 requirements but names Drive once, since equal labels are merged, and
  // drops the single reason.
  const cases: [Partial<ConnectionActivationRequirement>[], (string | undefined)[]][] = [
    [[], [undefined, undefined]],
    [[{ label: 'Drive', reason: 'Keeps photos.' }], ['Drive is ready to activate', 'Keeps photos.']],
    [[{ provider: 'custom' }], ['custom is ready to activate', 'Review access for custom.']],
    [
      [{ label: 'Drive', reason: 'Keeps photos.' }, { label: 'Drive' }, {}],
      ['3 integrations are ready to activate', 'Review access for Drive, External account.'],
    ],
  ]
  for (const [requirements, expected] of cases) {
    showConnectionActivationToast({ requirements: requirements as ConnectionActivationRequirement[] })
    assert.deepEqual([lastToast()?.title, lastToast()?.description], expected)
  }
  // Several cases raise a notice, yet one remains in the history, because they share an id and
  // replace each other.
  assert.equal(toast.getHistory().length, 1)
})
