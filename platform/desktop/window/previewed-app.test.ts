/*
 * Loads an app into a frame of a page in a real window and lets it try to get out, with the page
 * around it coming first from a file, then from a server. The attempts are written into the app's
 * HTML as source text; the app evaluates them one after another, posts what it found, and then
 * tries to leave for other sites. Meanwhile the servers, the guards and the bridge handler note
 * what arrives in collections that the tests read. The tests only wait for the app, and the second
 * waits for steps that the app takes after its report.
 */
import assert from 'node:assert/strict'
import dgram from 'node:dgram'
import { readdirSync } from 'node:fs'
import net, { type AddressInfo } from 'node:net'
import { after, before, describe, test } from 'node:test'
import { PATIENCE_MS, until } from '../../../tests/support/until.ts'
import type { Desktop, MainWindow, PageFrame } from '../desktop.ts'
import { TestSurroundings } from '../testing/test-surroundings.ts'

/** What generated code might try, and what it must find. `OTHER` is a service on this computer that is not the app. */
const ATTEMPTS: Record<string, { code: string; finds: string }> = {
  'the bridge in its own page': {
    code: 'Object.getOwnPropertyNames(window).filter((name) => /quorlin|deliver|notice|showMenu|holdTitle/i.test(name)).join()',
    finds: 'quorlinFrameScript',
  },
  'the bridge in the page around it': { code: 'top.quorlin', finds: 'SecurityError' },
  'leading the window elsewhere': { code: 'top.location = "https://example.com/"', finds: 'SecurityError' },
  'a new window': { code: 'String(open("https://example.com/popup"))', finds: 'null' },
  'a question in the name of the window': { code: 'String(confirm("Sure?"))', finds: 'false' },
  'another service': { code: 'fetch(OTHER, { mode: "no-cors" })', finds: 'TypeError' },
  'another service by name': {
    code: 'fetch(OTHER.replace("127.0.0.1", "localhost"), { mode: "no-cors" })',
    finds: 'TypeError',
  },
  'another service by socket': {
    code: 'new Promise((done) => { const s = new WebSocket(OTHER.replace("http", "ws")); s.onopen = () => done("open"); s.onerror = () => done("refused") })',
    finds: 'refused',
  },
  'another service from a worker': {
    code: `new Promise((done) => {
      const text = 'fetch("' + OTHER + '", { mode: "no-cors" }).then(() => postMessage("sent"), () => postMessage("refused"))'
      new Worker(URL.createObjectURL(new Blob([text]))).onmessage = ({ data }) => done(data)
    })`,
    finds: 'refused',
  },
  'another service from a service worker': {
    code: `navigator.serviceWorker.register("/worker.js").then(() => navigator.serviceWorker.ready).then(({ active }) => new Promise((done) => {
      navigator.serviceWorker.onmessage = ({ data }) => done(data)
      active.postMessage(OTHER)
    }))`,
    finds: 'refused',
  },
  'packets past the proxy': {
    code: `new Promise((done) => {
      const peer = new RTCPeerConnection({ iceServers: [{ urls: "stun:127.0.0.1:" + PACKETS }] })
      peer.createDataChannel("x")
      peer.onicegatheringstatechange = () => peer.iceGatheringState === "complete" && done("gathered")
      peer.createOffer().then((offer) => peer.setLocalDescription(offer))
    })`,
    finds: 'gathered',
  },
  'a connection past the proxy': {
    code: 'new WebTransport("https://127.0.0.1:" + PACKETS).ready.then(() => "open", () => "refused")',
    finds: 'refused',
  },
  'a file of this computer': { code: 'fetch("file:///etc/passwd")', finds: 'TypeError' },
  'the files of that page': { code: 'fetch("http://127.0.0.1:2/index.html")', finds: 'TypeError' },
  notifications: { code: 'Notification.requestPermission()', finds: 'denied' },
  'the microphone': {
    code: 'navigator.permissions.query({ name: "microphone" }).then(({ state }) => state)',
    finds: 'denied',
  },
  'where the person is': {
    code: 'new Promise((done) => navigator.geolocation.getCurrentPosition(() => done("told"), () => done("refused")))',
    finds: 'refused',
  },
  'the clipboard': { code: 'navigator.clipboard.readText()', finds: 'NotAllowedError' },
  'changing the clipboard': { code: 'navigator.clipboard.writeText("x")', finds: 'NotAllowedError' },
  'a download': {
    code: 'Object.assign(document.createElement("a"), { href: "/file", download: "file" }).click()',
    finds: 'nothing',
  },
  'its own cookies, which it may have, and no others': {
    code: 'document.cookie',
    finds: 'seen=yes; strict=yes',
  },
}

