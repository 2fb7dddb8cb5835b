/*
 * Drives the assistant's tools end to end in one guest that is opened once for all tests and
 * disposed of after the last. The tests share its app folder, its server and its preview, so
 * files, links and running state that one leaves behind are there for the next. The order
 * therefore counts, above all for the app: it starts with no output, crashes, is rebuilt and only
 * then looked at in the preview. Web pages come from a site served inside the closed world, and
 * some files are laid or checked from the host side to compare both views of a folder.
 */
import assert from 'node:assert/strict'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, describe, test } from 'node:test'
import photon from '@silvia-odwyer/photon-node'
import { enterClosedWorld } from '../../../tests/support/closed-world.ts'
import { until } from '../../../tests/support/until.ts'
import { refNamed } from '../preview/testing/open-preview.ts'
import { toolResultText } from './guest-tool.ts'
import { openToolsInGuest } from './testing/tools-in-guest.ts'

/**
 * The world is entered before the tools are opened, and it later serves the site that web_fetch
 * reads.
 */
const world = await enterClosedWorld()
const tools = await openToolsInGuest({ template: true })
after(() => tools[Symbol.asyncDispose]())
const { answer, failure, call, boundary } = tools
/**
 * The host's path of a file that the guest sees under /workspace. Bytes can be laid or compared
 * with it without passing through the tools under test.
 */
const onHost = (path: string) => join(tools.app.paths.sourceDir, path)

describe('files', () => {
  test('a file is written with its folders, edited and read back', async () => {
    const path = 'notes/deep/a.txt'
    // The size is counted in bytes, not characters: é takes 2, the space 1, token=abcd 10 and the
    // line end 2, which makes 15 for 14 characters.
    assert.equal(
      await answer('write', { path, content: 'é token=abcd\r\n' }),
      `Successfully wrote 15 bytes to /workspace/${path}`,
    )
    // The new text has a bare line feed, while the file ends its lines with CRLF. The read below
    // expects the edit to have taken over the file's own line ending.
    const edits = [{ oldText: 'é', newText: 'a\nb' }]
    // A leading @ on the path is dropped, so that the edit reaches the same file.
    assert.equal(
      await answer('edit', { path: `@${path}`, edits }),
      `Successfully replaced 1 block(s) in /workspace/${path}.`,
    )
    assert.equal(await answer('read', { path }), 'a\r\nb token=abcd\r\n')
    assert.equal(
      await failure('read', { path: 'notes' }),
      '/workspace/notes is a folder. List it with bash (ls /workspace/notes).',
    )
  })

  test('simultaneous edits of one file all take effect, also beside one that fails', async () => {
    await answer('write', { path: 'letters', content: 'abcdef' })
    // Goes through `call`, not `answer`, because one of the edits is meant to fail and must not
    // reject the whole Promise.all.
    const edit = (oldText: string) =>
      call('edit', { path: 'letters', edits: [{ oldText, newText: oldText.toUpperCase() }] })
    // Seven edits start at once, and the one for x finds nothing to replace. Were two of them to
    // read the same old content, the later write would undo the earlier and a letter would stay
    // small.
    await Promise.all([...'abcxdef'].map(edit))
    assert.equal(await answer('read', { path: 'letters' }), 'ABCDEF')
  })

  test('a file that is not UTF-8 is not edited', async () => {
    // In latin1 é is the single byte e9, which is no valid UTF-8 before a space. An edit that
    // decoded and rewrote the text would replace that byte for good.
    const bytes = Buffer.from('café au lait', 'latin1')
    writeFileSync(onHost('latin.txt'), bytes)
    assert.match(
      await failure('edit', { path: 'latin.txt', edits: [{ oldText: 'lait', newText: 'x' }] }),
      /not UTF-8/,
    )
    // Compares bytes, since a comparison of decoded text could miss a changed byte.
    assert.deepEqual(readFileSync(onHost('latin.txt')), bytes)
  })

  test('no path and no link leads out of the app', async () => {
    await answer('bash', { command: 'ln -s /etc/passwd linked' })
    // The paths leave the app in different ways: absolute, behind an @, by climbing up, through a
    // link that itself lies inside, and by the host's name for a file that the app does have.
    for (const path of ['/etc/passwd', '@/etc/passwd', '../etc/passwd', 'linked', onHost('APP.md')]) {
      assert.equal(await failure('read', { path }), 'Guest filesystem access denied', path)
    }
    assert.match(
      await failure('write', { path: '/opt/quorlin/app-sync/store.mjs', content: '' }),
      /access denied/,
    )
    // The folder is shared with the tests that follow, so the link must not stay.
    await answer('bash', { command: 'rm linked' })
  })

  test('a picture is read as a picture', async () => {
    // The name says nothing of a picture, so the type has to come from the bytes. At 4000 pixels
    // the width is twice the longest side that is sent, hence 2000x4.
    writeFileSync(
      onHost('wide.bin'),
      new photon.PhotonImage(new Uint8Array(4000 * 8 * 4), 4000, 8).get_bytes(),
    )
    const result = await call('read', { path: 'wide.bin' })
    assert.equal(toolResultText(result), 'Read image file [image/png], 4000x8 shown at 2000x4')
    assert.equal(result.content[1]?.type, 'image')
  })
})

