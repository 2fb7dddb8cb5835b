import { loadAppRuntimeConfig } from '../../core/app-config/app-runtime-config.ts'
import { collectFailures } from '../../core/async/clean-up.ts'
import { MicrosandboxExecutionBackend } from '../../runtime/backend/execution-backend.ts'
import {
  createSystemPackageService,
  type SystemPackageService,
} from '../../runtime/packages/system-package-service.ts'
import { describeFailure, rootCauseText } from '../../runtime/runtime-failure.ts'
import type { RuntimeService } from '../../runtime/runtime-service.ts'
import type { Audit } from '../diagnostics/audit.ts'
import type { KernelContext } from './kernel-context.ts'

const DEBIAN_KEYRING = '/usr/share/keyrings/debian-archive-keyring.gpg'

interface Needs {
  runtime: RuntimeService
  audit: Audit
}

/** Null without the secure runtime. */
export function buildSystemPackages(
  {
    paths,
    quitting,
  }: Pick<KernelContext, 'quitting'> & {
    paths: Pick<KernelContext['paths'], 'systemPackagesPath' | 'sourceDir'>
  },
  { runtime, audit }: Needs,
): SystemPackageService | null {
  const { backend } = runtime
  if (!(backend instanceof MicrosandboxExecutionBackend)) return null
  return createSystemPackageService({
    ledgerPath: paths.systemPackagesPath,
    backend,
    loadConfig: () => loadAppRuntimeConfig(paths.sourceDir),
    imageManifestDigest: backend.imageManifestDigest,
    repositoryUrl: null,
    signedBy: DEBIAN_KEYRING,
    signal: quitting,
    // Not on the runtime's chain: a change of folders may stand there and wait for this very maintenance.
    async restartAndHealthCheck() {
      await runtime.ensureDependencies()
      await runtime.appRuntime.start()
    },
    audit: (operation, detail) =>
      audit('system-packages', operation, `System packages: ${operation}`, detail),
  })
}

/** The packages' step of an opening. A failure is reported, and the app opens with its last committed layer. */
export async function settleSystemPackages(
  packages: SystemPackageService,
  { runtime, audit }: Needs,
): Promise<void> {
  let failures = await collectFailures([() => packages.reconcile()])
  try {
    // The app may have failed on the old layer only for want of a package that it now declares.
    if ('applied' in (await packages.applyDeclared())) failures = []
  } catch (error) {
    failures.push(error)
  }
  for (const error of failures) reportFailure(audit, 'system_packages_open', error)
  // A health check has left the app running, and the services that follow would never hear it become ready.
  await runtime.appRuntime.stop()
}

/** The packages' step of a restore. As at an opening a failure is only reported: the app's own start decides. */
export async function restoreSystemPackages(packages: SystemPackageService, audit: Audit): Promise<void> {
  await packages.applyDeclared().catch((error) => reportFailure(audit, 'system_packages_restore', error))
}

function reportFailure(audit: Audit, operation: string, error: unknown): void {
  const message = `System packages could not be prepared: ${rootCauseText(error)}`
  audit('system-packages', operation, message, { ...describeFailure(error), outcome: 'failed' })
}