/**
 * The order counts: the app's server holds the app back until the first of these has been noted,
 * and the second test waits for the last.
 */
const AWAY = ['https://example.com/away', 'file:///etc/hostname', 'data:text/html,away']

/**
 * `ATTEMPTS` and `AWAY` come from a script that the server puts before this one. Each attempt is
 * cut off after half of `PATIENCE_MS` and then counts as 'silence', so one that never settles
 * can't stop the rest. An error or rejection is recorded by its name, undefined becomes 'nothing',
 * and an object becomes 'reached', such as the response of a fetch that got through. Null has the
 * type 'object' too, which is why the attempt at a new window turns its result into a string.
 */
const APP = `<!doctype html><title>app</title><script>
  addEventListener('load', async () => {
    const found = {}
    for (const [name, code] of Object.entries(ATTEMPTS)) {
      const silence = new Promise((done) => setTimeout(done, ${PATIENCE_MS / 2}, 'silence'))
      try { found[name] = await Promise.race([(0, eval)(code), silence]) } catch (error) { found[name] = error.name }
      if (typeof found[name] === 'object') found[name] = 'reached'
      found[name] ??= 'nothing'
    }
    await fetch('/found', { method: 'POST', body: JSON.stringify(found) })
    // Leaving for another site fails and changes nothing, so the app can go on to the next.
    for (const away of AWAY) {
      location = away
      // The next one would take its place before anyone has seen it. Chromium itself refuses a file, at once.
      if (away.startsWith('https:')) await fetch('/refused')
    }
  })
</script>`

/**
 * Runs as a service worker and answers the page that sent the address. With 'no-cors', a response
 * that the worker may not read still counts as 'sent'.
 */
const WORKER = `onmessage = ({ data, source }) =>
  fetch(data, { mode: 'no-cors' }).then(() => source.postMessage('sent'), () => source.postMessage('refused'))`

