/*
 * Starts the model service and keeps what it reports until an app is open to record it.
 * `joinModels` holds one list that its two returned functions share: the service adds to it
 * through `report`, and a flush moves the list to the open app. A report tries that flush at once,
 * which does nothing while no app is open. So the caller has to run `recordModelDiagnostics` after
 * an app has opened, or earlier observations stay in the list until the next report.
 */
import { basename } from 'node:path'
import { agentPaths } from '../../assistant/models/agent-paths.ts'
import { ModelService } from '../../assistant/models/model-service.ts'
import { createProviderCredentialStore } from '../../assistant/models/provider-credentials.ts'
import { errorMessage } from '../../core/coded-error.ts'
import { parseServiceOrigin } from '../../core/net/service-origin.ts'
import { connectOverridesAllowed } from '../../membership/connect/connect-overrides.ts'
import type { Host, Observation } from '../host.ts'

function readModelEndpoint({ locations }: Host): string | undefined {
  const url = process.env.QUORLIN_MODEL_URL?.trim()
  if (!url || !connectOverridesAllowed({ packaged: locations.packaged, resourcesPath: locations.resources }))
    return
  return parseServiceOrigin(url, { loopback: true, label: 'QUORLIN_MODEL_URL' }).origin
}

/** The models' part of the start-up. Discovery runs beside the opening of the app, before any journal exists. */
export function joinModels(host: Host) {
  const unrecorded: Observation[] = []

  function recordModelDiagnostics(): void {
    const app = host.apps?.open
    // `splice(0)` empties the list before the first `record`, so an observation isn't recorded
    // twice, even if recording leads to another report.
    if (app) for (const observation of unrecorded.splice(0)) app.record(observation)
  }

  function report(observation: Observation): void {
    unrecorded.push(observation)
    recordModelDiagnostics()
  }

  function startModelService(): void {
    const credentials = createProviderCredentialStore(agentPaths(host.dataRoot).apiKeysPath, {
      keyring: host.keyring,
      onCorruptFile({ path, backupPath, error }) {
        const message = `Saved provider credentials were damaged and set aside as ${basename(backupPath)}; sign in again.`
        const detail = { path, backupPath, error: errorMessage(error) }
        // With no app open the report below merely waits in the list, so the console is told at
        // once.
        if (!host.apps?.open) console.error(message, detail.error)
        report({ kind: 'auth', operation: 'load', level: 'error', message, detail })
      },
    })
    host.modelService = new ModelService({
      globalRoot: host.dataRoot,
      appVersion: host.desktop.application.version,
      credentials,
      modelEndpoint: readModelEndpoint(host),
      onDiagnostic: report,
    })
  }

  return { startModelService, recordModelDiagnostics }
}
