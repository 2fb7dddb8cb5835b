import { lstatSync } from 'node:fs'
import { join } from 'node:path'
import { errorMessage } from '../../core/coded-error.ts'
import type { RuntimeRemediation } from '../../core/records/runtime-records.ts'
import type { Audit } from '../../workspaces/diagnostics/audit.ts'
import { AppPorts } from '../backend/app-ports.ts'
import { MicrosandboxExecutionBackend } from '../backend/execution-backend.ts'
import type { ExecutionBackend } from '../contract/execution-contract.ts'
import { GUEST_APP_SYNC } from '../policy/guest-layout.ts'
import type { RuntimeQuotas } from '../policy/runtime-quotas.ts'
import type { SourceWork } from '../source/source-work.ts'
import { getLocalSetup, type SetupOptions } from './local-setup.ts'
import { type ApplicationResources, applicationResourceRoots, runtimePlaces } from './runtime-places.ts'
import type { LocalRuntimeSetup, RuntimeSetup } from './runtime-setup.ts'
import { UnavailableExecutionBackend, unavailableRuntimeSetup } from './unavailable-runtime.ts'

const GUEST_PORT = 3000

const APP_SYNC_FILES = [
  'store.mjs',
  'bridge.mjs',
  'protocol.mjs',
  'package.json',
  'protocol/canonical.mjs',
  'protocol/membership.mjs',
  'protocol/data-generation.mjs',
  'protocol/wire.mjs',
]

const DEVELOPMENT_SETUP: RuntimeRemediation = {
  code: 'manual-development-setup',
  title: 'The development microVM image is not ready',
  steps: [
    'Run `node scripts/setup.mjs dev` in the project folder.',
    'Start the development build again with `npm run dev` when it is done.',
    'Generated execution remains disabled until the verified image is available.',
  ],
  detail: null,
}

export interface SecureRuntimeOptions extends SetupOptions {
  instanceId: string
  quotas: RuntimeQuotas
  sourceWork: SourceWork
  closing?: AbortSignal
  platform?: NodeJS.Platform
  audit?: Audit
}

export interface SecureRuntime {
  runtimeSetup: RuntimeSetup
  /** Where the guest finds the modules that its data store runs on. */
  appSyncRuntimeRoot: string
  kind: 'microsandbox' | 'unavailable'
  backend: ExecutionBackend
}

function requireAppSyncRuntime({ appSyncRuntimeDir }: ApplicationResources): string {
  for (const file of APP_SYNC_FILES) {
    if (!lstatSync(join(appSyncRuntimeDir, file), { throwIfNoEntry: false })?.isFile()) {
      throw new Error(`Platform app-sync runtime is missing ${file}`)
    }
  }
  return appSyncRuntimeDir
}

/** What runs this app's code; on a computer that can't, something that refuses and says why. */
export async function createSecureRuntime(options: SecureRuntimeOptions): Promise<SecureRuntime> {
  const { packaged, platform = process.platform } = options
  const resources = applicationResourceRoots(options)
  const appSyncRuntimePath = requireAppSyncRuntime(resources)
  const { msbHome, runtimeRoot } = runtimePlaces(options)
  const { instanceId, quotas, sourceWork, closing, audit } = options
  let setup: LocalRuntimeSetup | null = null
  try {
    setup = getLocalSetup(options)
    await setup.becomeReady()
    const { assets, release } = setup
    const ports = new AppPorts(options.paths.appPortsPath)
    const backend = new MicrosandboxExecutionBackend({
      instanceId,
      guestPort: GUEST_PORT,
      allocatePort: (tried) => ports.allocate(instanceId, tried),
      cpus: quotas.cpus,
      memoryMiB: quotas.memoryMiB,
      maxProcesses: quotas.maxProcesses,
      commandTimeoutMs: quotas.commandTimeoutMs,
      maxCommandOutputBytes: quotas.commandOutputBytes,
      maxLogBytes: quotas.maxLogBytes,
      maxLogEntries: quotas.maxLogEntries,
      volumeLimits: quotas.volumesMib,
      audit: (operation, detail) =>
        audit?.('runtime', operation, `Secure runtime operation: ${operation}`, detail),
      volumeKind: platform === 'win32' ? 'disk' : 'directory',
      appSyncRuntimePath,
      assets,
      msbHome,
      controlledRoot: runtimeRoot,
      imageReference: release.imageReference,
      imageManifestDigest: release.manifestDigest,
      repairImage: () => setup!.repairImage(),
      sourceWork,
      closing,
    })
    return { runtimeSetup: setup, appSyncRuntimeRoot: GUEST_APP_SYNC, kind: 'microsandbox', backend }
  } catch (error) {
    // Whoever started the application from a terminal reads there what helps.
    console.error(`Apps can't run on this computer now. ${errorMessage(error)}`)
    const found = setup?.status().remediation ?? null
    const runtimeSetup = unavailableRuntimeSetup(error, {
      developmentMode: !packaged,
      remediation: found ?? (packaged ? null : DEVELOPMENT_SETUP),
    })
    const backend = new UnavailableExecutionBackend(runtimeSetup.status())
    return { runtimeSetup, appSyncRuntimeRoot: GUEST_APP_SYNC, kind: 'unavailable', backend }
  }
}
