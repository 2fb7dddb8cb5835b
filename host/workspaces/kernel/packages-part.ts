import { loadAppRuntimeConfig } from '../../core/app-config/app-runtime-config.ts'
import { collectFailures } from '../../core/async/clean-up.ts'
import { errorCode, errorMessage, userMessageOf } from '../../core/coded-error.ts'
import { explainFailure } from '../../core/environment-fault.ts'
import type { SwitchNotice } from '../../core/records/app-records.ts'
import type { AppLife, HeldApp } from '../../runtime/app-life.ts'
import { MicrosandboxExecutionBackend } from '../../runtime/backend/execution-backend.ts'
import { createSystemPackageService } from '../../runtime/packages/system-package-service.ts'
import { describeFailure, rootCauseText } from '../../runtime/runtime-failure.ts'
import type { RuntimeService } from '../../runtime/runtime-service.ts'
import type { Audit } from '../diagnostics/audit.ts'
import type { KernelContext } from './kernel-context.ts'

const MAX_REASON = 200
const DEBIAN_KEYRING = '/usr/share/keyrings/debian-archive-keyring.gpg'

interface Needs {
  runtime: Pick<RuntimeService, 'backend'>
  audit: Audit
}

/** The Debian packages that the app declares. Null without the secure runtime. */
export function buildSystemPackages(
  {
    paths,
    quitting,
    sendEvent,
  }: Pick<KernelContext, 'quitting' | 'sendEvent'> & {
    paths: Pick<KernelContext['paths'], 'systemPackagesPath' | 'sourceDir'>
  },
  { runtime, audit }: Needs,
) {
  const { backend } = runtime
  if (!(backend instanceof MicrosandboxExecutionBackend)) return null
  /** Lent by whoever holds the app: the health check of a new layer starts it. */
  let held: HeldApp | null = null
  const service = createSystemPackageService({
    ledgerPath: paths.systemPackagesPath,
    backend,
    loadConfig: () => loadAppRuntimeConfig(paths.sourceDir),
    imageManifestDigest: backend.imageManifestDigest,
    repositoryUrl: null,
    signedBy: DEBIAN_KEYRING,
    signal: quitting,
    restartAndHealthCheck: async () => held?.start(),
    audit: (operation, detail) =>
      audit('system-packages', operation, `System packages: ${operation}`, detail),
  })
  const report = (operation: string, error: unknown) => {
    // By its code, a bug report knows the failed install of the app itself, and leaves out what that has printed.
    const message = `System packages could not be prepared: ${errorMessage(error)}`
    const detail = { code: errorCode(error), ...describeFailure(error), outcome: 'failed' }
    audit('system-packages', operation, message, detail)
  }

  return {
    ledger: () => service.ledger(),

    /**
     * The packages' step of an opening. A failure is reported, and the app opens with its last committed layer. Gives
     * what the person must know of packages that are missing.
     */
    settle: (life: Pick<AppLife, 'hold'>): Promise<SwitchNotice | null> =>
      life.hold('system packages', async (app) => {
        held = app
        const pending = await service.pending().catch(() => [])
        if (pending.length > 0) {
          const names = new Intl.ListFormat('en').format(pending)
          sendEvent('workspace-transition', { state: 'switching', step: `Installing ${names}…` })
        }
        let failures = await collectFailures([() => service.reconcile()])
        try {
          // The app may have failed on the old layer only for want of a package that it now declares.
          if ('applied' in (await service.applyDeclared())) failures = []
        } catch (error) {
          failures.push(error)
        }
        for (const error of failures) report('system_packages_open', error)
        // A health check has left the app running, and the services that follow would never hear it become ready.
        await app.stop()
        return failures.length === 0
          ? null
          : noticeOf(await service.missing().catch(() => []), failures.at(-1))
      }),

    /** The packages' step of a restore. As at an opening a failure is only reported: the app's own start decides. */
    async restore(app: HeldApp): Promise<void> {
      held = app
      await service.applyDeclared().catch((error) => report('system_packages_restore', error))
    },
  }
}

export type SystemPackages = NonNullable<ReturnType<typeof buildSystemPackages>>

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
