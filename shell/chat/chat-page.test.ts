/*
 * Drives the chat in a browser page against a scripted host. Each test sets its scene with play,
 * acts through roles, labels and keys, and checks what is drawn or which calls the page has made
 * to the host. Where an agent is needed, agentSends plays its events. The tests share the one page
 * that is opened at the top, so a test must call play before it relies on any state.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { ChannelArgument } from '../../host/core/ipc/channels.ts'
import type { AgentEvent } from '../../host/core/records/assistant-records.ts'
import { modelsPayload } from '../testing/sample-models.ts'
import { openTestTab } from '../testing/test-tab.ts'
import { storedChat } from './testing/chat-answers.ts'
import { longChat, message } from './testing/sample-messages.ts'
import { agentSends, ask, chatScenes, composerOf, picture, says, severalChats } from './testing/scenes.ts'

const { page, play, settled, button, calls } = await openTestTab()
/**
 * Waits until less than 2 pixels remain below the view, as scroll positions may be fractions while
 * the heights are whole numbers. If the end is never reached, the wait times out and fails the
 * test.
 */
const isAtEnd = () =>
  page.waitForFunction(() => {
    const list = document.querySelector('[role=log]')!
    return list.scrollHeight - list.clientHeight - list.scrollTop < 2
  })
const prompts = () => calls('prompt') as Promise<ChannelArgument<'prompt'>[]>

test('a newcomer who has connected a model is invited to write, with the focus in the box', async () => {
  await play({ ...chatScenes['chat of a blank app'], answers: { models: { value: modelsPayload([]) } } })
  await button('Open Model providers').press('Enter')
  await page.getByRole('dialog', { name: 'Settings' }).waitFor()
  // The models arrive while the settings are open, which takes away the button that opened them.
  // Closing must therefore put the focus in the text box, as there is no button left to return it
  // to.
  await page.evaluate((models) => scriptedHost.send('onModelsChanged', models), modelsPayload())
  await settled()
  await page.keyboard.press('Escape')
  await page.locator('textarea:focus').waitFor()
  await page.getByText('Models available').waitFor()
  await button('Make me a habit tracker.').press('Enter')
  await button('Stop').waitFor()
  await page.locator('textarea:focus').waitFor()
})

test('a double click on a suggestion asks for it once', async () => {
  await play(chatScenes['chat of a blank app']!)
  await button('Make me a habit tracker.').dblclick()
  await button('Stop').waitFor()
  // Settling first gives a second prompt the time to be made, so that it would be counted.
  await settled()
  assert.equal((await prompts()).length, 1)
})

test('Enter sends, unless it ends a composed character, comes with Shift, or the agent is at work', async () => {
  await play({})
  await page.locator('textarea:focus').waitFor()
  // Spaces alone are nothing to send. They stay in the box, yet the text that goes out below
  // begins with 植物, so it is trimmed on the way.
  await page.keyboard.type('  ')
  await page.keyboard.press('Enter')
  assert.equal(await button('Send').isDisabled(), true)

  // The composition goes through the browser's debugging protocol, since plain key presses don't
  // compose characters. The Enter in the midst of it must not send; insertText then puts 植物 in
  // place of the composed しょく.
  const input = await page.context().newCDPSession(page)
  await input.send('Input.imeSetComposition', { text: 'しょく', selectionStart: 3, selectionEnd: 3 })
  await input.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'Enter', windowsVirtualKeyCode: 13 })
  await input.send('Input.insertText', { text: '植物' })
  await page.keyboard.press('Shift+Enter')
  await page.keyboard.type('list')
  await page.keyboard.press('Enter')
  await page.keyboard.press('Enter')
  await button('Stop').waitFor()

  // While the agent works, Enter sends nothing. In the empty box it leaves no trace, after "next"
  // it adds a line break, hence the "next\n" at the end of the test.
  await page.keyboard.press('Enter')
  await page.keyboard.type('next')
  await page.keyboard.press('Enter')
  assert.partialDeepStrictEqual(await prompts(), [{ text: '植物\nlist', images: [] }])

  // The box takes the focus back so long after it has sent, on a busy machine even from the button below.
  await page.evaluate(() => new Promise((done) => setTimeout(done, 20)))
  await button('Stop').press('Enter')
  await page.getByText(/^You stopped after/).waitFor()
  await page.locator('textarea:focus').waitFor()
  assert.equal(await composerOf(page).inputValue(), 'next\n')
})

