/*
 * Makes the connections service from the broker settings and the host's keyring, and leaves it on
 * the host, where the apps' kernel expects it. The named fields follow the spread, so they win
 * over a broker setting of the same name.
 */
import { resolveOAuthBrokerSettings } from '../../connections/broker/broker-settings.ts'
import { ConnectionsService } from '../../connections/connections-service.ts'
import { connectOverridesAllowed } from '../../membership/connect/connect-overrides.ts'
import { globalPaths } from '../../workspaces/paths.ts'
import type { Host } from '../host.ts'

export function startConnections(host: Host): void {
  const { dataRoot, locations, keyring, openExternal, sendEvent } = host
  const overrides = connectOverridesAllowed({
    packaged: locations.packaged,
    resourcesPath: locations.resources,
  })
  host.connections = new ConnectionsService({
    ...resolveOAuthBrokerSettings({ env: process.env, overrides }),
    paths: globalPaths(dataRoot),
    keyring,
    openExternal,
    emit: sendEvent,
  })
}
