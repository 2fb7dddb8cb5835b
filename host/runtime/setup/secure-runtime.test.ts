import assert from 'node:assert/strict'
import { mkdirSync, mkdtempDisposableSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { test } from 'node:test'
import { CodedError } from '../../core/coded-error.ts'
import { globalPaths } from '../../workspaces/paths.ts'
import { AppLife } from '../app-life.ts'
import { resolveRuntimeQuotas } from '../policy/runtime-quotas.ts'
import { RuntimeService } from '../runtime-service.ts'
import { SourceWork } from '../source/source-work.ts'
import { createSecureRuntime } from './secure-runtime.ts'

const APP_SYNC = ['store.mjs', 'bridge.mjs', 'protocol.mjs', 'package.json']
const PROTOCOL = ['canonical.mjs', 'membership.mjs', 'data-generation.mjs', 'wire.mjs']

test('an app opens on a computer that runs none, and says why nothing runs', async ({ mock }) => {
  const printed = mock.method(console, 'error', () => {}).mock
  using folder = mkdtempDisposableSync(join(tmpdir(), 'quorlin-secure-'))
  const root = folder.path
  const appSync = join(root, 'runtime', 'app-sync')
  for (const file of [...APP_SYNC, ...PROTOCOL.map((name) => `protocol/${name}`)]) {
    mkdirSync(dirname(join(appSync, file)), { recursive: true })
    writeFileSync(join(appSync, file), '')
  }
  const open = () =>
    createSecureRuntime({
      packaged: false,
      paths: globalPaths(root),
      projectRoot: root,
      compiledRoot: root,
      resourcesPath: root,
      instanceId: crypto.randomUUID(),
      quotas: resolveRuntimeQuotas(),
      sourceWork: new SourceWork(),
      setupRuntime: () => {
        throw new CodedError('RELEASE_CORRUPT', 'Bundled runtime asset is missing: x')
      },
    })
  const { kind, backend, runtimeSetup } = await open()
  assert.equal(kind, 'unavailable')
  assert.match(String(printed.calls[0]?.arguments[0]), /Bundled runtime asset is missing: x$/)
  const { state, error, remediation } = runtimeSetup.status()
  assert.deepEqual(
    [state, error?.code, remediation?.code],
    ['degraded', 'RELEASE_CORRUPT', 'manual-development-setup'],
  )

  const life = new AppLife()
  const runtime = new RuntimeService({
    life,
    paths: { sourceDir: root, runtimeCacheDir: root },
    runtimeSetup,
    backend,
    backendKind: kind,
    sourceWork: new SourceWork(),
  })
  await runtime.prepareProject({ projectId: 'one' })
  assert.throws(() => runtime.startForegroundBash({ command: 'true' }), {
    code: 'RUNTIME_UNAVAILABLE',
    message: 'Secure guest Bash is unavailable.',
  })
  await assert.rejects(life.start(), /Instance app start is unavailable/)
  assert.equal(life.status().state, 'crashed')
  await runtime.disposeWorkloads()
  await runtime.disposeBackend()

  rmSync(join(appSync, 'protocol/wire.mjs'))
  await assert.rejects(open(), /Platform app-sync runtime is missing protocol\/wire.mjs/)
})
