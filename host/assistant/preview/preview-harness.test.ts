/*
 * Drives the preview tool against a local HTTP server whose page each test supplies. Most tests
 * call show, which stores the page, reloads the preview and returns the snapshot text; they take
 * refs from that text, act through the tool and check the answer or a later snapshot. The page,
 * the app's address, its state, its output and the preview itself are shared by the whole file, so
 * the tests depend on running one after another, and a test that changes the state or adds output
 * puts it back. The last test needs no page and checks the text comparison directly.
 */
import assert from 'node:assert/strict'
import { once } from 'node:events'
import type { RequestListener } from 'node:http'
import { after, test } from 'node:test'
import { until } from '../../../tests/support/until.ts'
import { toolResultText } from '../tools/guest-tool.ts'
import { imageDimensions } from '../tools/images/image-header.ts'
import { createPreviewTool, type PreviewArgs } from '../tools/preview-tool.ts'
import { toolCalls } from '../tools/testing/tool-calls.ts'
import { visibleTextChange } from './preview-text.ts'
import { openPreview, PATIENT_MS, refNamed } from './testing/open-preview.ts'

let html = ''
/**
 * Handed to the preview through a function, so a new value counts from the next time the preview
 * asks. The test of a stop uses this to point the preview at another server.
 */
let appUrl = ''
let sourceChangedAt = 0
const opened = openPreview(
  () => appUrl,
  async () => sourceChangedAt,
)
const { around, preview, diagnostics, limitCallsTo } = opened
after(() => opened[Symbol.asyncDispose]())

let state = 'live'
/**
 * The first entry is permanent. Tests that push more output cut the length back to 1, because
 * later tests expect "No soil" to be the last output.
 */
const output: { stream: string; text: string; at?: string }[] = [{ stream: 'stderr', text: 'No soil\n' }]
/** What else the app answers, by its path. */
let answers: Record<string, RequestListener> = {}
/**
 * A path without an answer of its own gets the current page, so a link to /other or an address
 * made with pushState also leads to something that loads.
 */
const app = await around.serve((request, response) => {
  const answer = answers[request.url ?? '']
  if (answer) return answer(request, response)
  response.setHeader('content-type', 'text/html; charset=utf-8').end(`<!doctype html>${html}`)
})
/**
 * The stub has just the two runtime functions given here, hence the cast. Both read the shared
 * variables when called, so a test can change the state between two calls.
 */
const calls = toolCalls([
  createPreviewTool({ preview, runtime: { status: () => ({ state }), logs: () => output } as never }),
])
const act = (args: PreviewArgs) => calls.answer('preview', args)
const failure = (args: PreviewArgs) => calls.failure('preview', args)

/** Starts the app anew with this page, and returns its first snapshot. */
async function show(page: string): Promise<string> {
  // Page and address have to be set before the reload, which loads them. Setting the address here
  // also undoes what a former test did to it.
  html = page
  appUrl = app.url
  await preview.reload()
  return act({})
}

// Has to come first, as it needs a preview for which show has not yet run. A call without an
// action counts as a snapshot, which the name in the failure message shows.
test('without a running app or a snapshot, an action says what is missing', async () => {
  assert.equal(await failure({}), 'preview.snapshot failed: Preview target URL is not allowed: ')
  state = 'crashed'
  assert.match(
    await failure({}),
    /the app's state is "crashed"\..*\n\nThe app's last output:\n\[stderr\] No soil$/,
  )
  state = 'live'
  assert.match(await failure({ action: 'click' }), /requires ref .* Coordinate clicks are not supported\.$/)
  // A ref is given here, so the check gets past the missing ref and stops at the empty map of
  // refs.
  assert.match(
    await failure({ action: 'fill', ref: 'e1' }),
    /preview.fill requires a fresh preview snapshot first\.$/,
  )
  assert.match(await failure({ action: 'press', key: ' ' }), /preview.press requires key\.$/)
  assert.equal(await act({ action: 'wait', ms: -5 }), 'Waited 0ms.')
})