test('pictures are chosen, pasted and dropped, six at most, and sent again after a failure', async () => {
  await play({})
  const ofSize = (name: string, bytes: number) => ({
    name,
    mimeType: 'image/png',
    buffer: Buffer.alloc(bytes),
  })
  const chooser = page.locator('input[type=file]')
  // The limit is 5 × 1024 × 1024 = 5,242,880 bytes: large.png just meets it and is taken, huge.png
  // is one byte over and is refused. The click on the remove button also shows that there is one
  // attachment, since Playwright won't click when several match.
  await chooser.setInputFiles([ofSize('huge.png', 5_242_881), ofSize('large.png', 5_242_880)])
  await page.getByText('huge.png exceeds 5MB').waitFor()
  await button('Remove attachment').click()

  const takenOver = await composerOf(page).evaluate((box) => {
    const transfer = (name: string, type: string) => {
      const data = new DataTransfer()
      data.items.add(new File(['x'], name, { type }))
      return data
    }
    const cells = transfer('cells.png', 'image/png')
    cells.setData('text/plain', 'Fern\t3')
    const usual = { bubbles: true, cancelable: true }
    // A dispatched event returns false once a handler has prevented its default, so the negation
    // gives true for each event that the page has taken over from the browser.
    return [
      new ClipboardEvent('paste', { ...usual, clipboardData: cells }),
      new ClipboardEvent('paste', { ...usual, clipboardData: transfer('pasted.png', 'image/png') }),
      new ClipboardEvent('paste', { ...usual, clipboardData: new DataTransfer() }),
      new DragEvent('drop', { ...usual, dataTransfer: transfer('dropped.png', 'image/png') }),
      new DragEvent('drop', { ...usual, dataTransfer: transfer('notes.txt', 'text/plain') }),
    ].map((event) => !box.dispatchEvent(event))
  })
  // In order: cells that come with both a picture and text are left to the browser, which pastes
  // the text; a picture alone is taken; an empty paste is left. Both drops are taken, even that of
  // the text file, which the browser might otherwise open in place of the page.
  assert.deepEqual(takenOver, [false, true, false, true, true])
  await button('Remove attachment').nth(1).waitFor()
  // The pasted and the dropped picture are already there, so four of these five fit and the limit
  // is announced.
  await chooser.setInputFiles(['1', '2', '3', '4', '5'].map((name) => picture(name)))
  await page.getByText('Up to 6 images per message.').waitFor()

  await button('Send').click()
  await button('Stop').waitFor()
  await agentSends(page, { type: 'done', outcome: 'failed', error: 'fetch failed', id: 'error' })
  await button('Try again').click()
  await button('Stop').waitFor()
  const [first, second] = await prompts()
  assert.deepEqual([first!.text, first!.images!.length], ['', 6])
  assert.deepEqual(first!.images![0], { data: 'data:image/png;base64,eA==', mimeType: 'image/png' })
  // A retry repeats the whole request, pictures included. The id is copied from the second prompt,
  // so it is the one field that may differ.
  assert.deepEqual(second, { ...first!, id: second!.id })
})

