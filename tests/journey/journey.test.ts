/*
 * Plays one long story over two installations: an app is made, changed, connected, restored,
 * shared and taken away again. `here` is the owner's computer and has the scripted model, while
 * `there` is Anna's and sits on a second network. Where a step needs the model, it first lays out
 * the answers with `model.script`, then asks through the chat and waits for the result on the
 * screen. Plants and headings carry over, so a step relies on what the earlier ones left.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { ChatWindow, SMALL_APP } from '../chat/chat-window.ts'
import { ConnectService } from '../stand-ins/connect/connect-service.ts'
import { serveEcho } from '../stand-ins/echo/echo-service.ts'
import { ScriptedModel } from '../stand-ins/model/scripted-model.ts'
import { SupportService } from '../stand-ins/support/support-service.ts'
import { enterClosedWorld } from '../support/closed-world.ts'
import { runningProcesses } from '../support/installation/processes.ts'
import { pinnedEngineVariables } from '../support/pinned-engines.ts'
import { until } from '../support/until.ts'
import { SecondNetwork } from '../support/world/second-network.ts'
import { Person } from './person.ts'
import { changeHeading, connectToPlantbook, writePage } from './plants-app.ts'

const world = await enterClosedWorld({ installations: 2 })

const DONE = { text: 'Done.' }

/**
 * `inPreview` repeats the filling and clicking until the name is in the list, so a plant may be
 * added more than once under the same name.
 */
function addPlant(person: Person, name: string): Promise<void> {
  return person.inPreview(async (app) => {
    await app.getByLabel('Plant').fill(name)
    await app.getByRole('button', { name: 'Add', exact: true }).click()
  }, person.quorlin.app.getByRole('listitem').getByText(name))
}

/** These and no others, with their pictures: a sentence stands in the place of one that is missing. */
function seesPlants({ quorlin }: Person, ...names: string[]): Promise<void> {
  // The list's whole text must match: Fern, Ivy and Moss become `^FernIvyMoss$`. Callers therefore
  // pass the names in the order in which the page sorts them, and one plant too many fails as
  // well. Waiting for the picture at index 2 then proves that there are three.
  const list = quorlin.app.getByRole('list').filter({ hasText: new RegExp(`^${names.join('')}$`) })
  return list
    .getByRole('img')
    .nth(names.length - 1)
    .waitFor()
}