test('of 300 buttons the first 120 visible ones are listed in reading order, beside a picture', async () => {
  const buttons = Array.from({ length: 300 }, (_, at) => {
    // Twenty buttons to a row: number 25, counted from 0, stands at left 250 and top 30. The last
    // one ends at 998 by 440, inside the view of 1024 by 768, so it is the limit of 120 and not
    // the view that cuts the list.
    const place = `left:${(at % 20) * 50}px;top:${Math.floor(at / 20) * 30}px`
    return `<button style="position:absolute;width:48px;height:20px;${place}">b${at + 1}</button>`
  })
  // Transparent, above the page, or folded away. These stand first in the source, so if one were
  // listed, the expected numbering from e1 would shift.
  const unseen = `<a href="#" style="opacity:0">faded</a><a href="#" style="position:absolute;top:-99px">above</a>
    <details><summary style="opacity:0">More</summary><button>folded</button></details>`
  // The buttons are written from b300 down to b1, so the expected order can come only from their
  // places on the page and not from the source.
  const snapshot = await show(unseen + buttons.toReversed().join(''))
  assert.deepEqual(
    [...snapshot.matchAll(/^- (e\d+ \w+ "\w+")/gm)].map(([, line]) => line),
    Array.from({ length: 120 }, (_, at) => `e${at + 1} button "b${at + 1}"`),
  )
  assert.match(snapshot, /"b120" .*\n…\(more elements; only the first 120 are listed\)\n/)
  assert.match(
    snapshot,
    /^Preview snapshot: 1024x768\nURL: http.*\n\nInteractive elements:\n- e1 button "b1" at x=0 y=0 w=48 h=20\n/,
  )
  const picture = (await calls.call('preview')).content.find((item) => item.type === 'image')!
  assert.deepEqual(imageDimensions(Buffer.from(picture.data, 'base64'), 'image/png'), {
    width: 1024,
    height: 768,
  })
})

test('a change of the source is looked at in a new page, unless the agent has used a sound page since', async () => {
  const snapshot = await show(
    '<button onclick="state.textContent = `is open`">Open</button><p id="state">is closed</p>',
  )
  const open = { action: 'click', ref: refNamed(snapshot, 'Open') } as const
  // Goes to preview.run directly in order to pass the time of the change that the caller wants to
  // see.
  const look = async (changedAt: number) => toolResultText(await preview.run({}, undefined, { changedAt }))
  // Stores the time for the preview and returns it, so that a test can also look with an older
  // time than the stored one.
  const change = () => {
    sourceChangedAt = Date.now()
    return sourceChangedAt
  }
  const changedAt = change()
  await act(open)
  assert.match(await look(changedAt), /is open/)
  // The source has changed again, but the look still names the earlier change, after which the
  // page was used, so the clicked state stays. The next look names a newer change and gets a new
  // page.
  change()
  assert.match(await look(changedAt), /is open/)
  assert.match(await look(change()), /is closed/)

  // From here on the page logs an error while it loads, so it is no longer sound.
  html += '<script>console.error(new Error(`No soil`))</script>'
  const mended = change()
  await look(mended)
  await act({ action: 'click', ref: refNamed(await look(mended), 'Open') })
  assert.match(await look(mended), /is open/)
  // The same steps as in the first half, a change and then a click, but now the look gets a new
  // page: use of a page with an error does not keep it.
  const mendedAgain = change()
  await act(open)
  assert.match(await look(mendedAgain), /is closed/)
})