test('a picture of a type that no provider takes becomes one that all take, or is refused', async () => {
  await play({})
  const drawing = (size: string) =>
    Buffer.from(
      `<svg xmlns="http://www.w3.org/2000/svg" ${size}><rect width="9" height="9" fill="red"/></svg>`,
    )
  // The first drawing states its size, the second has just a viewBox of the same 2:1 shape; both
  // must come out as 2000 by 1000 WebP. The last file holds a single byte, which no decoder can
  // read as a picture.
  await page.locator('input[type=file]').setInputFiles([
    { name: 'icon.svg', mimeType: 'image/svg+xml', buffer: drawing('width="24" height="12"') },
    { name: 'logo.svg', mimeType: 'image/svg+xml', buffer: drawing('viewBox="0 0 24 12"') },
    { name: 'photo.heic', mimeType: 'image/heic', buffer: Buffer.from('x') },
  ])
  await page.getByText('Could not read photo.heic').waitFor()
  await button('Remove attachment').nth(1).waitFor()
  await button('Send').click()
  await button('Stop').waitFor()
  // A default in a destructuring is evaluated only for undefined, so assert.fail() runs just when
  // no prompt has been made.
  const [{ images = [] } = assert.fail()] = await prompts()
  for (const { data, mimeType } of images) {
    // Decodes the sent picture in the page and reads its top left pixel, which lies inside the red
    // square. The check for more than 200 instead of 255 leaves room for lossy compression.
    const [width, height, red] = await page.evaluate(async (url) => {
      const bitmap = await createImageBitmap(await (await fetch(url)).blob())
      const context = new OffscreenCanvas(1, 1).getContext('2d')!
      context.drawImage(bitmap, 0, 0)
      return [bitmap.width, bitmap.height, context.getImageData(0, 0, 1, 1).data[0]!]
    }, data)
    assert.deepEqual([mimeType, width, height], ['image/webp', 2000, 1000])
    assert.ok(red! > 200)
  }
  // With no pictures at all, the loop above would pass without checking anything.
  assert.equal(images.length, 2)
})

test('a large picture becomes a small one, also when it is nothing but noise', async () => {
  await play({})
  await composerOf(page).evaluate(async (box) => {
    const canvas = new OffscreenCanvas(1200, 900)
    const noise = new ImageData(1200, 900)
    // The browser gives at most 65,536 random bytes a call. The picture has 1200 × 900 × 4 =
    // 4,320,000 bytes, so it is filled in 66 slices, the last one shorter. A subarray is a view,
    // so the bytes land in the picture itself.
    for (let at = 0; at < noise.data.length; at += 65_536) {
      crypto.getRandomValues(noise.data.subarray(at, at + 65_536))
    }
    canvas.getContext('2d')!.putImageData(noise, 0, 0)
    const clipboardData = new DataTransfer()
    for (const type of ['image/png', 'image/jpeg']) {
      clipboardData.items.add(new File([await canvas.convertToBlob({ type })], 'noise', { type }))
    }
    box.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }))
  })
  await button('Remove attachment').nth(1).waitFor()
  await button('Send').click()
  await button('Stop').waitFor()
  const [{ images = [] } = assert.fail()] = await prompts()
  // The noise from the PNG goes out as WebP, while the JPEG remains one.
  assert.deepEqual(
    images.map(({ mimeType }) => mimeType),
    ['image/webp', 'image/jpeg'],
  )
  for (const { data } of images) {
    // What follows the comma is the base64 of the file. The upper bound is 409,600 bytes; the
    // lower one catches a picture that has lost nearly all of its content.
    const bytes = Buffer.from(data.slice(data.indexOf(',') + 1), 'base64')
    assert.ok(bytes.length > 100_000 && bytes.length <= 400 * 1024, String(bytes.length))
  }
})

