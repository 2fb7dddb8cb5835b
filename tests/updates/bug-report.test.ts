/*
 * Takes one crash report through its whole life: an app that exits at once is started, its failure
 * is reported in the dialog, the send breaks off, and the report is confirmed after a restart. The
 * text shown for review is kept in `reviewed` and compared with the exported file and with what
 * the service received, so the steps depend on their order. The last steps check the update notice
 * of the same installation.
 */
import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { diesBeforeAnswering, SupportService } from '../stand-ins/support/support-service.ts'
import { enterClosedWorld } from '../support/closed-world.ts'
import { chooseFromHelpMenu } from './help-menu.ts'

const world = await enterClosedWorld()

/**
 * The crash line carries an address, a token and a home path, so that the review step can check
 * that none of them reach the report.
 */
const files = {
  'quorlin.json': JSON.stringify({ version: 2, app: { command: ['node', 'server.js'] } }),
  'server.js': `console.error('Dear diary, ada@mail.example has ghp_0123456789abcdef in /home/ada'); process.exit(1)`,
}

test('a crash is reported once and as reviewed, though the service dies and Quorlin restarts', async () => {
  const service = new SupportService()
  using _site = world.serve('support.quorlin.example', service.listener)
  await using quorlin = await world.install({
    environment: { QUORLIN_SUPPORT_URL: 'https://elsewhere.example' },
  })
  await quorlin.addApp({ name: 'Secret plans', files })
  const press = (name: string) => quorlin.page.getByRole('button', { name, exact: true }).click()
  const shows = (text: string) => quorlin.page.getByRole('dialog').getByText(text).waitFor()
  const description = () => quorlin.page.getByLabel('What went wrong?')

  await quorlin.start()
  await press('Report this issue')
  assert.match(await description().inputValue(), /^Your app couldn’t start: /)
  await description().fill('It will not open')
  await quorlin.page.getByLabel('Reply email (optional)').fill('bob@mail')
  await press('Send report')
  await shows('Enter a valid reply email or leave it empty.')
  await quorlin.page.getByLabel('Reply email (optional)').fill('bob@mail.example')
  await press('Review report')
  const reviewed = (await quorlin.page.getByRole('region', { name: 'Support file contents' }).textContent())!
  assert.match(reviewed, /process-crash/)
  assert.doesNotMatch(reviewed, /diary|ada@|ghp_|\/home\/|Secret plans/)
  assert.ok(!reviewed.includes(quorlin.surroundings.folder))

  // Queued before the send, so the request reaches the service but no receipt comes back. That is
  // why two requests are counted at the end, yet one report.
  service.faults.push(diesBeforeAnswering)
  await press('Send report')
  await shows('Receipt hasn’t been confirmed.')
  await press('Export support file…')
  const exported = quorlin.surroundings.path('support.json')
  ;(await quorlin.nextDialog()).choose(exported)
  await shows('Support file saved.')
  assert.equal(readFileSync(exported, 'utf8'), reviewed)
  await press('Copy report')
  await shows('Report copied.')
  // Read as latin1, each byte becomes one character, so the pattern can search the encrypted bytes
  // for plain text.
  const sealed = readFileSync(
    join(quorlin.paths.globalRoot, 'desktop', 'support-drafts', 'draft.encrypted'),
    'latin1',
  )
  assert.doesNotMatch(sealed, /will not open|bob@/)

  // Nothing is typed in again after this, so Retry has to work from the draft on disk.
  await quorlin.restart()
  await quorlin.page.getByRole('button', { name: 'Report a bug' }).waitFor()
  await chooseFromHelpMenu(quorlin, 'Report a bug…')
  await press('Retry')
  await shows('Report received. Thank you.')
  const [report, ...others] = service.reports.values()
  await shows(`Reference: ${report?.submissionId}`)
  assert.deepEqual(
    [report?.supportFile, others, service.requests],
    [reviewed, [], [JSON.stringify(report), JSON.stringify(report)]],
  )

  await press('Done')
  await quorlin.page.getByRole('dialog').waitFor({ state: 'detached' })
  await chooseFromHelpMenu(quorlin, 'Check for updates…')
  await shows('Automatic updates are not enabled for this build.')
  await quorlin.page.getByRole('link', { name: 'Download Quorlin' }).click()
  assert.equal(await quorlin.nextOpenedAddress(), 'https://quorlin.example/download')
})
