import { mkdtempDisposable } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type Browser, chromium } from 'playwright-core'
import { findBrowser } from '../../platform/desktop/browser/browser-launch.ts'
import { ExternalTools } from '../../platform/desktop/system/external-tools.ts'
import { PATIENCE_MS } from './until.ts'

export interface HeadlessBrowser extends AsyncDisposable {
  browser: Browser
}

/** A Chromium without a window, with a folder of its own for what it leaves in `TMPDIR` when it is killed. */
export async function openHeadlessBrowser(): Promise<HeadlessBrowser> {
  await using opening = new AsyncDisposableStack()
  const { path } = opening.use(await mkdtempDisposable(join(tmpdir(), 'quorlin-browser-')))
  const executablePath = findBrowser(new ExternalTools(process.env))
  const browser = opening.use(
    await chromium.launch({ executablePath, env: { ...process.env, TMPDIR: path }, timeout: PATIENCE_MS }),
  )
  const opened = opening.move()
  return { browser, [Symbol.asyncDispose]: () => opened.disposeAsync() }
}