test('every kind of field is filled as a person would, and a password is never shown', async () => {
  // The awkward cases are deliberate: an id with a colon, which a CSS selector would need escaped,
  // a label by aria-labelledby, an option whose value differs from its text, and a password type
  // in capitals.
  const snapshot = await show(`
    <form onsubmit="result.textContent = new URLSearchParams(new FormData(this)); return false">
      <p><label for="a:b">Name</label><input id="a:b" name="name" value="old">
      <p><input placeholder="Count" name="count" type="number" value="7">
      <p><label><input type="checkbox" name="wet" checked> Watered</label>
      <p><span id="room">Room</span><select aria-labelledby="room" name="room"><option>Hall<option value="k">Kitchen</select>
      <p><input aria-label="Day" type="date" name="day">
      <p><input aria-label="Sum" readonly><select aria-label="Fixed" disabled><option>5</select>
      <p><input title="Photo" type="file"><button aria-disabled="true">Save</button>
    </form>
    <p><input type="PASSWORD"><div contenteditable aria-label="Notes">old notes</div><p id="result">`)
  const fill = (name: string, text: string) => ({
    action: 'fill' as const,
    ref: refNamed(snapshot, name),
    text,
  })
  // Name stands last so that the focus ends there. The type action then adds "s" to "Fern", and
  // Enter sends the form from that field.
  const fields = {
    Count: '',
    Watered: 'no',
    Room: 'Kitchen',
    Day: '2026-03-01',
    Notes: 'new notes',
    Name: 'Fern',
  }
  // The password field has no name, so refNamed cannot find it. The pattern looks for a textbox
  // line without a quoted name.
  await act({ action: 'fill', ref: /- (e\d+) textbox at/.exec(snapshot)![1], text: 'hunter2' })
  for (const [name, text] of Object.entries(fields)) await act(fill(name, text))
  await act({ ...fill('Name', 's'), action: 'type' })
  // The sent form proves what the fields really hold: count is empty, room has the option's value
  // k and not its text, and wet is absent because browsers do not send an unticked checkbox.
  assert.equal(
    await act({ action: 'press', key: 'Enter' }),
    'Pressed Enter.\nVisible text changed. New text: name=Ferns&count=&room=k&day=2026-03-01',
  )
  assert.match(await failure(fill('Room', 'Attic')), /No select option matched "Attic"$/)
  assert.match(await failure(fill('Day', 'tomorrow')), /date input does not take "tomorrow"/)
  assert.match(await failure(fill('Photo', 'a.png')), /cannot choose files/)
  for (const name of ['Sum', 'Fixed']) assert.match(await failure(fill(name, '5')), /disabled or read-only/)

  const filled = await act({})
  // A textbox must not be given a checked mark, and an option that is not chosen must not appear
  // as text of the page.
  assert.doesNotMatch(filled, /^- .*textbox.*checked\]|^Hall$/m)
  assert.match(filled, /textbox "Name" .* value="Ferns"\n/)
  assert.match(filled, /checkbox "Watered" \[unchecked\]/)
  assert.match(filled, /button "Save" \[disabled\]/)
  assert.match(filled, /^new notes$/m)
  assert.doesNotMatch(filled, /hunter2|old notes/)
})

// The list appears three times, once in a hidden paragraph that must add nothing. The plain list
// items use the same words as the options, so dropping unchosen options by their words alone would
// also remove "Dry" from the items.
test('a drop-down shows what is chosen in it, and the same words elsewhere stay', async () => {
  const list = '<select><option>Dry<option selected>Wet</select>'
  const snapshot = await show(`<p hidden>${list}</p><ul><li>Dry<li>Wet</ul>Fern ${list}<p>Moss ${list}`)
  assert.match(snapshot, /Visible text:\nDry\nWet\nFern \nWet\n+Moss \nWet$/)
})

