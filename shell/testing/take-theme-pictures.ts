/*
 * Serves a copy of the template from a temporary folder and photographs it in Chromium, once for
 * each preset and once as it is. A single page serves the whole run: each round swaps the style
 * tokens on its root element, takes a screenshot, lets the page itself turn that into WebP and
 * writes the file under the theme's slug. Browser, server and folder are cleared away even when a
 * picture fails.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { cpSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium } from 'playwright-core'
import { installAppPackages } from '../../scripts/starter-packages.ts'

/**
 * Takes the pictures of the themes: our own template, running, in each theme's colours, type and shapes.
 * Run it again when the template or a theme has changed: `node shell/testing/take-theme-pictures.ts`.
 */
const port = 4319
const root = join(import.meta.dirname, '../..')
const presets: Record<string, { styles: { light: Record<string, string> } }> = JSON.parse(
  readFileSync(join(root, 'design-packs/tweakcn-presets.json'), 'utf8'),
).presets

/**
 * Resolves when the server's output mentions its local address, which means that it accepts
 * requests. If the output ends before that, the process is gone and the function throws.
 */
async function startTemplate(folder: string): Promise<ChildProcess> {
  cpSync(join(root, 'workspace-template'), folder, {
    recursive: true,
    // Installed packages stay behind and are installed afresh in the copy. The test looks at the
    // whole path, so the checkout itself mustn't lie under a folder of that name.
    filter: (path) => !path.includes('node_modules'),
  })
  await installAppPackages(folder)
  // With `--strictPort` a taken port ends the server instead of moving it to another one, where
  // the page wouldn't look for it. `NO_COLOR` keeps colour codes out of the text searched below.
  const server = spawn(
    process.execPath,
    ['node_modules/vite/bin/vite.js', '--host', '127.0.0.1', '--port', String(port), '--strictPort'],
    { cwd: folder, stdio: ['ignore', 'pipe', 'inherit'], env: { ...process.env, NO_COLOR: '1' } },
  )
  for await (const output of server.stdout!) if (String(output).includes('Local:')) return server
  throw new Error('The template ended before it was ready')
}

const folder = mkdtempSync(join(tmpdir(), 'quorlin-theme-pictures-'))
const server = await startTemplate(folder)
const browser = await chromium.launch({ executablePath: '/usr/bin/chromium' })
try {
  const page = await browser.newPage({
    viewport: { width: 1024, height: 576 },
    deviceScaleFactor: 1.25,
    reducedMotion: 'reduce',
  })
  // Its server needs the data store that only a running Quorlin brings; the picture needs one word of it.
  await page.route('**/api/health', (route) => route.fulfill({ json: { status: 'ready' } }))
  await page.goto(`http://127.0.0.1:${port}`)
  await page.getByText('Local backend ready').waitFor()

  // `base` has no tokens and so shows the template's own look.
  for (const [slug, preset] of Object.entries({ base: { styles: { light: {} } }, ...presets })) {
    await page.evaluate(async (tokens: Record<string, string>) => {
      // Otherwise a token that the previous theme set and this one doesn't would stay in the
      // picture.
      document.documentElement.removeAttribute('style')
      for (const [name, value] of Object.entries(tokens))
        document.documentElement.style.setProperty(`--${name}`, value)
      // New tokens can name other fonts, which load only when they are used.
      await document.fonts.ready
    }, preset.styles.light)
    await page.waitForLoadState('networkidle')
    const png = (await page.screenshot()).toString('base64')
    // Playwright's screenshot is a PNG here; the browser's canvas does the conversion, so no image
    // library is needed.
    const webp = await page.evaluate(async (png) => {
      const picture = new Image()
      picture.src = `data:image/png;base64,${png}`
      // Before decoding, the picture's width and height aren't known and there is nothing to draw.
      // Afterwards it measures 1280 by 720: the window's 1024 by 576 times 1.25.
      await picture.decode()
      const canvas = Object.assign(document.createElement('canvas'), {
        width: picture.width,
        height: picture.height,
      })
      canvas.getContext('2d')!.drawImage(picture, 0, 0)
      // A data URL is a header, a comma and the base64 data, which has no comma itself, so the
      // second part is the whole picture.
      return canvas.toDataURL('image/webp', 0.9).split(',')[1]!
    }, png)
    writeFileSync(
      join(import.meta.dirname, '../designs/pictures', `${slug}.webp`),
      Buffer.from(webp, 'base64'),
    )
  }
} finally {
  await browser.close()
  server.kill()
  rmSync(folder, { recursive: true, force: true })
}
