/*
 * Puts together the application's long-lived services and hands back the few functions with which
 * the start-up sets them going. The registry, the model service and the device identity come
 * first, then Connect and the connections, and `createApps` joins them into the part that opens
 * and closes apps. Bug reports come last, since they ask `apps` which app is open. One promise,
 * `firstOpened`, ties the model service to the apps: what it reports is held until an app has
 * opened.
 */
import { basename, join } from 'node:path'
import { applyDesignPack } from '../../assistant/design/apply-design-pack.ts'
import { agentPaths } from '../../assistant/models/agent-paths.ts'
import { ModelService } from '../../assistant/models/model-service.ts'
import { createProviderCredentialStore } from '../../assistant/models/provider-credentials.ts'
import { installBuiltinSkills } from '../../assistant/prompt/builtin-skills.ts'
import { resolveOAuthBrokerSettings } from '../../connections/broker/broker-settings.ts'
import { ConnectionsService } from '../../connections/connections-service.ts'
import { errorMessage } from '../../core/coded-error.ts'
import { parseServiceOrigin } from '../../core/net/service-origin.ts'
import { ConnectClient } from '../../membership/connect/connect-client.ts'
import { connectOverridesAllowed } from '../../membership/connect/connect-overrides.ts'
import { resolveConnectSettings } from '../../membership/connect/connect-settings.ts'
import { ConnectCredentialStore } from '../../membership/connect/credential-store.ts'
import { DesktopConnect } from '../../membership/desktop-connect.ts'
import { type DeviceIdentity, loadDeviceIdentity } from '../../membership/device-identity.ts'
import { registerBugReportIpc } from '../../updates/bug-reports/bug-report-channels.ts'
import { createBugReportClient } from '../../updates/bug-reports/bug-report-client.ts'
import { bugReportDetails } from '../../updates/bug-reports/report-texts.ts'
import { emptyDiagnosticsFile, sanitizeSupportFile } from '../../updates/bug-reports/support-file.ts'
import { supportServiceOrigin } from '../../updates/bug-reports/support-service.ts'
import { globalPaths } from '../../workspaces/paths.ts'
import { WorkspaceRegistry } from '../../workspaces/registry/workspace-registry.ts'
import type { Apps, Host, Observation } from '../host.ts'
import { createAppDataRemoval } from './app-data-removal.ts'
import { createApps } from './apps.ts'

/**
 * The caller decides when the slow work begins and in which order, and it sees the failures: these
 * functions pass a rejection on.
 */
export interface Services {
  apps: Apps
  openLastApp(): Promise<void>
  /** Deletes what earlier runs could not, which may take long. The window must be up: it has data of apps too. */
  finishDeletions(): Promise<void>
  /** The assistant reads them; no app needs them to open. */
  installSkills(): Promise<void>
  /** Fails only when the service has another key than the one that this device trusts. */
  contactConnect(): Promise<unknown>
}

/**
 * Builds the services that exist once for the whole application. Each is given the earlier ones that it needs, so a
 * wrong order doesn't compile. Nothing here waits; what takes time begins with the functions that it returns.
 */
export function buildServices(host: Host): Services {
  const { locations, dataRoot, keyring, openExternal, sendEvent } = host
  const paths = globalPaths(dataRoot)
  const overrides = connectOverridesAllowed({
    packaged: locations.packaged,
    resourcesPath: locations.resources,
  })
  // The registry is handed its work on other parts as functions. Removing an app's data needs the
  // host, because the desktop holds some of it, such as what the app's page has stored.
  const registry = new WorkspaceRegistry({
    globalRoot: dataRoot,
    templateDir: locations.workspaceTemplate,
    removeRuntimeData: createAppDataRemoval(host),
    // The registry gives the starter folder as a third argument, while `applyDesignPack` takes it
    // in an options object.
    applyDesignPack: (sourceDir, packId, starterDir) => applyDesignPack(sourceDir, packId, { starterDir }),
  })
  // Models are looked for beside the opening of the app, whose journal takes what is found wrong.
  const firstOpened = Promise.withResolvers<void>()
  // Observations made before the first opening queue on the promise and are recorded in the order
  // in which they came. Later ones pass almost at once, as the promise stays resolved. If no
  // opening succeeds, they are not recorded at all.
  const reportModels = (observation: Observation) =>
    void firstOpened.promise.then(() => host.record(observation))
  const modelService = startModels(host, { overrides, report: reportModels })
  // Loaded once and shared, so that Connect and the apps present the same device.
  const deviceIdentity = loadDeviceIdentity({ secretPath: paths.deviceIdentityPath })
  const connect = createConnect(host, { overrides, registry, identity: deviceIdentity })
  const connections = new ConnectionsService({
    ...resolveOAuthBrokerSettings({ env: process.env, overrides }),
    paths,
    keyring,
    openExternal,
    emit: sendEvent,
  })
  const { apps, openLastApp, finishDeletions } = createApps(host, {
    registry,
    modelService,
    deviceIdentity,
    connect,
    connections,
  })
  // Needs `apps`, which it asks anew for each report, and so comes after `createApps`.
  serveBugReports(host, apps)
  return {
    apps,
    // Success alone releases the waiting model observations. A rejection skips `resolve` and
    // reaches the caller, who can end the start with it.
    openLastApp: () => openLastApp().then(firstOpened.resolve),
    finishDeletions,
    installSkills: () => installBuiltinSkills(agentPaths(dataRoot).skillsDir, locations.projectRoot),
    // With Connect turned off `connect` is null and this resolves to undefined, so the caller
    // needs no case for it. Being async, it also turns an exception thrown by `initialize` into a
    // rejection.
    contactConnect: async () => connect?.initialize(),
  }
}

