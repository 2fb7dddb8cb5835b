/*
 * Hands a bug-report client what it needs of one host and registers it on the app's channels. The
 * workspace id, the details and the diagnostics are passed as functions, so each request sees the
 * app that is open at that moment and not the one open at start.
 */
import { join } from 'node:path'
import { registerBugReportIpc } from '../../updates/bug-reports/bug-report-channels.ts'
import { createBugReportClient } from '../../updates/bug-reports/bug-report-client.ts'
import { bugReportDetails } from '../../updates/bug-reports/report-texts.ts'
import { emptyDiagnosticsFile, sanitizeSupportFile } from '../../updates/bug-reports/support-file.ts'
import { supportServiceOrigin } from '../../updates/bug-reports/support-service.ts'
import type { Host } from '../host.ts'

/** Reports can be made at any time: with no app open, and while the application shuts down. */
export function joinBugReports(host: Host): void {
  const { application, clipboard } = host.desktop
  const client = createBugReportClient({
    directory: join(application.paths.data, 'support-drafts'),
    keyring: host.keyring,
    origin: supportServiceOrigin(application.packaged, process.env),
    getWorkspaceId: () => host.apps?.open?.id ?? null,
    getDetails: () => bugReportDetails(application.version),
    async getSupportData() {
      const app = host.apps?.open
      // An app's own export goes through the sanitizer. With no app open, the file is made from
      // the application alone.
      return app ? sanitizeSupportFile(await app.exportDiagnostics()) : emptyDiagnosticsFile(application)
    },
  })
  registerBugReportIpc(host.appIpc, client, {
    copy: (text) => clipboard.writeText(text),
    chooseSupportFile: host.dialogs.chooseSupportFile,
  })
}
