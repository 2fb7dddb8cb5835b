import assert from 'node:assert/strict'
import { execFile } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { dirname, join, relative, resolve } from 'node:path'
import { test } from 'node:test'
import { promisify } from 'node:util'

const run = promisify(execFile)
const root = dirname(import.meta.dirname)

async function passes(command: string, ...args: string[]): Promise<void> {
  try {
    await run(join(root, 'node_modules', '.bin', command), args, { cwd: root, maxBuffer: 2 ** 26 })
  } catch (error) {
    const { stdout, stderr } = error as { stdout: string; stderr: string }
    assert.fail(`${stdout}${stderr}`.slice(0, 20_000))
  }
}

test('format and lint', () => passes('biome', 'ci', '--diagnostic-level=error', '--colors=off'))
test('types of host, platform and runtime', () => passes('tsc', '-p', '.'))
test('types of the page', () => passes('tsc', '-p', 'shell'))

/**
 * What a folder may import beside its own files; `types` says of what it may only use the types.
 * The first line that fits a file counts.
 */
const EVERYONE = ['host', 'platform', 'runtime/app-sync', 'package.json']
const ARROWS: { of: string; from: string[]; types?: string[] }[] = [
  { of: 'runtime/app-sync', from: [] },
  { of: 'platform', from: [] },
  { of: 'shell', from: [], types: ['host/core'] },
  { of: 'host/core', from: ['runtime/app-sync'] },
  { of: 'host/app/main.ts', from: EVERYONE },
  { of: 'host/app/start', from: EVERYONE },
  { of: 'host/workspaces/kernel', from: EVERYONE },
  { of: 'host/workspaces/channels', from: EVERYONE },
  {
    of: 'host',
    from: ['host/core', 'host/workspaces/paths.ts', 'runtime/app-sync'],
    types: ['host', 'platform'],
  },
]

const IMPORT = /^(?:import|export)\s+(type\s)?(?:[^'"]*?\sfrom\s+)?['"](\.[^'"]+)['"]/gm

const within = (path: string, folder: string) => path === folder || path.startsWith(`${folder}/`)

/** The room of the house that a file belongs to, such as `host/runtime` or `platform/desktop`. */
const roomOf = (file: string) =>
  file
    .split('/')
    .slice(0, file.startsWith('shell/') ? 1 : 2)
    .join('/')

test('imports follow the arrows of the house', async () => {
  const { stdout } = await run('git', ['ls-files', '--cached', '--others', '--exclude-standard'], {
    cwd: root,
  })
  const files = stdout
    .split('\n')
    .filter(
      (path) => /\.(m?ts|tsx)$/.test(path) && !/\/testing\//.test(path) && !/\.(test|fixture)\./.test(path),
    )
  const wrong: string[] = []
  for (const file of files) {
    const rule = ARROWS.find(({ of }) => within(file, of))
    if (!rule) continue
    for (const [, isType, target] of readFileSync(join(root, file), 'utf8').matchAll(IMPORT)) {
      const path = relative(root, resolve(root, dirname(file), target!))
      const allowed = [roomOf(file), ...rule.from, ...(isType ? (rule.types ?? []) : [])]
      if (!allowed.some((folder) => within(path, folder))) wrong.push(`${file} imports ${path}`)
    }
  }
  assert.deepEqual(wrong, [])
})