test('from the first start to an app that two people live in, and to the end', async (t) => {
  // `await using` disposes in reverse order. Declared ahead of the installations, the model and
  // Connect outlast them and are still there while the two shut down.
  await using model = await ScriptedModel.start()
  await using connect = await ConnectService.start()
  const support = new SupportService()
  using _support = world.serve('support.quorlin.example', support.listener)
  using plantbook = serveEcho(world, 'plantbook.example', {
    '/v1/advice': (_request, response) => response.end(JSON.stringify({ advice: 'Water weekly' })),
  })
  using network = await SecondNetwork.open()
  // Both installations get the same Connect URL, so its port has to be reachable from the second
  // network as well.
  await network.forward(Number(new URL(connect.url).port))

  const environment = { QUORLIN_CONNECT_URL: connect.url }
  await using here = await world.install({
    environment: { ...environment, ...pinnedEngineVariables(), QUORLIN_MODEL_URL: model.url },
  })
  await using there = await world.install({ environment, network })
  // Anna later opens the menu of this app to join the shared one.
  await there.addApp({ name: 'Own', files: SMALL_APP })
  const [owner, anna] = [new Person(here), new Person(there)]
  // Taken before either installation starts, so that the last step counts only processes that came
  // after this point.
  const earlierProcesses = new Set(runningProcesses().map(({ pid }) => pid))

  await here.start()
  await owner.page.getByLabel('App name').fill('Plants')
  // The default is evaluated only if the list is empty, and then `assert.fail()` ends the test at
  // once.
  const [{ localWorkspaceId } = assert.fail()] = here.registry.list()
  const chat = new ChatWindow(here, model, here.registry.get(localWorkspaceId).paths)

  // Each step needs the one before, so the first failure ends the journey.
  let failed = false
  // `skip` is read when a step is called, so each step must be awaited before the next one, or it
  // would not yet know of the failure.
  const step = (name: string, act: () => Promise<void>) =>
    t.test(name, { skip: failed }, () =>
      act().catch((error) => {
        // The error is thrown again so that the step itself fails; the flag only skips those that
        // follow. The last 4000 characters of both outputs go into the report.
        failed = true
        for (const { output } of [here, there]) t.diagnostic(output.slice(-4000))
        throw error
      }),
    )

  await step('a new person chooses a design and gives a key', async () => {
    await owner.press('Use this design')
    await owner.press('Open Model providers')
    const claude = owner.page.getByRole('region', { name: 'Claude' })
    await claude.getByRole('button', { name: 'Use an API key instead' }).click()
    await claude.getByLabel('Claude API key').fill('made-up-key')
    await owner.page.keyboard.press('Enter')
    await claude.getByText('Connected · API key').waitFor()
    await owner.closeDialog()
    await here.app.getByText('blank canvas').waitFor()
  })

  await step('a chat builds an app with data', async () => {
    model.script(writePage(), DONE)
    await chat.ask('Make me a list of plants')
    // This is the first request of the journey, and it must carry the key that was typed in the
    // step before.
    assert.equal(model.requests[0]?.apiKey, 'made-up-key')
    await addPlant(owner, 'Fern')
  })

  await step('pointing leads to a change', async () => {
    await owner.press('Point at UI')
    // `force` leaves out Playwright's check that the heading itself would receive the click. The
    // button for removing the selection shows that the pointing took hold.
    await owner.inPreview(
      (app) => app.getByText('Our plants').click({ force: true }),
      owner.button('Remove selected element'),
    )
    model.script(changeHeading('Our plants', 'Our garden'), DONE)
    await chat.ask('Call this a garden')
    // The selected element comes before the question in what the model hears, and the `s` flag
    // lets the pattern run across line breaks.
    assert.match(chat.heard(), /<selected_element>.*"H1".*Call this a garden/s)
    await here.app.getByText('Our garden').waitFor()
  })

  await step('the app gets another Theme', async () => {
    // The answer holds no tool call, so the model edits no file in this step.
    model.script({ text: 'Ready for Quorlin verification.' })
    await owner.press(/Change design$/)
    await owner.dialog.getByText('Mono', { exact: true }).first().click()
    await owner.press('Use this design')
    await owner.button('Design: Mono. Change design').waitFor()
    await seesPlants(owner, 'Fern')
  })

  await step('it uses an outside account', async () => {
    model.script(...connectToPlantbook(plantbook.url), DONE)
    await chat.ask('Get advice from Plantbook')
    await owner.press('Review and activate')
    await owner.press('Allow')
    await owner.page.getByLabel('API key for Plantbook').fill('plant-key-4711')
    await owner.press('Save key')
    // Only the last four characters of `plant-key-4711` are on show, while the request checked
    // below carries the whole key.
    await owner.dialog.getByText('Plantbook key ••••4711').first().waitFor()
    await owner.closeDialog()
    await owner.inPreview(
      (app) => app.getByRole('button', { name: 'Ask for advice' }).click(),
      here.app.getByText('Water weekly'),
    )
    assert.equal(plantbook.seen[0]?.headers.authorization, 'Bearer plant-key-4711')
  })

  await step('a Recovery point takes a mistake back', async () => {
    const point = owner.dialog.getByRole('listitem').filter({ hasText: 'Manual' })
    // A locator is looked up only when used, so it can be set up before the settings are open.
    // With `disabled: false`, the wait below lasts until the point can really be restored.
    const restore = point.getByRole('button', { name: 'Restore', exact: true, disabled: false })
    await owner.openSettings('Recovery & checkpoints')
    await owner.press('Create Recovery point')
    await restore.waitFor()
    await owner.closeDialog()
    // Added after the Recovery point, so the restore has to take Weed away and leave Fern alone in
    // the list.
    await addPlant(owner, 'Weed')
    await owner.openSettings('Recovery & checkpoints')
    await owner.confirm(restore, 'Restore')
    await owner.sees('App restored')
    await owner.closeDialog()
    await seesPlants(owner, 'Fern')
  })

  await step('someone on another computer joins with a code', async () => {
    await there.start()
    await owner.chooseFromAppMenu('Plants', 'Share app…')
    // Without Connect's mailbox, everything must take the direct way between the two computers.
    await owner.press('Options')
    await owner.dialog.getByRole('switch').click()
    await owner.dialog.getByRole('switch', { checked: false }).waitFor()
    await owner.press('Invite someone')
    const code = await owner.page.getByLabel('Invitation code').inputValue()
    await anna.chooseFromAppMenu('Own', 'Join a shared app…')
    await anna.page.getByLabel('Invitation code').fill(code)
    await anna.press('Ask to join')
    await anna.sees('Waiting for the owner to approve')
    await owner.page.getByLabel('Device name').fill('Anna’s laptop')
    // Holds the approval back until `sharing-status` reports `sync`.
    await here.until('the restored app’s Mesh', async () => (await here.call('sharing-status')).sync)
    await owner.press('Approve')
    await anna.button('Plants').waitFor()
    await seesPlants(anna, 'Fern')
    await owner.dialog
      .getByRole('listitem')
      .filter({ hasText: /^Anna’s laptop\w+Online$/ })
      .waitFor()
    await owner.closeDialog()
  })

  await step('an edit on either side shows on the other', async () => {
    await addPlant(anna, 'Ivy')
    await addPlant(owner, 'Moss')
    // Ivy comes from Anna and Moss from the owner; each has to reach the other side and join Fern
    // in both lists.
    for (const person of [owner, anna]) await seesPlants(person, 'Fern', 'Ivy', 'Moss')
  })

  await step('a change to the app is shared', async () => {
    // The old text is the heading that the pointing step left, not the one the page was first
    // written with.
    model.script(changeHeading('Our garden', 'Our jungle'), DONE)
    await chat.ask('It is a jungle now')
    await owner.confirm(owner.button('Share changes'))
    await there.app.getByText('Our jungle').waitFor()
    // The pattern covers the button both as `Share changes` and as `Sharing…`, so the wait doesn't
    // end when the label merely switches from one to the other.
    await owner.button(/^Shar(e changes|ing…)$/).waitFor({ state: 'detached' })
  })

  await step('the device is removed', async () => {
    await anna.chooseFromAppMenu('Plants', 'Share app…')
    await anna.dialog.getByText('Owner · Online').waitFor()
    await owner.chooseFromAppMenu('Plants', 'Share app…')
    await owner.press('More for Anna’s laptop')
    await owner.confirm(owner.menuItem('Remove from this app'))
    await owner.dialog.getByText('Anna’s laptop').waitFor({ state: 'detached' })
    await owner.closeDialog()
    await anna.sees('The workspace owner removed this device.')
  })

  await step('a bug is reported', async () => {
    await owner.press('Report a bug')
    await owner.page.getByLabel('What went wrong?').fill('The fern has wilted')
    await owner.press('Send report')
    await owner.sees('Report received. Thank you.')
    assert.match(JSON.stringify([...support.reports.values()]), /The fern has wilted/)
  })

  await step('quitting leaves no process', async () => {
    assert.deepEqual(await Promise.all([here.quit(), there.quit()]), [0, 0])
    // A function, because the processes are listed afresh at each look. If time runs out, the
    // comparison with an empty list makes the failure name those that are left.
    const left = () => runningProcesses().filter(({ pid }) => !earlierProcesses.has(pid))
    await until('every process to end', () => left().length === 0).catch(() => assert.deepEqual(left(), []))
  })
})
