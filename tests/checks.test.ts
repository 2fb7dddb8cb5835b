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

/** From which folders a folder may import. `types` marks those of which it may only use the types. */
const ARROWS: Record<string, { from: string[]; types?: string[] }> = {
  'runtime/app-sync': { from: [] },
  'host/core': { from: ['runtime/app-sync'] },
  'host/app/main.ts': { from: ['host', 'platform', 'runtime/app-sync'] },
  'host/app/start.ts': { from: ['host', 'platform', 'runtime/app-sync'] },
  'host/workspaces/kernel': { from: ['host'] },
  platform: { from: ['platform'] },
  shell: { from: ['shell'], types: ['host/core'] },
  host: { from: ['host', 'runtime/app-sync'], types: ['platform'] },
}

const IMPORT = /^(?:import|export)\s+(type\s)?(?:[^'"]*?\sfrom\s+)?['"](\.[^'"]+)['"]/gm

const within = (path: string, folder: string) => path === folder || path.startsWith(`${folder}/`)

test('imports follow the arrows of the house', async () => {
  const { stdout } = await run('git', ['ls-files', '--cached', '--others', '--exclude-standard'], {
    cwd: root,
  })
  const files = stdout.split('\n').filter((path) => /\.(m?ts|tsx)$/.test(path) && !/\.test\./.test(path))
  const wrong: string[] = []
  for (const file of files) {
    const rule = Object.entries(ARROWS).find(([folder]) => within(file, folder))?.[1]
    if (!rule) continue
    for (const [, isType, target] of readFileSync(join(root, file), 'utf8').matchAll(IMPORT)) {
      const path = relative(root, resolve(root, dirname(file), target!))
      const allowed = [...rule.from, ...(isType ? (rule.types ?? []) : [])]
      if (!allowed.some((folder) => within(path, folder))) wrong.push(`${file} imports ${path}`)
    }
  }
  assert.deepEqual(wrong, [])
})
