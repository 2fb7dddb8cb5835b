import assert from 'node:assert/strict'
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { describe, test } from 'node:test'
import { EngineRegistry } from '../../../tests/stand-ins/engine/engine-registry.ts'
import { isAlive } from '../../../tests/support/installation/processes.ts'
import { until } from '../../../tests/support/until.ts'
import { writeTree } from '../../../tests/support/write-tree.ts'
import { CodedError } from '../../core/coded-error.ts'
import { ENGINES } from '../engines/engine-catalog.ts'
import { publishScriptedCodex } from '../engines/testing/scripted-release.ts'
import { agentPaths } from './agent-paths.ts'
import type { ModelService } from './model-service.ts'
import { createProviderCredentialStore } from './provider-credentials.ts'
import { scriptedProviders } from './testing/scripted-providers.ts'
import { testKeyring } from './testing/test-model-service.ts'

const task = { signal: new AbortController().signal, onProgress() {}, onUrl() {} }

/** How each provider is connected, or why it is blocked. */
async function connections(service: ModelService) {
  await service.discovered
  return service.status().providers.map((status) => status.blockedReason ?? status.effectiveAuthType)
}

describe('the model service', { concurrency: 3 }, () => {
  test('lists every page of Codex’s models, without hidden ones and unknown levels', async (t) => {
    const service = scriptedProviders(t).start()
    await service.setApiKey('openai', 'made-up-key')
    assert.deepEqual(service.models(), [
      {
        provider: 'openai',
        id: 'scripted-1',
        name: 'Scripted 1',
        reasoning: true,
        thinkingLevels: ['low', 'high'],
      },
      { provider: 'openai', id: 'scripted-2', name: 'scripted-2', reasoning: false, thinkingLevels: [] },
    ])
  })

  test('keeps a subscription and a key apart, and sends only the key to another endpoint', async (t) => {
    const { root, claude, start } = scriptedProviders(t)
    const service = start({ modelEndpoint: 'https://models.example' })
    const variables = async () => {
      const { env } = await service.launch('anthropic', root)
      return [env.ANTHROPIC_API_KEY, env.ANTHROPIC_BASE_URL, env.CLAUDE_CONFIG_DIR?.replace(root, '')]
    }
    await service.connect('anthropic', task)
    await service.setApiKey('anthropic', 'made-up-key')
    assert.deepEqual(await variables(), [
      'made-up-key',
      'https://models.example',
      '/agent/engines/anthropic-api/claude',
    ])

    await service.connect('anthropic', task)
    assert.equal(claude.runs('login').length, 1)
    assert.deepEqual(await variables(), [undefined, undefined, '/agent/accounts/anthropic/default'])
    assert.deepEqual(await connections(start()), [null, 'oauth'])

    await service.disconnect('anthropic')
    assert.deepEqual([await connections(service), service.models()], [[null, null], []])
    await assert.rejects(service.launch('anthropic', root), { code: 'NO_MODEL_PROVIDER' })
  })

  test('does not believe a sign-in that left no account', async (t) => {
    const { claude, start } = scriptedProviders(t)
    const service = start()
    await service.setApiKey('anthropic', 'made-up-key')
    claude.follow({ forgetsLogin: true })
    await assert.rejects(service.connect('anthropic', task), { userMessage: /could not be verified/ })
    assert.deepEqual(await connections(start()), [null, 'api_key'])
  })

  test('says why an engine can’t be used, and starts no turn with it', async (t) => {
    const { root, codex, diagnostics, start } = scriptedProviders(t)
    const service = start({ hostEnv: codex.variables })
    await service.setApiKey('openai', 'made-up-key')
    const reason = async (of = service) => of.refresh().then(() => of.status().providers[0]?.blockedReason)

    codex.follow({ version: 'codex-cli 0.164.0' })
    await assert.rejects(service.launch('openai', root), { code: 'CODEX_VERSION_UNSUPPORTED' })
    assert.match(`${await reason()}`, /^Quorlin currently requires Codex CLI 0.163.0 for guest-only tools/)
    await assert.rejects(service.launch('openai', root), { code: 'NO_MODEL_PROVIDER' })
    assert.equal(diagnostics[0]?.message, 'Could not inspect the official openai engine')

    codex.follow({ garbled: true })
    assert.equal(await reason(), 'The official engine is unavailable. Install it again.')

    const { apiKeysPath } = agentPaths(root)
    const keyring = {
      ...testKeyring,
      decryptString: () => Promise.reject(new CodedError('KEYRING_UNAVAILABLE', 'Locked')),
    }
    const credentials = createProviderCredentialStore(apiKeysPath, { keyring })
    assert.equal(await reason(start({ hostEnv: codex.variables, credentials })), 'Locked')

    rmSync(apiKeysPath)
    assert.equal(await reason(), 'An API key is required')
  })

  test('looks once more by itself at an engine that failed at the start, and leaves the other alone', async (t) => {
    const { claude, codex, start } = scriptedProviders(t)
    await start().setApiKey('openai', 'made-up-key')
    const looks = claude.runs('--version').length
    codex.follow({ garbled: true })
    const service = start({ secondLookMs: 1 })
    service.onChanged(() => codex.follow({}))
    assert.match(`${(await connections(service))[0]}`, /^The official engine is unavailable/)
    await until('Codex', () => service.status().providers[0]?.configured)
    assert.equal(claude.runs('--version').length, looks + 1)
  })

  test('offers to install a damaged engine anew', async (t) => {
    const { root, start } = scriptedProviders(t)
    const folder = `installed-clis/openai/${ENGINES.openai.release.version}/linux-${process.arch}`
    const files = ['codex', 'codex-code-mode-host'].map((name) => [`${folder}/${name}`, 'half a file'])
    writeTree(agentPaths(root).engineDir, Object.fromEntries(files))
    const service = start({ hostEnv: {} })
    await service.refresh()
    assert.partialDeepStrictEqual(service.status().providers[0], {
      installed: false,
      blockedReason: "Quorlin's Codex installation is damaged. Install it again.",
    })
  })

  test('starts with a damaged file of modes, and says so', async (t) => {
    const { root, diagnostics, start } = scriptedProviders(t)
    writeTree(root, { 'agent/provider-connections.json': '["api_key"]' })
    assert.deepEqual(await connections(start()), [null, null])
    assert.match(diagnostics[0]!.message, /set aside as provider-connections\.json\.corrupt-\d+/)
  })

  test('brings an engine of an earlier version up to date by itself', async (t) => {
    const { root, codex, start } = scriptedProviders(t)
    await using registry = await EngineRegistry.start()
    writeTree(join(agentPaths(root).engineDir, 'installed-clis'), { 'openai/0.1.0/linux-x64/codex': 'MZ' })
    const service = start(publishScriptedCodex(root, registry, codex))
    const status = () => service.status().providers[0]
    const texts: unknown[] = []
    service.onChanged(() => texts.push(status()?.updating))
    await until('the update', () => status()?.installed && !status()?.updating)
    assert.deepEqual(texts.slice(0, 3), [
      undefined,
      'Updating Codex…',
      'Downloading Codex 0.163.0 for this device…',
    ])
  })

  test('leaves no hanging engine behind when it ends', async (t) => {
    const { codex, claude, diagnostics, start } = scriptedProviders(t)
    codex.follow({ hangsIn: 'session' })
    claude.follow({ hangsIn: 'version' })
    const service = start()
    const hanging = await Promise.all([
      until('Codex', () => codex.runs('app-server')[0]),
      until('Claude Code', () => claude.runs('--version')[0]),
    ])
    await service.dispose()
    assert.deepEqual(
      hanging.filter(({ pid }) => isAlive(pid)),
      [],
    )
    assert.deepEqual(diagnostics, [])
  })
})