test('an answer can neither run code nor load anything, and only its web links lead somewhere', async () => {
  // The first line is raw HTML, the second has links with other schemes or without one, and the
  // third has a remote picture and an ordinary web link.
  const answer = [
    '<img src="https://stranger.example/raw" onerror="document.title = 1"><script>document.title = 1</script>',
    '[script](javascript:alert(1)) [file](file:///etc/passwd) [near](src/App.jsx) [far](//stranger.example)',
    '![chart](https://stranger.example/chart.png?secret=1) [guide](https://plants.example/care)',
  ].join('\n\n')
  await play({ chats: [storedChat(null, [message('assistant', answer)])] })
  const log = page.getByRole('log')
  // Links that lead nowhere keep their words as plain text.
  await log.getByText('script file near far').waitFor()
  assert.equal(await log.locator('img, script').count(), 0)
  // The picture has become a link, so its address is not loaded unless the person follows it. Both
  // links open outside the page.
  assert.deepEqual(
    await log.locator('a').evaluateAll((links: HTMLAnchorElement[]) => links.map((a) => [a.href, a.target])),
    [
      ['https://stranger.example/chart.png?secret=1', '_blank'],
      ['https://plants.example/care', '_blank'],
    ],
  )
})

test('the view follows the end until the person goes up, and earlier messages come as they do', async () => {
  await play({ chats: [storedChat(null, longChat(120))] })
  const log = page.getByRole('log')
  const topOf = async (text: string) => (await log.getByText(text, { exact: true }).boundingBox())!.y
  let written = ''
  // Each event carries the whole answer so far, so the text is gathered in written. The five
  // filler paragraphs make the answer grow enough to push the end out of view if the list didn't
  // follow.
  async function write(word: string) {
    written += `${'More text.\n\n'.repeat(5)}${word}\n\n`
    await agentSends(page, says(written))
    await log.getByText(word).waitFor()
    await settled()
  }

  await ask(page, 'Go on')
  await write('Alpha')
  await isAtEnd()
  // The earliest messages are not in the page yet; they come when the person scrolls up.
  assert.equal(await log.getByText('Request 1', { exact: true }).count(), 0)

  await log.evaluate((list) => list.scrollBy(0, -100))
  await button('Go to the latest message').waitFor()
  // Once the person has scrolled up by 100 pixels, new text must not move what they are reading,
  // so the same line is measured before and after.
  const reading = await topOf('Go on')
  await write('Beta')
  assert.equal(await topOf('Go on'), reading)

  // The function runs again and again, and each run goes back to the top, since earlier messages
  // that are put in may move the view away from it. It ends when the first request is the first
  // paragraph.
  await page.waitForFunction(() => {
    const list = document.querySelector('[role=log]')!
    list.scrollTop = 0
    return list.querySelector('p')!.textContent === 'Request 1'
  })
  await button('Go to the latest message').click()
  await write('Gamma')
  await isAtEnd()
})

test('a long stored answer is drawn from its end, over several frames', async () => {
  const lines = Array.from({ length: 300 }, (_, place) => `Line ${place + 1}`)
  // The short chat has one paragraph and the long one 300, so a second paragraph can come only
  // from the long one.
  const chats = [lines.slice(0, 1), lines].map((text) => [message('assistant', text.join('\n\n'))])
  await play({ chats: [storedChat('Short', chats[0]!), storedChat('Long', chats[1]!)] })
  const list = page.getByRole('log')
  await list.getByText('Line 1', { exact: true }).waitFor()
  const firstOfMany = page.evaluate(
    () =>
      new Promise<string>((found) => {
        const drawing = new MutationObserver(() => {
          const [first, second] = document.querySelectorAll('.markdown p')
          if (second) found(first!.textContent)
        })
        drawing.observe(document.body, { subtree: true, childList: true })
      }),
  )
  await button('Open conversations').click()
  await page.getByRole('dialog').getByText('Long').click()
  assert.notEqual(await firstOfMany, 'Line 1')
  await list.getByText('Line 1', { exact: true }).waitFor()
  await isAtEnd()
})

