import { lstatSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { errorMessage } from '../../core/coded-error.ts'
import type { RuntimeRemediation } from '../../core/records/runtime-records.ts'
import type { Audit } from '../../workspaces/diagnostics/audit.ts'
import { AppPorts } from '../backend/app-ports.ts'
import { MicrosandboxExecutionBackend } from '../backend/execution-backend.ts'
import type { ExecutionBackend } from '../contract/execution-contract.ts'
import { GUEST_APP_SYNC } from '../policy/guest-layout.ts'
import type { RuntimeQuotas } from '../policy/runtime-quotas.ts'
import { PackageArchives, type Starter } from '../processes/package-archives.ts'
import { createSandboxDataRemoval } from '../sandbox/sandbox-data.ts'
import type { SourceWork } from '../source/source-work.ts'
import { getLocalSetup, type SetupOptions } from './local-setup.ts'
import { type ApplicationResources, applicationResourceRoots, runtimePlaces } from './runtime-places.ts'
import type { LocalRuntimeSetup, RuntimeSetup } from './runtime-setup.ts'
import { UnavailableExecutionBackend, unavailableRuntimeSetup } from './unavailable-runtime.ts'

const GUEST_PORT = 3000

/** Of the guest that installs the packages of starters, and holds no app. */
const STARTER_INSTANCE = '00000000-0000-4000-8000-000000000001'
const STARTER_WORKSPACE_MIB = 4096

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
  /** The package files of each starter, the template's first. */
  starters?: () => Starter['files'][]
  platform?: NodeJS.Platform
  audit?: Audit
}

export interface SecureRuntime {
  runtimeSetup: RuntimeSetup
  /** Where the guest finds the modules that its data store runs on. */
  appSyncRuntimeRoot: string
  kind: 'microsandbox' | 'unavailable'
  backend: ExecutionBackend
  packageArchives?: PackageArchives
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
  const { instanceId, quotas, sourceWork, closing, audit, starters = () => [] } = options
  let setup: LocalRuntimeSetup | null = null
  try {
    setup = getLocalSetup(options)
    await setup.becomeReady()
    const { assets, release } = setup
    const ports = new AppPorts(options.paths.appPortsPath)
    const guest = {
      guestPort: GUEST_PORT,
      cpus: quotas.cpus,
      memoryMiB: quotas.memoryMiB,
      maxProcesses: quotas.maxProcesses,
      commandTimeoutMs: quotas.commandTimeoutMs,
      maxCommandOutputBytes: quotas.commandOutputBytes,
      maxLogBytes: quotas.maxLogBytes,
      maxLogEntries: quotas.maxLogEntries,
      volumeLimits: quotas.volumesMib,
      audit: (operation: string, detail: Record<string, unknown>) =>
        audit?.('runtime', operation, `Secure runtime operation: ${operation}`, detail),
      volumeKind: platform === 'win32' ? ('disk' as const) : ('directory' as const),
      assets,
      msbHome,
      controlledRoot: runtimeRoot,
      imageReference: release.imageReference,
      imageManifestDigest: release.manifestDigest,
      repairImage: () => setup!.repairImage(),
      sourceWork,
      closing,
    }
    const { packageArchivesDir } = options.paths
    mkdirSync(packageArchivesDir, { recursive: true, mode: 0o700 })
    const backend = new MicrosandboxExecutionBackend({
      ...guest,
      instanceId,
      allocatePort: (tried) => ports.allocate(instanceId, tried),
      appSyncRuntimePath,
      packageArchivesPath: packageArchivesDir,
    })
    const packageArchives = new PackageArchives({
      folder: packageArchivesDir,
      starters: () =>
        starters().map((files, index) => ({
          files,
          archive: index === 0 ? resources.starterPackages : undefined,
        })),
      guestImage: { reference: release.imageReference, manifestDigest: release.manifestDigest },
      async emptyGuest() {
        // A killed process leaves its own.
        await createSandboxDataRemoval(options)(STARTER_INSTANCE)
        return new MicrosandboxExecutionBackend({
          ...guest,
          instanceId: STARTER_INSTANCE,
          volumeLimits: { ...quotas.volumesMib, workspace: STARTER_WORKSPACE_MIB },
          removeVolumesOnDispose: true,
        })
      },
    })
    return {
      runtimeSetup: setup,
      appSyncRuntimeRoot: GUEST_APP_SYNC,
      kind: 'microsandbox',
      backend,
      packageArchives,
    }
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
