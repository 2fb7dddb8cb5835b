import assert from 'node:assert/strict'
import { mkdirSync, mkdtempDisposableSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { describe, type TestContext, test } from 'node:test'
import { EngineRegistry } from '../../../tests/stand-ins/engine/engine-registry.ts'
import { ScriptedEngine } from '../../../tests/stand-ins/engine/scripted-engine.ts'
import { until } from '../../../tests/support/until.ts'
import { writeTree } from '../../../tests/support/write-tree.ts'
import { CliInstallation } from './cli-installation.ts'
import { ENGINES } from './engine-catalog.ts'
import { engineDownload } from './engine-files.ts'
import { publishScriptedCodex } from './testing/scripted-release.ts'

interface Case {
  release?: Parameters<typeof publishScriptedCodex>[3]
  version?: string
  hostEnv?: NodeJS.ProcessEnv
}

async function setUp(t: TestContext, { release, version, hostEnv }: Case = {}) {
  const folder = mkdtempDisposableSync(join(tmpdir(), 'quorlin-engines-'))
  const registry = await EngineRegistry.start()
  t.after(() => registry[Symbol.asyncDispose]().then(() => folder.remove()))
  const engine = new ScriptedEngine(folder.path, 'openai', { version })
  const options = publishScriptedCodex(folder.path, registry, engine, release)
  const engineDir = join(folder.path, 'engines')
  mkdirSync(engineDir)
  const installation = new CliInstallation(engineDir, {
    ...options,
    hostEnv: { ...options.hostEnv, ...hostEnv },
  })
  const progress: string[] = []
  const ensure = (signal = t.signal) =>
    installation.ensure('openai', {}, { signal, onProgress: (text) => progress.push(text) })
  const providerDir = join(engineDir, 'installed-clis', 'openai')
  const files = () => readdirSync(providerDir, { recursive: true }).sort()
  return { registry, installation, ensure, progress, providerDir, files }
}

describe('installing an engine', { concurrency: 3 }, () => {
  test('replaces older versions and the remains of a killed attempt, and repairs a damaged copy', async (t) => {
    const { registry, installation, ensure, progress, providerDir, files } = await setUp(t)
    writeTree(providerDir, {
      '0.1.0/linux-x64/codex': 'MZ',
      '.cache/kept': '',
      '0.163.0/linux-x64/.install-a/b': '',
    })
    assert.deepEqual(
      [installation.has('openai'), await installation.hasEarlierVersion('openai')],
      [false, true],
    )

    const executable = await ensure()
    assert.deepEqual(progress, [
      'Downloading Codex 0.163.0 for this device…',
      'Verifying Codex…',
      'Codex installed for Quorlin. Your other CLI installations are unchanged.',
    ])
    assert.deepEqual(files(), [
      ...['.cache', '.cache/kept', '0.163.0', '0.163.0/linux-x64'],
      ...['0.163.0/linux-x64/codex', '0.163.0/linux-x64/codex-code-mode-host'],
    ])
    await ensure()
    assert.equal(registry.downloads, 1)

    writeFileSync(`${executable}-code-mode-host`, '#!/bin/sh')
    await assert.rejects(installation.resolve('openai', {}), { code: 'CLI_INTEGRITY' })
    assert.equal(await ensure(), await installation.resolve('openai', {}))
  })

  const failures: [string, Case, code: string, sentence: RegExp][] = [
    [
      'another digest',
      { release: { integrity: 'sha512-other' } },
      'CLI_INTEGRITY',
      /failed its checksum check/,
    ],
    ['another executable', { release: { binarySha256: '0' } }, 'CLI_INTEGRITY', /not the expected official/],
    [
      'a script for a helper',
      { release: { helper: '#!/bin/sh' } },
      'CLI_INTEGRITY',
      /not the expected official/,
    ],
    [
      'a missing file',
      { release: { folder: 'package/other' } },
      'CLI_INTEGRITY',
      /not the expected official/,
    ],
    [
      'another version',
      { version: 'codex-cli 0.164.0' },
      'CODEX_VERSION_UNSUPPORTED',
      /requires Codex CLI 0.163.0/,
    ],
    ['a 404', { release: { package: 'unknown@1.0.0' } }, 'CLI_DOWNLOAD_FAILED', /download failed/],
    ['no npm', { hostEnv: { PATH: '/nowhere' } }, 'CLI_DOWNLOAD_FAILED', /Install npm/],
  ]
  for (const [what, given, code, userMessage] of failures) {
    test(`leaves nothing behind with ${what}`, async (t) => {
      const { ensure, files } = await setUp(t, given)
      await assert.rejects(ensure(), { code, userMessage })
      assert.deepEqual(files(), [])
    })
  }

  test('refuses a second installation meanwhile, and can be cancelled and begun again', async (t) => {
    const { registry, ensure, files } = await setUp(t)
    const cancel = new AbortController()
    registry.stalled = true
    const cancelled = assert.rejects(ensure(cancel.signal), { name: 'AbortError' })
    await until('the download', () => registry.downloads > 0)
    await assert.rejects(ensure(), { code: 'OPERATION_IN_PROGRESS' })
    cancel.abort()
    await cancelled
    assert.deepEqual(files(), [])
    registry.stalled = false
    await ensure()
  })

  for (const [path, message] of [
    ['codex', /must be an absolute native executable path/],
    [import.meta.filename, /does not point to a native executable/],
  ] as const) {
    test(`never takes the place of an override that ${message.source}`, async (t) => {
      const { registry, ensure } = await setUp(t, { hostEnv: { QUORLIN_CODEX_PATH: path } })
      await assert.rejects(ensure(), { code: 'CODEX_NOT_FOUND', message })
      assert.equal(registry.downloads, 0)
    })
  }
})

test('each device gets its own package', () => {
  const musl = { platform: 'linux', arch: 'x64', musl: true } as const
  assert.equal(engineDownload(ENGINES.anthropic, musl).target, 'linux-x64-musl')
  assert.equal(engineDownload(ENGINES.openai, musl).target, 'linux-x64')
  assert.deepEqual(engineDownload(ENGINES.openai, { ...musl, platform: 'win32' }).helpers, [
    'codex-code-mode-host.exe',
  ])
  assert.throws(() => engineDownload(ENGINES.openai, { ...musl, arch: 'riscv64' }), {
    message: 'No qualified Codex download for linux-riscv64.',
  })
})

test('the pinned Claude Code is the one that the installed SDK was made for', () => {
  const read = (file: string) =>
    JSON.parse(readFileSync(new URL(file, import.meta.resolve('@anthropic-ai/claude-agent-sdk')), 'utf8'))
  const { version, platforms } = read('manifest.json')
  const { release } = ENGINES.anthropic
  assert.equal(version, release.version)
  for (const [target, pinned] of Object.entries(release.packages)) {
    assert.ok(pinned.package.endsWith(`@${read('package.json').version}`))
    assert.equal(pinned.binarySha256, platforms[target].checksum, target)
  }
})
