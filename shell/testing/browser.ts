import { mkdtemp, readFile, rm } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { type BrowserContextOptions, chromium, type Page } from 'playwright-core'
import { build as bundle } from 'rolldown'
import { build as buildPage } from 'vite'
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

async function serveSampleApp() {
  const page = await readFile(join(here, 'sample-app.html'))
  const server = createServer((request, response) => {
    if (request.url !== '/never') response.setHeader('content-type', 'text/html').end(page)
  })
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  const { port } = server.address() as AddressInfo
  return { origin: `http://127.0.0.1:${port}`, server }
}

/** The built page in a real Chromium, over the scripted bridge. One of these serves a whole run. */
export async function openStage() {
  const folder = await mkdtemp(join(tmpdir(), 'quorlin-page-'))
  const config = join(here, '../vite.config.ts')
  // Built first: a server or a browser left open by a failed build would keep the run from ending.
  const [script] = await Promise.all([
    bridgeScript(),
    buildPage({ configFile: config, logLevel: 'warn', build: { outDir: folder, emptyOutDir: true } }),
  ])
  const [app, browser] = await Promise.all([
    serveSampleApp(),
    chromium.launch({ executablePath: process.env.CHROMIUM_PATH ?? '/usr/bin/chromium' }),
  ])

  return {
    appOrigin: app.origin,
    folder,
    /** A tab that plays one scene after another: a new tab costs far more than a new visit. */
    async openTab(options: BrowserContextOptions = {}): Promise<Tab> {
      const context = await browser.newContext(options)
      const page = await context.newPage()
      await page.addInitScript(script)
      await page.addInitScript({ path: join(folder, 'preview-script.js') })
      const address = pathToFileURL(join(folder, 'index.html'))
      async function play({ app: path, steps, ...pageScript }: Scene) {
        const host = JSON.stringify({ ...pageScript, appUrl: path && app.origin + path })
        address.search = new URLSearchParams({ host }).toString()
        await page.goto(address.href)
        await page.locator('h1').waitFor()
        await steps?.(page)
      }
      return { page, play, close: () => context.close() }
    },
    async close() {
      await browser.close()
      app.server.closeAllConnections()
      app.server.close()
      await rm(folder, { recursive: true })
    },
  }
}

export interface Tab {
  page: Page
  play(scene: Scene): Promise<void>
  close(): Promise<void>
}

export type Stage = Awaited<ReturnType<typeof openStage>>