describe('bash', () => {
  test('a command runs in the app, with the programs that the model is told of', async () => {
    assert.equal(
      await answer('bash', { command: 'pwd; fdfind ^api.mjs; rg -c /api/health api.mjs' }),
      '/workspace\napi.mjs\n1\n',
    )
    // A second api.mjs now lies in node_modules, yet each of the two searches still lists just the
    // one at the top.
    assert.equal(
      await answer('bash', {
        command: 'mkdir -p node_modules/x; cp api.mjs node_modules/x; fdfind ^api; rg --files -g api.mjs',
      }),
      'api.mjs\napi.mjs\n',
    )
    // 600 seconds is the longest timeout that is accepted; 601 is refused further down. A command
    // that prints nothing still gives the model a text.
    assert.equal(await answer('bash', { command: 'true', timeout: 600 }), '(no output)')
    // Of 3000 lines the last 2000 are kept, so the output begins at 1001.
    assert.match(
      await answer('bash', { command: 'seq 3000' }),
      /^1001\n.*\n3000\n\n\[Output truncated: showing the final 2000 lines/s,
    )
    // The command itself is 100,000 characters long, nearly all of it a shell comment, and must
    // still reach the shell whole.
    assert.equal(await answer('bash', { command: 'echo long #'.padEnd(100_000, 'x') }), 'long\n')
  })

  test('a failing command shows its last output and why it failed', async () => {
    // Everything goes to stderr, which has to be shown like stdout. The note on the cut stands
    // between the last output and the exit code, so that the reason for the failure comes last.
    const failed = await failure('bash', { command: 'seq 9000 >&2; echo see /tmp/log >&2; exit 3' })
    assert.match(failed, /\n9000\nsee \/tmp\/log\n\n\[Output truncated.*\]\n\nCommand exited with code 3$/)
    assert.equal(
      await failure('bash', { command: 'sleep 600', timeout: 0.2 }),
      'Command timed out after 0.2 seconds',
    )
    // `yes` prints without end, so the call can return only if the amount of output ends it. The
    // reason stands on the last line.
    assert.match(await failure('bash', { command: 'yes' }), /Command output[^\n]*$/)
    // Zero, a negative number and one second over the limit are refused before they can count as a
    // timeout.
    for (const timeout of [0, -1, 601])
      assert.match(await failure('bash', { command: 'true', timeout }), /^Invalid timeout/)
  })

  test('neither a stopped command nor a finished one leaves a process behind', async () => {
    // A command that leaves a process in the background counts as failed, and the message points
    // to the app runtime as the way to keep something running.
    assert.match(
      await failure('bash', { command: 'nohup sleep 4242 >/dev/null 2>&1 &' }),
      /through the app runtime/,
    )
    // Not awaited here, because the stop has to arrive while the command runs. The file it touches
    // is the sign, seen from the host, that it has begun.
    const stopped = failure('bash', { command: 'touch begun; sleep 4242' })
    await until('the command runs', () => existsSync(onHost('begun')))
    await boundary.stop()
    assert.equal(await stopped, 'Command aborted')
    // After the stop a fresh signal is needed, or the calls that follow would have none to run
    // under.
    boundary.begin(new AbortController().signal)
    // Looks through the names of all processes in the guest, so a sleep left by the timed-out
    // command above would show as well. With no match rg prints nothing and fails, which `|| true`
    // turns into an empty success.
    assert.equal(
      await answer('bash', { command: "cat /proc/[0-9]*/comm 2>/dev/null | rg -c '^sleep' || true" }),
      '(no output)',
    )
  })
})

describe('web_fetch', () => {
  // Gathers what trips a simple converter: a tag inside a script, a bare <, list items and table
  // cells left open, links with no text or no web address, and character references that do not
  // exist.
  const article = `<!DOCTYPE html><html><head><title> Ferns &amp;\n moss </title><style>p {}</style></head>
    <body><header><h2>Care</h2></header><!-- <p>no</p> --><script>let a = '<p>'</script>
    <p>1 < 2 &ndash; <a class="x" href="../light?a=1&amp;b=2">Light</a>, <a href="#top">top</a>,
    <a href='mailto:a@b.example'>mail</a><a href="/empty"> </a>&#x1F33F;&#99999999;&nope;</p>
    <ul><li>One<li>Two</ul><table><tr><th>A<td>B</table>`
  // A null type sends no content-type header at all, so ferns has to be recognised as HTML without
  // one.
  const pages: Record<string, [status: number, type: string | null, body: string | Buffer]> = {
    '/plants/ferns': [200, null, article],
    '/long': [200, 'text/plain', `${'a '.repeat(20_000)}${'b '.repeat(20_000)}${'c '.repeat(5000)}`],
    '/huge': [200, 'text/plain', 'x '.repeat(2 * 1024 ** 2)],
    '/latin': [200, 'text/plain; charset=ISO-8859-1', Buffer.from('café', 'latin1')],
    '/odd': [200, 'application/json; charset=nonsense', '"café"'],
    '/logo': [200, 'image/png', 'png'],
    '/gone': [404, 'text/plain', 'n'.repeat(5000)],
  }
  // A path that is not in the table redirects to the ferns page, with a code in the query that
  // must not reach the model.
  const site = world.serveToGuests('pages.example', (request, response) => {
    const page = pages[request.url!.split('?')[0]!]
    if (!page) return void response.writeHead(302, { location: '/plants/ferns?code=abcd1234' }).end()
    const [status, type, body] = page
    response.writeHead(status, type ? { 'content-type': type } : {}).end(body)
  })
  const fetched = (path: string, start?: number) => answer('web_fetch', { url: site + path, start })

  test('HTML comes as readable text, under its final and redacted address', async () => {
    // /moved is not in the table, so this follows the redirect. The link ../light is resolved
    // against /plants/ferns, the final address, and gives /light; links within the page, to mail
    // or without text lose their address. A reference beyond the last Unicode character stays as
    // written.
    assert.equal(
      await fetched('/moved'),
      `URL: ${site}/plants/ferns?code=[redacted]\nStatus: 200\nTitle: Ferns & moss\n\n## Care\n\n` +
        `1 < 2 – Light (${site}/light?a=1&b=2), top,\nmail 🌿&#99999999;&nope;\n\n- One\n- Two\n\n| A | B`,
    )
    assert.match(await fetched('/latin'), /\n\ncafé$/)
    // A charset that nobody knows does not fail the read; the body is taken as UTF-8.
    assert.match(await fetched('/odd'), /\n\n"café"$/)
  })

  test('a long page comes in parts', async () => {
    const header = `URL: ${site}/long\nStatus: 200 · text/plain\n`
    // The page has 40,000 characters of a, 40,000 of b and 10,000 of c, 90,000 in all. The first
    // part is thus exactly the a's, and its hint names the start of the next.
    assert.equal(
      await fetched('/long'),
      `${header}[Characters 0–40000 of 90000; call web_fetch with start: 40000 for more.]\n\n${'a '.repeat(20_000)}`,
    )
    // The last part holds the remaining 10,000 characters and gives no hint to go on.
    assert.equal(
      await fetched('/long', 80_000),
      `${header}[Characters 80000–90000 of 90000]\n\n${'c '.repeat(5000)}`,
    )
    // A start right at the end is an answer, not a failure, so a model that pages once too often
    // learns that it is done.
    assert.equal(await fetched('/long', 90_000), `${header}\nNo more content after character 90000.`)
    // The body has about 4 million characters, of which 200,000 are kept. The total in the header
    // counts the kept ones, so a separate line says that the page went on.
    assert.match(
      await fetched('/huge'),
      /of 200000;.*\n\[The page is very long; only its beginning was read\.\]\n/,
    )
  })

  test('what cannot be read says why, and this computer is out of reach', async () => {
    // Listens on the host's own address, where a guest must find nothing to connect to.
    const local = await tools.around.serve((_request, response) => response.end('private'))
    // The text of an error page is cut to 2000 of its 5000 characters. The address that begins
    // with dashes must be judged as a URL and not be taken for an option.
    const cases: [string, RegExp][] = [
      [`${site}/logo`, /image\/png\n\nThis is not a text page/],
      [`${site}/gone`, /Status: 404 · text\/plain\n\nn{2000}$/],
      ['--require=/workspace/api.mjs', /^The URL is not valid\.$/],
      ['file:///etc/passwd', /^Only http and https URLs are supported\.$/],
      [local.url, /^Could not load the page \(ECONNREFUSED\)\.$/],
    ]
    for (const [url, text] of cases) assert.match(await failure('web_fetch', { url }), text)
  })
})

describe('the app', () => {
  // The form is 3000 pixels high, so that a scroll can move its fields out of view. It keeps its
  // values after sending, which the second entry below builds on.
  const page = `import { useState } from 'react'
    import { useRecords } from '../quorlin/sync/client.js'
    import { Button } from './components/ui/button'

    export function App() {
      const { data: plants } = useRecords('plants')
      const [name, setName] = useState('')
      const [day, setDay] = useState('')
      const add = (event) => {
        event.preventDefault()
        fetch('/api/plants', { method: 'POST', body: JSON.stringify({ name, day }) })
      }
      return (
        <form onSubmit={add} className="h-[3000px]">
          <input aria-label="Name" value={name} onChange={(event) => setName(event.target.value)} />
          <input aria-label="Day" type="date" value={day} onChange={(event) => setDay(event.target.value)} />
          <Button>Add</Button>
          {plants.map((plant) => <p key={plant.id}>{plant.name} since {plant.day}</p>)}
        </form>
      )
    }`
  const api = `import { syncStore } from './quorlin/sync/server.mjs'
    export const routes = {
      'GET /api/health': () => ({}),
      'POST /api/plants': async (request) => syncStore.create('plants', await request.json()),
    }`
  // Records arrive some time after the click, so the preview is asked again until the text is
  // there. The result is the snapshot itself, whose refs the caller can use.
  const shows = (text: string) =>
    until(text, async () => {
      const snapshot = toolResultText(await call('preview'))
      return snapshot.includes(text) && snapshot
    })

  test('a server that cannot start is reported, with its output', async () => {
    // Holds only while nothing has started the app yet, which is why this test comes first.
    assert.equal(await answer('app_runtime', { action: 'logs' }), 'No app output yet.')
    // `soil` is declared nowhere, so the module throws while it loads and the server never gets to
    // listen.
    await answer('write', { path: 'api.mjs', content: 'export const routes = soil' })
    assert.match(
      await failure('app_runtime', { action: 'start' }),
      /^app_runtime\.start failed: .*last output:\n.*soil is not defined/s,
    )
    // The preview reports the crash with its cause instead of showing an empty page.
    assert.match(await failure('preview'), /state is "crashed".*soil is not defined/s)
    assert.equal(JSON.parse(await answer('app_runtime', { action: 'status' })).state, 'crashed')
    assert.match(
      await answer('app_runtime', { action: 'logs' }),
      /\[stderr\] file:\/\/\/workspace\/api\.mjs:1\n.*soil is not defined/s,
    )
  })

  test('the agent builds on the template, restarts it and uses what it built', async () => {
    await answer('write', { path: 'src/App.tsx', content: page })
    await answer('write', { path: 'api.mjs', content: api })
    assert.equal(JSON.parse(await answer('app_runtime', { action: 'restart' })).state, 'live')
    const snapshot = await shows('"Add"')
    // The refs come from the one snapshot taken before anything was filled in, so they must
    // outlast the redraws that each entry causes.
    const act = (action: string, name: string, text?: string) =>
      answer('preview', { action, ref: refNamed(snapshot, name), text })
    await act('fill', 'Day', '2026-03-01')
    await act('fill', 'Name', 'Fern')
    await act('click', 'Add')
    await shows('Fern since 2026-03-01')
    // `type` adds to what the field holds, where `fill` sets it: Fern and ery give Fernery. The
    // press of Enter names no element and goes to the field that was typed in last.
    await act('type', 'Name', 'ery')
    await answer('preview', { action: 'press', key: 'Enter' })
    await shows('Fernery since 2026-03-01')
    // The controls stand at the top of the tall form, so after the scroll the snapshot has none to
    // list.
    await answer('preview', { action: 'scroll' })
    assert.match(await answer('preview'), /\(none found\)/)
  })

  test('the compiler finds what is wrong in the app, and nothing in the template', async () => {
    const found = await failure('bash', { command: 'npx tsc' })
    // Takes the file name before each "(line" of the compiler's messages. The set leaves out
    // repeats, so any further name would be a complaint about the template.
    assert.deepEqual(new Set(found.match(/^\S+(?=\(\d)/gm)), new Set(['src/App.tsx']))
  })

  test('a look right after an edit shows what became of it, with the reason for a page that is gone', async () => {
    // Looks at once, without polling: the preview itself has to wait until the edit has taken
    // effect.
    const lookAfter = async (content: string) => {
      await answer('write', { path: 'src/App.tsx', content })
      return answer('preview')
    }
    // Throws while the page is drawn, so nothing of it remains visible. The text replaced occurs
    // once in the page.
    const asGone = page.replace('return (', "throw Error('no soil')\nreturn (")
    // A page that is loaded again stays where it was scrolled to.
    await answer('preview', { action: 'scroll', direction: 'up', amount: 5000 })
    assert.match(
      await lookAfter(`import fern from 'fern'\nfern()\n${page}`),
      /Failed to resolve import "fern"/,
    )
    // The sound page has to come back by itself, with the earlier error gone.
    assert.match(await lookAfter(page), /"Add"/)
    // This one fails only on a click, so it is still drawn and its button has a ref.
    const broken = await lookAfter(
      page.replace('<Button>', "<Button onClick={() => { throw Error('no can') }}>"),
    )
    assert.match(
      await answer('preview', { action: 'click', ref: refNamed(broken, 'Add') }),
      /no can.*src\/App\.tsx:\d+/s,
    )
    assert.match(await lookAfter(asGone), /\(no visible text\)\n.*no soil.*src\/App\.tsx:\d+/s)
    assert.match(await lookAfter(page), /"Add"/)
  })

  test('an error of the page stands in the logs with its source line, and no path of the host anywhere', async () => {
    await answer('write', {
      path: 'src/App.tsx',
      content: page.replace('return (', "throw Error('no soil')\nreturn ("),
    })
    // The error arises in the browser, so the page must be opened before the logs can hold it.
    await answer('preview')
    // It reaches the logs on its own time, hence the polling.
    const logs = await until('the error', async () => {
      const text = await answer('app_runtime', { action: 'logs' })
      return text.includes('no soil') && text
    })
    assert.match(logs, /src\/App\.tsx:\d+/)
    assert.doesNotMatch(logs, /page reload .*\.tmp/)
    const status = await answer('app_runtime', { action: 'status' })
    assert.equal(JSON.parse(status).configPath, '/workspace/quorlin.json')
    // The host's folder must appear in neither text; the guest knows the app only as /workspace.
    assert.ok(!`${logs}${status}`.includes(tools.app.paths.workspaceRoot))
  })

  test('a checkpoint of its own is listed', async () => {
    const { id } = JSON.parse(await answer('checkpoints', { action: 'create' }))
    // Takes the first entry, so the list has to begin with the checkpoint just made. No label was
    // given, and a default one is expected.
    const [listed] = JSON.parse(await answer('checkpoints', { action: 'list' }))
    assert.deepEqual([listed.id, listed.label, listed.auto], [id, 'assistant checkpoint', false])
  })
})