function startModels(
  { desktop, dataRoot, keyring }: Host,
  { overrides, report }: { overrides: boolean; report: (observation: Observation) => void },
): ModelService {
  // Without permission for overrides the variable isn't even read, and the service gets no
  // endpoint of its own from here.
  const endpoint = overrides ? process.env.QUORLIN_MODEL_URL?.trim() : ''
  const credentials = createProviderCredentialStore(agentPaths(dataRoot).apiKeysPath, {
    keyring,
    onCorruptFile({ path, backupPath, error }) {
      const message = `Saved provider credentials were damaged and set aside as ${basename(backupPath)}; sign in again.`
      const detail = { path, backupPath, error: errorMessage(error) }
      // Written at once, because the report below waits for an app to open, and that may fail.
      console.error(message, detail.error)
      report({ kind: 'auth', operation: 'load', level: 'error', message, detail })
    },
  })
  return new ModelService({
    globalRoot: dataRoot,
    appVersion: desktop.application.version,
    credentials,
    modelEndpoint: endpoint
      ? parseServiceOrigin(endpoint, { loopback: true, label: 'QUORLIN_MODEL_URL' }).origin
      : undefined,
    onDiagnostic: report,
  })
}

/** Null while Connect is turned off. */
function createConnect(
  { dataRoot, keyring }: Host,
  {
    overrides,
    registry,
    identity,
  }: { overrides: boolean; registry: WorkspaceRegistry; identity: DeviceIdentity },
): DesktopConnect | null {
  const { connectConfigPath, connectPath } = globalPaths(dataRoot)
  const settings = resolveConnectSettings({ configFile: connectConfigPath, overrides })
  // Leaves before the client and its credential store are made. The callers must therefore reckon
  // with null, as `contactConnect` does.
  if (!settings.enabled) return null
  const client = new ConnectClient({
    baseUrl: settings.baseUrl,
    pinnedSigningKeyFingerprint: settings.signingKeyFingerprint,
    identity,
    credentials: new ConnectCredentialStore({ file: connectPath, keyring }),
  })
  // The client and `DesktopConnect` get the same identity; two different ones would speak for two
  // devices.
  return new DesktopConnect({ client, identity, registry })
}

/** Reports can be made at any time: with no app open, and while the application shuts down. */
function serveBugReports({ desktop, keyring, dialogs, appIpc }: Host, apps: Apps): void {
  const { application, clipboard } = desktop
  const client = createBugReportClient({
    directory: join(application.paths.data, 'support-drafts'),
    keyring,
    origin: supportServiceOrigin(application.packaged, process.env),
    // Asked at the time of the report, since the open app changes while this client lives on. With
    // no app open the report carries null.
    getWorkspaceId: () => apps.open?.id ?? null,
    getDetails: () => bugReportDetails(application.version),
    async getSupportData() {
      // Taken once, so that the check and the export concern the same app even if another is
      // opened meanwhile. The export passes through `sanitizeSupportFile` before it is handed on;
      // without an app an empty file takes its place.
      const { open } = apps
      return open ? sanitizeSupportFile(await open.exportDiagnostics()) : emptyDiagnosticsFile(application)
    },
  })
  registerBugReportIpc(appIpc, client, {
    copy: (text) => clipboard.writeText(text),
    chooseSupportFile: dialogs.chooseSupportFile,
  })
}
