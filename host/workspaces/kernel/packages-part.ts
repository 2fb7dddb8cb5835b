import { loadAppRuntimeConfig } from '../../core/app-config/app-runtime-config.ts'
import { collectFailures } from '../../core/async/clean-up.ts'
import { userMessageOf } from '../../core/coded-error.ts'
import { explainFailure } from '../../core/environment-fault.ts'
import type { SwitchNotice } from '../../core/records/app-records.ts'
import { MicrosandboxExecutionBackend } from '../../runtime/backend/execution-backend.ts'
import {
  createSystemPackageService,
  type SystemPackageService,
} from '../../runtime/packages/system-package-service.ts'
import { describeFailure, rootCauseText } from '../../runtime/runtime-failure.ts'
import type { RuntimeService } from '../../runtime/runtime-service.ts'
import type { Audit } from '../diagnostics/audit.ts'
import type { KernelContext } from './kernel-context.ts'

const MAX_REASON = 200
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

/**
 * The packages' step of an opening. A failure is reported, and the app opens with its last committed layer. Gives what
 * the person must know of packages that are missing.
 */
export async function settleSystemPackages(
  { sendEvent }: Pick<KernelContext, 'sendEvent'>,
  packages: SystemPackageService,
  { runtime, audit }: Needs,
): Promise<SwitchNotice | null> {
  const pending = await packages.pending().catch(() => [])
  if (pending.length > 0) {
    const names = new Intl.ListFormat('en').format(pending)
    sendEvent('workspace-transition', { state: 'switching', step: `Installing ${names}…` })
  }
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
  return failures.length === 0 ? null : noticeOf(await packages.missing().catch(() => []), failures.at(-1))
}

function noticeOf(missing: string[], error: unknown): SwitchNotice | null {
  if (missing.length === 0) return null
  const names = missing.map((name) => `“${name}”`).join(', ')
  const failed = `System ${missing.length === 1 ? 'package' : 'packages'} ${names} couldn’t be installed.`
  const explained = explainFailure(error, failed)
  const message = explained === failed ? `${failed} ${userMessageOf(error) ?? aptReason(error)}` : explained
  return { tone: 'error', message }
}

/** apt's last error; it prints much before that. */
function aptReason(error: unknown): string {
  const lines = rootCauseText(error).split('\n')
  const reason = lines.findLast((line) => line.startsWith('E: '))?.slice(3) ?? lines[0]!
  return reason.slice(0, MAX_REASON)
}

/** The packages' step of a restore. As at an opening a failure is only reported: the app's own start decides. */
export async function restoreSystemPackages(packages: SystemPackageService, audit: Audit): Promise<void> {
  await packages.applyDeclared().catch((error) => reportFailure(audit, 'system_packages_restore', error))
}

function reportFailure(audit: Audit, operation: string, error: unknown): void {
  const message = `System packages could not be prepared: ${rootCauseText(error)}`
  audit('system-packages', operation, message, { ...describeFailure(error), outcome: 'failed' })
}