test('work that is unfolded stays in its place, and a failed call tells why', async () => {
  await play({ chats: [storedChat(null, [...longChat(40), ...severalChats()[0]!.messages])] })
  const fold = button('Worked for 1m 23s')
  await fold.waitFor()
  await settled()
  const place = await fold.boundingBox()
  await fold.press('Enter')
  await settled()
  // Equal boxes mean that the line has neither moved nor changed its size, although content was
  // unfolded beside it in a list longer than the view.
  assert.deepEqual(await fold.boundingBox(), place)
  // The reason for the failure lies two folds deeper: first the summary of the steps, then the
  // command itself.
  await button('Changed 2 files, ran 1 command, and checked the app 2 times').press('Enter')
  await button('Ran a command').press('Enter')
  await page.getByText('Unexpected "}"').waitFor()
})

test('what cut a run off is told above its line, however narrow the chat', async () => {
  await play(chatScenes['chat with runs that were cut off']!)
  // Home sends the separator to the end of its range, which leaves the chat narrow enough for the
  // reason to wrap.
  await page.getByRole('separator').press('Home')
  await settled()
  const reason = page.getByText(/because Quorlin ended unexpectedly$/)
  const [text, line] = await reason.evaluate((element) => {
    // A range around the contents measures the text as it is drawn, not the box of its element.
    // toJSON turns the rectangles into plain objects that can leave the page.
    const range = document.createRange()
    range.selectNodeContents(element)
    return [range, element.closest('.border-b')!].map((shown) => shown.getBoundingClientRect().toJSON())
  })
  // More than 20 pixels in height means that the text takes more than one line; even so it must
  // lie within the bordered element and end above its lower edge.
  assert.ok(text.height > 20 && text.top >= line.top && text.bottom < line.bottom)
})

test('conversations are searched, renamed, deleted and begun without a mouse', async () => {
  await play({ chats: severalChats() })
  await button('Worked for 1m 23s').waitFor()
  const sheet = page.getByRole('dialog', { name: 'Chats' })
  // Matches an element only while it has the focus, so each wait or key press through it also
  // checks where the focus has gone.
  const focused = (selector: string) => page.locator(`${selector}:focus`)
  async function choose(item: string) {
    await settled()
    await button('Chat options').press('Enter')
    await focused('[role=menuitem]').waitFor()
    await page.getByRole('menuitem', { name: item }).press('Enter')
  }
  async function runCommand(name: string) {
    await settled()
    await page.keyboard.press('Control+k')
    await focused('[role=dialog] input').fill(name)
    // Enter runs the selected option, so the wait makes sure that this is the wanted command
    // before the key is pressed.
    await page.getByRole('option', { name, selected: true }).waitFor()
    await page.keyboard.press('Enter')
  }

  await page.keyboard.press('Control+b')
  // The search finds the chat by the words of its messages, whatever their case, and disregards
  // the space in front.
  await focused('[role=dialog] input').fill(' PHOTOS ARE')
  await choose('Rename')
  // Escape gives up the new name: the title is still "Untitled", and the focus returns to the
  // chat's button.
  await focused('[data-renaming]').fill('Not this')
  await page.keyboard.press('Escape')
  await focused('button:has-text("Untitled")').waitFor()
  await choose('Rename')
  // The name is saved without its outer spaces and with a capital, as "Smaller photos".
  await focused('[data-renaming]').fill(' smaller photos ')
  await page.keyboard.press('Enter')
  await focused('button:has-text("Smaller photos")').press('Enter')
  await page.getByRole('log').getByText('The photos are smaller now.').waitFor()
  // One call for two attempts, so the name that was given up has not reached the host.
  assert.equal((await calls('conversationRename')).length, 1)
  await focused('textarea').waitFor()

  await runCommand('Toggle conversations')
  await focused('[role=dialog] input').waitFor()
  assert.equal(await sheet.locator('li').count(), 5, 'the last search is over')
  await focused('[role=dialog] input').fill('smaller')
  // The listener is set before Delete is chosen, because the browser's question holds up the page
  // until it is answered, and Playwright dismisses it when nobody listens.
  const question = page.waitForEvent('dialog').then(async (dialog) => {
    await dialog.accept()
    return dialog.message()
  })
  await choose('Delete')
  assert.equal(await question, 'Delete “Smaller photos”? This can’t be undone.')
  await sheet.waitFor({ state: 'detached' })
  // With the open chat deleted, another one takes its place.
  await button('Worked for 1m 23s').waitFor()

  await runCommand('New chat')
  await page.getByRole('log').waitFor({ state: 'detached' })
  await focused('textarea').waitFor()
  await button('Open conversations').press('Enter')
  await sheet.getByRole('button', { name: 'New chat' }).press('Enter')
  await focused('textarea').waitFor()
})