// The label has text but lies 20000 pixels above the view. The page must still count as blank,
// because that is when the app's last output is added to explain it.
test('a page counts as blank when a crash has left only a label that a chart had measured', async () => {
  const snapshot = await show('<main></main><span style="position:absolute;top:-20000px">0</span>')
  assert.match(snapshot, /\n\(no visible text\)\nThe app's last output:\n\[stderr\] No soil$/)
})

test('a form that the browser refuses to send says why', async () => {
  const snapshot = await show(`<form onsubmit="result.textContent = 'Saved'; return false">
    <input aria-label="Room"><input aria-label="Name" required><button>Save</button></form><p id="result">`)
  const save = { action: 'click' as const, ref: refNamed(snapshot, 'Save') }
  // The sentence after the name is the browser's own message for a required field, so it depends
  // on the browser's language. The form's submit handler does not run in this case.
  const refusal = 'Visible text changed. New text: Name: Please fill out this field.'
  assert.equal(await act(save), `Clicked e3.\n${refusal}`)
  await act({ action: 'fill', ref: refNamed(snapshot, 'Name'), text: 'Fern' })
  assert.equal(await act(save), 'Clicked e3.\nVisible text changed. New text: Saved')
})

test('controls inside web components, and drawn checkboxes, can be used, and what components show is told', async () => {
  // A template with shadowrootmode becomes a shadow root while the browser parses a served page,
  // so these components need no script.
  const inside = (content: string) => `<template shadowrootmode="open">${content}</template>`
  const snapshot = await show(`
    <x-field oninput="result.textContent = this.shadowRoot.lastChild.value">${inside('<label for="i">Name</label><input id="i">')}</x-field>
    <x-button onclick="result.append(' saved')">${inside('<button><slot></slot></button>')}Save</x-button>
    <label><input type="checkbox" style="opacity:0" onchange="result.append(' watered')">Watered</label>
    <p><input id="fed" type="checkbox" style="width:1px;clip-path:inset(50%)" onchange="result.append(' fed')">
    <label for="fed">Fed</label><p id="result">`)
  // The fill has to come first: its input handler sets the whole text of the result, which would
  // wipe out the words that the clicks append.
  await act({ action: 'fill', ref: refNamed(snapshot, 'Name'), text: 'Fern' })
  for (const name of ['Watered', 'Fed', 'Save']) await act({ action: 'click', ref: refNamed(snapshot, name) })
  assert.match(await act({}), /Fern watered fed saved\nName$/)
})

test('what lies behind an open dialog is neither listed nor clicked, and the list that it opens is', async () => {
  // Runs once with a native modal dialog and once with a plain div that has the dialog role and an
  // overlay, as these block the page in different ways.
  for (const dialog of ['<dialog id="dialog">', '<div id="dialog" role="dialog" hidden>']) {
    const overlay = dialog.includes('div')
      ? '<div id="overlay" hidden style="position:fixed;inset:0">'
      : '<p id="overlay">'
    const snapshot =
      await show(`<button onclick="open_()">Open</button><a href="#">Slot</a>${overlay}</p></div>
      ${dialog}<button>Book</button><button onclick="list.hidden = false">Choose</button></div></dialog>
      <ul id="list" hidden popover="manual" role="listbox"><li role="option">Monday</ul>
      <style>#dialog, #list { position: fixed; inset: auto; top: 99px; z-index: 1 } #list { top: 300px }</style>
      <script>open_ = () => { overlay.hidden = dialog.hidden = false; dialog.showModal?.(); list.hidden = false; list.showPopover() }</script>`)
    await act({ action: 'click', ref: refNamed(snapshot, 'Open') })
    // The link still has its ref from the first snapshot, so the refusal comes from the dialog
    // that covers it and not from an unknown ref.
    assert.match(
      await failure({ action: 'click', ref: refNamed(snapshot, 'Slot') }),
      /A dialog lies over this element/,
    )
    const names = [...(await act({})).matchAll(/^- e\d+ (?:button|link|option) "(\w+)"/gm)].map(
      ([, name]) => name,
    )
    // The list stands outside both dialogs. Over the div it can be used, so Monday is listed;
    // showModal makes everything outside the native dialog inert, the list included.
    assert.deepEqual(names, dialog.includes('div') ? ['Book', 'Choose', 'Monday'] : ['Book', 'Choose'])
  }
})

// Book belongs to the page and is shown through the slot, while Close lives in the shadow root. A
// search of the dialog's own descendants alone would miss Book.
test('a dialog inside a web component counts too, with what the page puts into it', async () => {
  const snapshot = await show(`<button onclick="shown.showModal()">Open</button><a href="#">Slot</a>
    <x-dialog><button>Book</button></x-dialog>
    <script>customElements.define('x-dialog', class extends HTMLElement {
      constructor() {
        super()
        this.attachShadow({ mode: 'open' }).innerHTML = '<dialog><slot></slot><button>Close</button></dialog>'
        window.shown = this.shadowRoot.querySelector('dialog')
      }
    })</script>`)
  await act({ action: 'click', ref: refNamed(snapshot, 'Open') })
  assert.match(
    await failure({ action: 'click', ref: refNamed(snapshot, 'Slot') }),
    /A dialog lies over this element/,
  )
  const names = [...(await act({})).matchAll(/^- e\d+ (?:button|link) "(\w+)"/gm)].map(([, name]) => name)
  assert.deepEqual(names, ['Book', 'Close'])
})

test('a fresh page is looked at when it has its data, and again when its server had to bundle anew', async () => {
  const later =
    (text: string, ms: number): RequestListener =>
    (_, response) =>
      void setTimeout(() => response.end(text), ms)
  let bundled = false
  // The two texts are fetched one after the other, about 800 ms in all, so the page is briefly
  // idle between them. The event stream stays open, so waiting until no request is left would not
  // end.
  answers = {
    '/plants': later('Fern', 400),
    '/days': later('Monday', 400),
    '/events': (_, response) => void response.setHeader('content-type', 'text/event-stream').write(':\n\n'),
    '/package.js': (_, response) => {
      // The first request gets a 504, which makes the import fail and keeps the whole module from
      // running. The page can show its text only after another load, when the answer is 200.
      response
        .writeHead(bundled ? 200 : 504, { 'content-type': 'text/javascript' })
        .end('export default "Plants "')
      bundled = true
    },
  }
  const snapshot = await show(`<body><script type="module">
    import title from '/package.js'
    new EventSource('/events')
    const text = (path) => fetch(path).then((answer) => answer.text())
    document.body.append(title, await text('/plants'), ' ', await text('/days'))
    more.onclick = async () => document.body.append(' ', await text('/days'))</script><button id="more">More</button>`)
  assert.match(snapshot, /Plants Fern Monday$/)
  await act({ action: 'click', ref: refNamed(snapshot, 'More') })
  // The answer to this click takes 400 ms, longer than the 100 ms pause after an action, so the
  // text is looked for in the next snapshot.
  assert.match(await act({}), /Fern Monday Monday$/)
})

// The bar grows to 300 pixels within 900 ms, so a picture taken after 450 ms would show half of
// it. The second picture is taken after a further second, when the bar is complete, and equality
// proves that the first was complete too.
test('a picture shows a chart that has drawn itself, not its beginning', async () => {
  const snapshot =
    await show(`<button onclick="began = performance.now(); draw()">Draw</button><canvas id="chart"></canvas>
    <script>function draw() {
      const part = Math.min(1, (performance.now() - began) / 900)
      chart.getContext('2d').fillRect(0, 0, 300 * part, 99)
      if (part < 1) requestAnimationFrame(draw)
    }</script>`)
  await act({ action: 'click', ref: refNamed(snapshot, 'Draw') })
  const picture = async () =>
    (await calls.call('preview')).content.find((item) => item.type === 'image')!.data
  const first = await picture()
  await act({ action: 'wait', ms: 1000 })
  assert.equal(first, await picture())
})

test('an error that only a click causes is told, with the line in the source that the server prints later', async () => {
  const snapshot = await show(`<button onclick="fetch('/error'); null.steps">Cook</button>
    <button onclick="Promise.reject(new Error('No salt'))">Salt</button>`)
  const printed = "TypeError: Cannot read properties of null (reading 'steps')"
  // The request is answered at once but the line in the source is printed 600 ms later, well after
  // the pause that follows a click. The tool's answer has to include it all the same.
  answers['/error'] = (_request, response) => {
    response.end()
    setTimeout(() => {
      output.push({
        stream: 'stderr',
        text: `${printed}\n > src/App.tsx:3:5\n`,
        at: new Date().toISOString(),
      })
    }, 600)
  }
  const click = (name: string) => act({ action: 'click', ref: refNamed(snapshot, name) })
  // The older "No soil" entry must not be repeated here, since the click did not cause it.
  assert.equal(
    await click('Cook'),
    [
      `Clicked e1.\nVisible text did not change.\nUncaught in the page: ${printed}`,
      `The app's last output:\n[stderr] ${printed}\n > src/App.tsx:3:5`,
    ].join('\n'),
  )
  output.length = 1
  // A rejected promise without a handler counts as an error of the page too. The pattern ends with
  // the error, so no app output may follow when the server has printed nothing new.
  assert.match(await click('Salt'), /\nUncaught in the page: Error: No salt$/)
  // Also clears the paths that the test of a fresh page has left behind.
  answers = {}
})

test('what a page prints before it is loaded anew with a new package is not told', async () => {
  await show('<p>Fern')
  // The time lies 300 ms ahead, so both lines are dated after the page was loaded and cannot be
  // passed over merely as old output.
  const at = new Date(Date.now() + 300).toISOString()
  for (const text of ['optimized dependencies changed. reloading\n', 'Invalid hook call\n'])
    output.push({ stream: 'stderr', text, at })
  assert.match(await act({}), /Visible text:\nFern$/)
  output.length = 1
})

test('what an action opens can be used without another snapshot', async () => {
  const snapshot = await show(`<button onclick="adding.hidden = false">Add</button>
    <form id="adding" hidden onsubmit="return false"><input aria-label="Plant"><button>Save</button></form>`)
  const opened = await act({ action: 'click', ref: refNamed(snapshot, 'Add') })
  assert.match(
    opened,
    /\nNew or renamed interactive elements:\n- e2 textbox "Plant" at .*\n- e3 button "Save" at .*$/,
  )
  // Works because the click has added e2 to the known refs; no snapshot was taken in between.
  assert.equal(
    await act({ action: 'fill', ref: 'e2', text: 'Fern' }),
    'Filled e2.\nVisible text did not change.',
  )
  // e1 comes from the first snapshot and is still valid after the additions. Nothing is listed
  // this time, as the form's controls are already known by these names.
  assert.equal(await act({ action: 'click', ref: 'e1' }), 'Clicked e1.\nVisible text did not change.')
})

test('a control that an action gives another purpose is listed with its ref', async () => {
  const snapshot =
    await show(`<button onclick="this.textContent = 'Delete it'; keep.textContent = 'Keep it'">Delete</button>
    <button id="keep">Edit</button><button>Add</button><input>`)
  // The pattern ends after e2, so the Add button and the nameless field, which have not changed,
  // must not be listed.
  assert.match(
    await act({ action: 'click', ref: refNamed(snapshot, 'Delete') }),
    /\nNew or renamed interactive elements:\n- e1 button "Delete it" at .*\n- e2 button "Keep it" at .*$/,
  )
  // What is typed into a field without a label is no new name.
  assert.equal(
    await act({ action: 'fill', ref: 'e4', text: 'Fern' }),
    'Filled e4.\nVisible text did not change.',
  )
})

test('a scroll moves the panel in the middle of the view, else the page', async () => {
  const report = `<p id="result" style="position:fixed">`
  // The panel is 700 pixels high in a view of 768, so it covers the middle. The page could scroll
  // as well, which shows that the panel is preferred.
  await show(`<body style="height:9000px;margin:0" onscroll="result.textContent = 'page at ' + scrollY">${report}</p>
    <div style="height:700px;overflow-y:auto" onscroll="result.textContent = 'panel at ' + this.scrollTop">
    <div style="height:20000px"></div></div>`)
  const scrolled = async (args: PreviewArgs, message: string, shown: string) => {
    // Just the first line is compared, because what follows depends on whether the scroll event
    // has already written its text. The snapshots are repeated until that text is there.
    assert.equal((await act({ action: 'scroll', ...args })).split('\n')[0], message)
    await until(shown, async () => (await act({})).endsWith(shown))
  }
  await scrolled({ amount: 9000 }, 'Scrolled down by 5000.', 'panel at 5000')
  // An amount of 0 is raised to 1, so the panel goes from 5000 to 4999.
  await scrolled({ direction: 'up', amount: 0 }, 'Scrolled up by 1.', 'panel at 4999')
  await show(`<body style="height:9000px" onscroll="result.textContent = 'page at ' + scrollY">${report}`)
  await scrolled({}, 'Scrolled down by 600.', 'page at 600')
})

test('a ref ends with its element, and with every navigation', async () => {
  const page = `<button onclick="this.remove()">Remove</button><button>Idle</button>
    <button onclick="history.pushState(0, '', '/routed')">Route</button><a href="/other">Leave</a>`
  const snapshot = await show(page)
  // The refs come from the first snapshot but also fit after a later show of the same page, as the
  // same elements are numbered in the same order.
  const click = (name: string) => ({ action: 'click' as const, ref: refNamed(snapshot, name) })
  assert.equal(await act(click('Idle')), 'Clicked e2.\nVisible text did not change.')
  await act(click('Remove'))
  // The ref is still in the map, so the host lets it pass, and the refusal comes when the element
  // is looked for in the page. A ref that was not given out, such as e9 below, fails earlier.
  assert.equal(
    await failure(click('Remove')),
    'preview.click failed: Preview ref is stale; take a new snapshot.',
  )
  assert.match(
    await failure({ action: 'click', ref: 'e9' }),
    /Unknown preview ref "e9"; take a new snapshot\.$/,
  )
  // Route changes the address without loading a page and Leave loads one; both must clear the
  // refs. The click is repeated because the navigation may reach the host after the answer to the
  // link.
  for (const link of ['Route', 'Leave']) {
    await show(page)
    await act(click(link))
    await until('the old ref is refused', async () =>
      /requires a fresh preview snapshot first/.test(toolResultText(await preview.run(click('Idle')))),
    )
  }
})

test('the page reaches no other port and no private address, and each attempt is recorded', async () => {
  const [other, socket] = await Promise.all([around.serve(() => {}), around.serve(() => {})])
  let connections = 0
  // Counts connections and not requests, so that the final zero proves the attempts were stopped
  // before they reached the other servers.
  for (const { server } of [other, socket]) server.on('connection', () => connections++)
  const snapshot =
    await show(`<a href="${other.url}away">Away</a><a href="/file" download>Download</a><script>
    fetch('${other.url}'); fetch('http://192.168.1.10/'); new WebSocket('${socket.url.replace('http', 'ws')}')</script>`)
  for (const name of ['Away', 'Download']) await act({ action: 'click', ref: refNamed(snapshot, name) })
  const expected = [
    `Blocked browser request to ${new URL(other.url).origin}`,
    'Blocked browser request to http://192.168.1.10',
    `Blocked browser request to ws://${new URL(socket.url).host}`,
    `Blocked preview navigation outside workspace: ${other.url}away`,
    `Blocked browser download from ${new URL(app.url).origin}`,
  ]
  // The records are awaited before the connections are counted, as they show that all five
  // attempts have been made.
  for (const message of expected) {
    await until(message, () => diagnostics.recent(50).some((record) => record.message === message))
  }
  assert.equal(connections, 0)
})

test('a page that lies or hangs costs an error, and the mended app shows', async () => {
  // The page replaces a built-in method, which alters the coordinates that the snapshot script
  // reports. The host must refuse such an answer instead of passing it on.
  await show('<button onclick="DOMRect.prototype.toJSON = () => ({})">Lie</button>')
  await act({ action: 'click', ref: 'e1' })
  assert.equal(await failure({}), 'preview.snapshot failed: Preview returned an invalid coordinate')

  await show('<script>onkeydown = () => { for (;;); }</script>')
  // The short limit makes the endless loop fail after a second. It is shared with the other tests,
  // so the patient limit is put back once the hanging page has been replaced.
  limitCallsTo(1000)
  await until('a call that hangs', async () =>
    /timed out$/.test(toolResultText(await preview.run({ action: 'press', key: 'a' }))),
  )
  await preview.reload()
  limitCallsTo(PATIENT_MS)
  assert.match(await show('Mended'), /Mended$/)
})

test('a stop does not wait for an app that does not answer', async () => {
  const silent = await around.serve(() => {})
  appUrl = silent.url
  // Not awaited yet: the stop must come while the page is loading, so the test first waits until
  // the request has reached the silent server.
  const stopped = failure({})
  await once(silent.server, 'request')
  await calls.boundary.stop()
  assert.match(await stopped, /aborted/)
  // The stop has ended the former run, so a new signal is needed before later tests can call the
  // tool.
  calls.boundary.begin(new AbortController().signal)
  await preview.reset()
})

test('a reset gives a window that remembers nothing', async () => {
  const page =
    '<body onload="document.body.append(localStorage.visits = 1 + Number(localStorage.visits ?? 0))">'
  await show(page)
  // A reload keeps the storage, so the count goes from 1 to 2. After the reset it starts at 1
  // again.
  assert.match(await show(page), /\n2$/)
  await preview.reset()
  assert.match(await act({}), /\n1$/)
})

test('a change of text is told by its first new sentences and lines', () => {
  // Differences in white space alone are no change.
  assert.equal(visibleTextChange('a  b', 'a\nb '), 'Visible text did not change.')
  // Text that has merely gone is reported as a change, but there is nothing new to quote.
  assert.equal(visibleTextChange('One. Two.', 'Two.'), 'Visible text changed.')
  // Moss, A!, B? and C. are new, and the answer stops after three of them.
  assert.equal(
    visibleTextChange('Plants\nFern', 'Plants\nFern\nMoss\nA! B? C.'),
    'Visible text changed. New text: Moss | A! | B?',
  )
})
