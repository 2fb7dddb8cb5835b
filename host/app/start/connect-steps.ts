/*
 * Sets up this device's link to the connect service in two steps, so that making the client and
 * contacting the service can happen at different times. `startConnect` needs the registry and the
 * device identity on the host and leaves `host.connect` there; `contactConnect` then uses it.
 */
import { ConnectClient } from '../../membership/connect/connect-client.ts'
import { connectOverridesAllowed } from '../../membership/connect/connect-overrides.ts'
import { resolveConnectSettings } from '../../membership/connect/connect-settings.ts'
import { ConnectCredentialStore } from '../../membership/connect/credential-store.ts'
import { DesktopConnect } from '../../membership/desktop-connect.ts'
import { globalPaths } from '../../workspaces/paths.ts'
import type { Host } from '../host.ts'

export function startConnect(host: Host): void {
  const { locations, keyring, registry, deviceIdentity: identity } = host
  if (!registry || !identity) throw new Error('The registry and the device identity must be loaded first')
  const paths = globalPaths(host.dataRoot)
  const overrides = connectOverridesAllowed({
    packaged: locations.packaged,
    resourcesPath: locations.resources,
  })
  const settings = resolveConnectSettings({ configFile: paths.connectConfigPath, overrides })
  // Switched off in the settings, the service leaves `host.connect` unset. That is a normal state,
  // and `contactConnect` then does nothing.
  if (!settings.enabled) return
  const client = new ConnectClient({
    baseUrl: settings.baseUrl,
    pinnedSigningKeyFingerprint: settings.signingKeyFingerprint,
    identity,
    credentials: new ConnectCredentialStore({ file: paths.connectPath, keyring }),
  })
  host.connect = new DesktopConnect({ client, identity, registry })
}

/** Fails when the service has another key than the one that this device trusts. */
export async function contactConnect({ connect }: Host): Promise<void> {
  // A failure is passed on to the caller, which decides what it means for the start-up.
  await connect?.initialize()
}