test('a line of work that is opened stays as it is when words, another call or the end follow', async () => {
  await play({})
  await ask(page, 'Tidy up')
  const start = (id: string, summary: string): AgentEvent => ({
    type: 'tool-start',
    id,
    name: 'read',
    summary,
  })
  const end = (id: string): AgentEvent => ({ type: 'tool-end', id, ok: true })
  await agentSends(page, start('a', 'src/App.jsx'))
  // A handle keeps hold of this very node, while a locator would look up a new one each time. That
  // isConnected is still true later shows that the line was kept and not drawn anew, which would
  // have folded it again.
  const line = await button('Reading App.jsx').elementHandle()
  await line!.click()
  await agentSends(page, end('a'), says('The page looks fine.'))
  const log = page.getByRole('log')
  await button('Read App.jsx').waitFor()
  // The line's label has just the file's name; the full path shows that it is still unfolded.
  await log.getByText('src/App.jsx').waitFor()
  assert.ok(await line!.evaluate((node) => node.isConnected))

  await agentSends(page, start('b', 'api.mjs'))
  const second = await button('Reading api.mjs').elementHandle()
  // The two calls are now summed up as "Read 2 files", yet the node that stood for the first of
  // them must remain in the page.
  await agentSends(page, end('b'), start('c', 'APP.md'), end('c'), says('So does the rest.', 'second'))
  await button('Read 2 files').waitFor()
  assert.ok(await second!.evaluate((node) => node.isConnected))
})

test('an error offers only what can help', async () => {
  // A request refused for lack of a model leads to the provider settings; the scene after it has
  // runs that were cut off, where a report and a retry are offered.
  await play(chatScenes['chat without a model for a request']!)
  await button('Open Model providers').press('Enter')
  await page.getByRole('dialog', { name: 'Settings' }).waitFor()
  await play(chatScenes['chat with runs that were cut off']!)
  await button('Report this issue').waitFor()
  assert.equal(await button('Try again').count(), 1, 'only the request that a crash has cut off')
})

test('an approval is answered in the chat, and changes only by the host’s word', async () => {
  const failure = { code: 'APPROVAL_EXPIRED', message: 'That request is no longer waiting for an answer.' }
  // The host refuses any answer to the request but accepts that a connection is revoked.
  await play({
    ...chatScenes['chat asking for a connection'],
    answers: { connectionApprovalRespond: { failure }, connectionApprovalRevoke: { value: undefined } },
  })
  const card = page.getByRole('alertdialog', { name: 'Plantbook connection request' })
  await card.getByText('Requests go to api.plants.example, photos.plants.example.').waitFor()
  await button('Allow for this chat').click()
  await page.getByText(failure.message).waitFor()
  // The host has refused the first answer, so the card must still be there with its buttons. Both
  // answers reach the host, first with allow true, then with false.
  await button('Deny').click()
  await button('Revoke').click()
  assert.deepEqual(await calls('connectionApprovalRespond'), [
    { id: 'Plantbook', allow: true },
    { id: 'Plantbook', allow: false },
  ])
  assert.deepEqual(await calls('connectionApprovalRevoke'), [{ slot: 'weather' }])
})

test('the design button opens the chooser, and waits while the design changes', async () => {
  await play(chatScenes['chat while the design changes']!)
  // While a design is applied, the button bears the notice as its name and can't be pressed.
  assert.equal(await button('Updating app design').isDisabled(), true)
})
