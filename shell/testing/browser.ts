import { mkdtempDisposable, readFile } from 'node:fs/promises'
import { createServer, type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { extname, join } from 'node:path'
import type { BrowserContextOptions, Page } from 'playwright-core'
import { build as bundle } from 'rolldown'
import { build as buildPage } from 'vite'
import { openHeadlessBrowser } from '../../tests/support/headless-browser.ts'
import { PATIENCE_MS } from '../../tests/support/until.ts'
import type { Scene } from './scenes.ts'

const here = import.meta.dirname

async function bridgeScript(): Promise<string> {
  const { output } = await bundle({
    input: join(here, 'in-page.ts'),
    output: { format: 'iife' },
    write: false,
  })
  return output[0].code
}

/** The page's address has the whole scene in it. */
const MAX_ADDRESS_BYTES = 1_000_000

async function serve(answer: RequestListener) {
  const server = createServer({ maxHeaderSize: MAX_ADDRESS_BYTES }, answer)
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  const { port } = server.address() as AddressInfo
  return {
    origin: `http://127.0.0.1:${port}`,
    [Symbol.dispose]() {
      server.closeAllConnections()
      server.close()
    },
  }
}

async function serveSampleApp() {
  const page = await readFile(join(here, 'sample-app.html'))
  return serve((request, response) => {
    if (request.url !== '/never') response.setHeader('content-type', 'text/html').end(page)
  })
}

/** From an address, as in the application's window: of a page from a file, the browser loses some stored settings. */
function serveFolder(folder: string) {
  const types: Record<string, string> = {
    '.js': 'text/javascript',
    '.css': 'text/css',
    '.svg': 'image/svg+xml',
  }
  return serve(async ({ url }, response) => {
    const { pathname } = new URL(url!, 'http://page')
    response.setHeader('content-type', types[extname(pathname)] ?? 'text/html')
    const content = await readFile(join(folder, pathname)).catch(() => undefined)
    response.writeHead(content ? 200 : 404).end(content)
  })
}

/** Resolves once the page has drawn its state and has run what it put off until then, such as moving the focus. */
function settled(page: Page): Promise<void> {
  return page.evaluate(
    () => new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(() => setTimeout(done)))),
  )
}

/** The built page in a real Chromium, over the scripted bridge. One of these serves a whole run. */
export async function openStage() {
  await using opening = new AsyncDisposableStack()
  const folder = opening.use(await mkdtempDisposable(join(tmpdir(), 'quorlin-page-'))).path
  const configFile = join(here, '../vite.config.ts')
  await buildPage({ configFile, logLevel: 'warn', build: { outDir: folder, emptyOutDir: true } })
  const script = await bridgeScript()
  const app = opening.use(await serveSampleApp())
  const shell = opening.use(await serveFolder(folder))
  const { browser } = opening.use(await openHeadlessBrowser())
  const opened = opening.move()

  return {
    appOrigin: app.origin,
    /** A tab that plays one scene after another: a new tab costs far more than a new visit. */
    async openTab(options: BrowserContextOptions = {}): Promise<Tab> {
      const context = await browser.newContext(options)
      context.setDefaultTimeout(PATIENCE_MS)
      const page = await context.newPage()
      await page.addInitScript(script)
      await page.addInitScript({ path: join(folder, 'preview-script.js') })
      const address = new URL('index.html', shell.origin)
      async function play({ app: path, steps, ...pageScript }: Scene) {
        const host = JSON.stringify({ ...pageScript, appUrl: path && app.origin + path })
        address.search = new URLSearchParams({ host }).toString()
        // A frame that never loads holds back the page's own load event, if it is there before that.
        await page.goto(address.href, { waitUntil: path === '/never' ? 'commit' : 'load' })
        await page.locator('h1').waitFor()
        await settled(page)
        await steps?.(page)
        await settled(page)
      }
      return { page, play, settled: () => settled(page), close: () => context.close() }
    },
    close: () => opened.disposeAsync(),
  }
}

export interface Tab {
  page: Page
  play(scene: Scene): Promise<void>
  settled(): Promise<void>
  close(): Promise<void>
}