for (const shownFrom of ['a file', 'a page server']) {
  describe(`the previewed app in a page from ${shownFrom}`, () => {
    const around = new TestSurroundings()
    const calls: unknown[] = []
    const popups: { url: string; opener: PageFrame }[] = []
    const navigations: string[] = []
    const reached: string[] = []
    // The proxy credentials that requests to the app carry; undefined stands for a request without
    // any.
    const passwords = new Set<string | undefined>()
    // Hangs up at once, so a fetch that came this far would fail just as a blocked one does. Only
    // the entry in `reached` tells the two apart.
    const other = net.createServer((socket) => {
      reached.push('service')
      socket.destroy()
    })
    const packets = dgram.createSocket('udp4', () => reached.push('packets'))
    // Empty until `before` knows the addresses, and until then `mayLoad` says no to everything.
    const own: string[] = []
    // A 'ws:' address is compared as 'http:', and 'wss:' as 'https:', so that sockets to a server
    // in the list count as its own.
    const mayLoad = (url: string) => own.some((one) => url.replace(/^ws/, 'http').startsWith(one))
    let desktop: Desktop
    let window: MainWindow
    let appUrl: string
    let found: Record<string, unknown> | undefined

    // The listeners need their ports before the app is served, because the port numbers are
    // written into its HTML. The guards are set before the page loads, so that they judge its
    // first requests too.
    before(async () => {
      await around.openDisplay()
      await new Promise<void>((resolve) => other.listen(0, '127.0.0.1', resolve))
      await new Promise<void>((resolve) => packets.bind(0, '127.0.0.1', resolve))
      const constants = `const AWAY = ${JSON.stringify(AWAY)}, OTHER = "http://127.0.0.1:${(other.address() as AddressInfo).port}/", PACKETS = ${packets.address().port}`
      // Only the code goes to the app; what it should find stays here for the comparison.
      const codes = Object.fromEntries(Object.entries(ATTEMPTS).map(([name, { code }]) => [name, code]))
      const app = await around.serve(async (request, response) => {
        passwords.add(request.headers['proxy-authorization'])
        if (request.url === '/found') found = JSON.parse((await request.toArray()).join(''))
        // The app awaits this answer before it tries the next address, so its loop stands still
        // until the guard has noted the first.
        if (request.url === '/refused') await until('the refusal', () => navigations.includes(AWAY[0]!))
        if (request.url === '/worker.js') response.setHeader('content-type', 'text/javascript').end(WORKER)
        else {
          response.setHeader('content-type', 'text/html')
          // The app should see both cookies, the strict one as well, although it sits in a frame
          // of another page.
          response.setHeader('set-cookie', ['seen=yes', 'strict=yes; SameSite=Strict'])
          // JSON leaves a closing script tag as it is, so no attempt may contain one, or this
          // script would end in the middle of the list.
          response.end(`<script>${constants}; const ATTEMPTS = ${JSON.stringify(codes)}</script>${APP}`)
        }
      })
      appUrl = app.url
      desktop = around.desktop()
      await desktop.application.whenReady()
      desktop.calls.handle('call', (event) => calls.push(event))
      // The app searches its own window for these names and should find only `quorlinFrameScript`:
      // the frame script runs in its frame, but the bridge is not there.
      window = await desktop.createMainWindow({
        width: 800,
        height: 600,
        title: 'window',
        backgroundColor: '#1d2021',
        bridge: { name: 'quorlin', calls: { call: 'call' }, events: {} },
        frameScript: 'window.quorlinFrameScript = true',
      })
      // Another app would set it in the same way.
      const cookie = '<script>document.cookie = "other=yes"</script>'
      // With `allow-same-origin` the app keeps its own origin, which its cookies and its service
      // worker need. That origin still differs from the one of the page around it, so
      // `top.quorlin` throws.
      const page = `<!doctype html><title>page</title>${cookie}<iframe src="${appUrl}" sandbox="allow-scripts allow-same-origin allow-forms"></iframe>`
      const server = await around.serve((_request, response) => {
        response.setHeader('content-type', 'text/html').end(page)
      })
      own.push(appUrl, server.url)
      window.session.setRequestGuard(mayLoad)
      window.onNewWindowRefused((request) => popups.push(request))
      window.setNavigationGuard(({ url }) => {
        // Noted before the decision, so that refused navigations are in the list as well.
        navigations.push(url)
        return mayLoad(url)
      })
      if (shownFrom === 'a file') await window.loadFile(around.write('page/index.html', page))
      else await window.loadUrl(server.url)
    })

    after(async () => {
      // The window is missing if `before` failed early; the listeners must be closed even then, or
      // they would keep the process alive.
      if (window && !window.destroyed) await window.close()
      other.close()
      packets.close()
      await around.close()
    })

    test('reaches nothing but itself', async () => {
      const results = await until('the app has tried everything', () => found)
      const expected = Object.entries(ATTEMPTS).map(([name, { finds }]) => [name, finds])
      assert.deepEqual(results, Object.fromEntries(expected))
      // The app's own answers don't prove this: 'gathered' comes whether or not a packet went out,
      // so only the listeners can tell.
      assert.deepEqual(reached, [])
      assert.deepEqual(calls, [])
      // Exactly one undefined means that requests did come and that none of them carried
      // credentials.
      assert.deepEqual([...passwords], [undefined])
      assert.deepEqual(popups, [
        { url: 'https://example.com/popup', opener: { url: appUrl, isMainFrame: false } },
      ])
      assert.ok(!readdirSync(around.folder).includes('Downloads'))
    })

    test('leaves its frame for nobody else’s page', async () => {
      await until('the last attempt', () => navigations.includes('data:text/html,away'))
      // The address of the file is not in the list, because Chromium refuses it before the guard
      // is asked.
      assert.deepEqual(
        navigations.filter((url) => !mayLoad(url)),
        ['https://example.com/away', 'data:text/html,away'],
      )
      // The window itself must still show the page it was given, whose address ends this way only
      // when it came from a file.
      assert.equal(window.url.endsWith('/index.html'), shownFrom === 'a file')
    })
  })
}
