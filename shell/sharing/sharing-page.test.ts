/*
 * Drives the sharing dialogs in a browser page against a host whose answers are scripted. Each
 * test first plays a scene, then swaps answers while the page is open, acts as a user would, and
 * checks visible text or the recorded host calls. All tests use the same page, so they rely on
 * `play` to set up their own start. A swapped status reaches an open dialog through its repeated
 * asking, which is why the tests wait for text rather than expect it at once.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Answers } from '../testing/scripted-bridge.ts'
import { openTestTab } from '../testing/test-tab.ts'
import { sampleMember, sampleOwner, sampleSharing } from './testing/sample-sharing.ts'
import {
  chooseInSwitcher,
  sampleRepair,
  sampleRequest,
  shareDialog,
  sharingScenes,
} from './testing/scenes.ts'

const { page, play, button, calls } = await openTestTab()
// Playwright dismisses browser dialogs when nobody listens, which would cancel a step that asks
// for confirmation first.
page.on('dialog', (question) => question.accept())

const sees = (text: string) => page.getByText(text).waitFor()
/**
 * The answers travel into the page as JSON text and are merged over the present ones, so names
 * that are not given keep their answer. Only plain data survives the trip. `void` keeps the merged
 * object from being sent back as a result.
 */
const answer = (answers: Answers) =>
  page.evaluate((json) => void Object.assign(scriptedHost.answers, JSON.parse(json)), JSON.stringify(answers))
const refused = { failure: { code: 'REFUSED', message: 'The host says no.' } }

test('a used code gives way to its request, which is approved only once the device has its name', async () => {
  await play(sharingScenes['sharing invitation'])
  await sees('Works once · Expires in')
  // The dialog is already open, so the request shows up with its next status. Naming is refused at
  // the same time, to make the first approval fail halfway.
  await answer({
    sharingStatus: { value: sampleSharing({ pending: [sampleRequest] }) },
    sharingNameDevice: refused,
  })
  await sees('used your code and wants to join.')
  await page.getByLabel('Device name').fill('Mira’s laptop')
  await button('Approve').click()
  await sees('The host says no.')
  // Approving first stores the name and only then approves. As the name was refused, the second
  // call must not have been sent.
  assert.deepEqual(await calls('sharingApprove'), [])

  await answer({
    sharingNameDevice: { value: { deviceId: sampleRequest.deviceId, name: 'Mira’s laptop' } },
    sharingApprove: { value: {} },
  })
  await button('Approve').click()
  await sees('Device approved. Sending it the app…')
  assert.deepEqual(await calls('sharingApprove'), [{ requestKey: 'request-1' }])
  await answer({ sharingStatus: { value: sampleSharing() } })
  await button('Invite someone').waitFor()
})

test('a step that waits for the network says what it is doing', async () => {
  await play(shareDialog({ pending: [sampleRequest], members: [sampleOwner, sampleMember('1')] }))
  // These calls stay unanswered, so each progress line remains on the page long enough to be
  // found.
  await answer({ sharingCreateInvite: 'never', sharingApprove: 'never', sharingRemoveMember: 'never' })
  await button('Invite someone').click()
  await sees('Making an invitation code…')

  // Reopening mounts a new dialog body with an action of its own. Without it, the step left
  // hanging would keep the shared busy flag set and block the next one.
  const again = async () => {
    await button('Close').click()
    await chooseInSwitcher(page, 'Share app…')
  }
  await again()
  await button('Approve').click()
  await page.locator('form').getByText('Approving this device…').waitFor()
  await again()
  // Matches the sample member, named "Device 1f3c9e7b", but not the owner's row, which is named
  // "This device".
  await page.getByRole('button', { name: /^More for Device/ }).click()
  await page.getByRole('menuitem', { name: 'Remove from this app' }).click()
  await page.getByRole('listitem').getByText('Removing this device…').waitFor()
  await button('Close').click()

  await answer({ sharingRedeemCode: 'never' })
  await chooseInSwitcher(page, 'Join a shared app…')
  await page.getByLabel('Invitation code').fill('ABCDEFGH01')
  await button('Ask to join').click()
  await sees('Asking to join…')
})

test('the owner renames and removes a device from its menu, and a failed rename keeps the form', async () => {
  await play(sharingScenes['sharing devices'])
  await answer({ sharingNameDevice: refused, sharingRemoveMember: refused })
  // The scene ends with this device's menu open, so the item can be clicked straight away.
  await page.getByRole('menuitem', { name: 'Rename device' }).click()
  await page.locator('li input:focus').fill('Tablet')
  await page.keyboard.press('Enter')
  await sees('The host says no.')
  // Finding the focused input again shows that the refused rename left the form open. Escape then
  // closes it, so that the menu can be used.
  await page.locator('li input:focus').press('Escape')
  await button('More for Mira’s laptop').click()
  await page.getByRole('menuitem', { name: 'Remove from this app' }).click()
  // This refusal has the same text as the one before, so waiting for the text could succeed too
  // early. The recorded call is waited for instead.
  await page.waitForFunction(() => scriptedHost.callsOf('sharingRemoveMember').length === 1)
  // The id that the sample builder makes for digit 1: eight characters, repeated eight times, 64
  // in all.
  const deviceId = '1f3c9e7b'.repeat(8)
  assert.deepEqual(await calls('sharingNameDevice'), [{ deviceId, name: 'Tablet' }])
  assert.deepEqual(await calls('sharingRemoveMember'), [{ deviceId }])
})

