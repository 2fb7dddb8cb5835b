/*
 * Serves the interface state, diagnostics and workspace identity channels. Reports from the
 * renderer pass through a sanitizer before they are recorded, and an export writes the journal and
 * its metadata to a chosen path.
 */
import { writeFileAtomic } from '../../core/files/atomic-file.ts'
import { prettyJsonChunks } from '../../core/files/pretty-json-chunks.ts'
import { sanitizeRendererDiagnostic } from '../../core/ipc/renderer-diagnostic.ts'
import type { ValidatedIpc } from '../../core/ipc/validated-ipc.ts'
import { diagnosticMetadata } from '../kernel/diagnostic-metadata.ts'
import type { KernelContext } from '../kernel/kernel-context.ts'
import type { WorkspaceKernel } from '../kernel/workspace-kernel.ts'

export function registerInterfaceChannels(
  ipc: ValidatedIpc,
  kernel: WorkspaceKernel,
  { dialogs }: KernelContext,
): void {
  const { journal, diagnostics, identity, zen, app } = kernel

  ipc.handle('ui-state', () => ({ zen: zen.get() }))
  ipc.handle('set-zen', (_event, value) => ({ zen: zen.set(value) }))

  ipc.handle('diag-report', (_event, report) => {
    const sanitized = sanitizeRendererDiagnostic(report, app.url())
    // A report is dropped silently when the sanitizer returns nothing. Otherwise its fields are
    // recorded at the top level and once more as a whole under detail, both from the sanitized
    // copy.
    if (sanitized) diagnostics.record({ ...sanitized, detail: sanitized })
  })
  ipc.handle('diagnostics-clear', () => journal.clear())
  ipc.handle('diagnostics-export', async () => {
    const path = await dialogs.chooseDiagnosticsExport()
    // A null path ends the export before the journal is read or a file is written.
    if (path === null) return { cancelled: true }
    await writeFileAtomic(path, prettyJsonChunks(await journal.exportData(diagnosticMetadata(kernel))))
    return { exported: true }
  })

  ipc.handle('workspace-identity-get', () => identity.current())
  ipc.handle('workspace-identity-complete-onboarding', (_event, { name }) =>
    identity.completeOnboarding(name),
  )
}
