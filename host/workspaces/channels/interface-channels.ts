import { writeJsonAtomic } from '../../core/files/json-file.ts'
import { sanitizeRendererDiagnostic } from '../../core/ipc/renderer-diagnostic.ts'
import type { WorkspaceKernel } from '../kernel/workspace-kernel.ts'

export function registerInterfaceChannels(kernel: WorkspaceKernel): void {
  const { journal, diagnostics, identity } = kernel
  const { ipc, dialogs } = kernel.options

  ipc.handle('ui-state', () => ({ zen: kernel.getZen() }))
  ipc.handle('set-zen', (_event, zen) => ({ zen: kernel.setZen(zen) }))

  ipc.handle('diag-report', (_event, report) => {
    const sanitized = sanitizeRendererDiagnostic(report, kernel.appUrl)
    if (sanitized) diagnostics.record({ ...sanitized, detail: sanitized })
  })
  ipc.handle('diagnostics-clear', () => journal.clear())
  ipc.handle('diagnostics-export', async () => {
    const path = await dialogs.chooseDiagnosticsExport()
    if (path === null) return { cancelled: true }
    writeJsonAtomic(path, journal.exportData(kernel.diagnosticMetadata()))
    return { exported: true }
  })

  ipc.handle('workspace-identity-get', () => identity.current())
  ipc.handle('workspace-identity-complete-onboarding', (_event, { name }) =>
    identity.completeOnboarding(name),
  )
}