test('a member can repair and update, but not invite or manage', async () => {
  await play(sharingScenes['sharing troubles of a member'])
  await answer({ sharingConfirmRepair: { value: {} } })
  await button('Preserve Recovery copy and repair').click()
  await sees('Synchronization repair started.')
  assert.deepEqual(await calls('sharingConfirmRepair'), [{ peerId: sampleRepair.peerId }])
  // `count` does not wait, so this check is meaningful only after the body has been seen, as it
  // has been above.
  assert.equal(await page.getByRole('button', { name: /Invite|More for|Options/ }).count(), 0)
  await button('Update Quorlin').click()
  await page.getByRole('tab', { name: 'Updates', selected: true }).waitFor()
})

test('a repair that is under way says so in a dialog that is opened anew', async () => {
  await play(sharingScenes['sharing troubles of a member'])
  const status = sampleSharing({ repairs: [{ ...sampleRepair, confirmedAt: new Date().toISOString() }] })
  await answer({ sharingConfirmRepair: 'never', sharingStatus: { value: status } })
  await button('Preserve Recovery copy and repair').click()
  await sees('Saving a Recovery copy…')
  await button('Close').click()
  await chooseInSwitcher(page, 'Share app…')
  // Three seconds is less than the five that pass before a reopened dialog's first timed request,
  // so the line may not depend on that request.
  await page.getByText('Saving a Recovery copy…').waitFor({ timeout: 3_000 })
  assert.equal(await button('Preserve Recovery copy and repair').count(), 0)
})

test('a member that changed the app itself is told, and led to its checkpoints', async () => {
  await play(sharingScenes['sharing a version of a member’s own'])
  await sees('It sends and gets no data until it runs the shared version again.')
  await button('Show checkpoints').click()
  await page.getByRole('heading', { name: 'Source checkpoints' }).waitFor()
})

test('"Share changes" appears when a turn is done, and goes away once they are shared', async () => {
  await play({ app: '/', answers: { sharingStatus: { value: sampleSharing() } } })
  // The request made at startup has to be recorded first, or it could be mistaken for the one that
  // the end of a turn causes.
  await page.waitForFunction(() => scriptedHost.callsOf('sharingStatus').length > 0)
  await answer({ sharingStatus: { value: sampleSharing({ unpublishedChanges: true }) } })
  // Counting, sending and counting again happen in one synchronous run inside the page, so no
  // timer can slip in a request of its own. It also means that the event has to cause its request
  // at once.
  const askedAtDone = await page.evaluate(() => {
    const before = scriptedHost.callsOf('sharingStatus').length
    scriptedHost.send('onAgentEvent', { type: 'done' } as never)
    return scriptedHost.callsOf('sharingStatus').length - before
  })
  assert.equal(askedAtDone, 1)
  await button('Share changes').waitFor()
  // Both answers change together: publishing succeeds, and the next status no longer reports
  // unpublished changes, which is what removes the button.
  await answer({ sharingStatus: { value: sampleSharing() }, shapePublish: { value: { shape: {} } } })
  await button('Share changes').click()
  await sees('Changes shared.')
  // Covers both labels, so a button that is merely busy does not count as gone.
  await page.getByRole('button', { name: /Share changes|Sharing…/ }).waitFor({ state: 'detached' })
})

test('a code is read as it was meant, and stays when it is refused', async () => {
  await play({ answers: { sharingRedeemCode: refused } })
  await chooseInSwitcher(page, 'Join a shared app…')
  const field = page.getByLabel('Invitation code')
  // Ten characters, as many as in the code accepted below, so it is not the length that keeps the
  // button disabled.
  await field.fill('ABCDEFGHJU')
  assert.equal(await button('Ask to join').isDisabled(), true)
  // Case, dash and space do not matter, and look-alike letters are read as digits: "abcde-fgh ol"
  // becomes "ABCDEFGH01", with o as 0 and l as 1.
  await field.fill('abcde-fgh ol')
  await field.press('Enter')
  await sees('The host says no.')
  assert.deepEqual(await calls('sharingRedeemCode'), [{ code: 'ABCDEFGH01' }])
  assert.equal(await field.inputValue(), 'ABCDEFGH01')
})
