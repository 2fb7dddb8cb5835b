/*
 * Turns the fenced examples in the documentation pages into tests. The pages are read while the
 * module loads, and the language of a block picks its check: `tsx` and `js` go through the type
 * checker and `json` through the config loader, each in a fresh copy of the template, while `sh`
 * must name a script of package.json.
 */
import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import { cpSync, mkdirSync, mkdtempDisposableSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { loadAppRuntimeConfig } from '../host/core/app-config/app-runtime-config.ts'
import manifest from '../package.json' with { type: 'json' }

const root = join(import.meta.dirname, '..')
const docs = join(root, 'website/src/content/docs')
const pages = readdirSync(docs).map((name) => ({ name, text: readFileSync(join(docs, name), 'utf8') }))

/** A fresh app in which the example is the file that its title names. */
function appWith(file: string, code: string) {
  // Below the checkout, so that the app finds the packages there.
  mkdirSync(join(root, '.cache'), { recursive: true })
  const app = mkdtempDisposableSync(join(root, '.cache/example-'))
  const filter = (path: string) => !path.endsWith('node_modules')
  cpSync(join(root, 'workspace-template'), app.path, { recursive: true, filter })
  writeFileSync(join(app.path, file), code)
  return app
}

function checkTypes(file: string, code: string) {
  // `using` removes the copy when the function ends, also when the assertion throws.
  using app = appWith(file, code)
  const compilerOptions = { allowJs: true, checkJs: true }
  const project = { extends: './tsconfig.json', compilerOptions, include: [file] }
  writeFileSync(join(app.path, 'example.json'), JSON.stringify(project))
  const tsc = spawnSync(join(root, 'node_modules/.bin/tsc'), ['-p', 'example.json'], { cwd: app.path })
  assert.equal(tsc.status, 0, String(tsc.stdout))
}

async function checkConfig(file: string, code: string) {
  using app = appWith(file, code)
  // Awaited here, since the copy is removed as soon as the function returns.
  assert.equal((await loadAppRuntimeConfig(app.path)).exists, true)
}

function checkCommand(_file: string, code: string) {
  // `npm run build` with its newline gives `build`. A second command in the block breaks the
  // match, because without the `m` flag `$` stands only at the end of the text.
  const [, script = ''] = /^(?:QUORLIN_DATA_DIR=\S+ )?npm (?:run )?(\w+)\n$/.exec(code) ?? []
  assert.ok(Object.hasOwn(manifest.scripts, script), code)
}

const checks: Record<string, (file: string, code: string) => unknown> = {
  tsx: checkTypes,
  js: checkTypes,
  json: checkConfig,
  sh: checkCommand,
}

for (const { name, text } of pages) {
  // The lazy body ends at the first closing fence that fills a line. A block without a language is
  // matched too, so that its test fails instead of the example going unchecked.
  for (const [, language, file = '', code] of text.matchAll(/^```(\w*)(?: title="(.+?)")?\n(.*?)^```$/gms)) {
    test(`the ${file || language} example of ${name} holds`, async () => {
      const check = checks[language!]
      assert.ok(check, 'An example needs a language that is checked here')
      await check(file, code!)
    })
  }
}
