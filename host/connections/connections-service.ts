/*
 * Builds the device-wide parts for outside accounts and wires them together: the broker identity
 * and client, the account database, the vault and the OAuth coordinator. Listing reads from the
 * repository, while sign-ins and disconnections go through the coordinator. `forWorkspace` passes
 * the same device parts to each workspace, so all of them work on one set of accounts. `dispose`
 * ends the service, as it closes the database.
 */
import type { SendShellEvent } from '../core/ipc/channels.ts'
import type { ConnectionAccount } from '../core/records/connection-records.ts'
import type { GlobalPaths } from '../workspaces/paths.ts'
import { connectionAccount } from './accounts/account-rows.ts'
import { ConnectionRepository } from './accounts/connection-repository.ts'
import { CredentialVault } from './accounts/credential-vault.ts'
import type { Keyring } from './accounts/keyring.ts'
import { OAuthBrokerClient } from './broker/broker-client.ts'
import { BrokerInstallationIdentity } from './broker/installation-identity.ts'
import { type Disconnection, OAuthCoordinator } from './oauth/oauth-coordinator.ts'
import { GoogleDriveAdapter } from './providers/google-drive-adapter.ts'
import type { ResolveHostname } from './proxy/pinned-fetch.ts'
import {
  createWorkspaceConnections,
  type DeviceConnections,
  type WorkspaceConnections,
  type WorkspaceConnectionsOptions,
} from './workspace-connections.ts'

/**
 * The paths belong to the device, not to a workspace. `resolveHostname` is handed on as it is,
 * also when it is left out.
 */
export interface ConnectionsServiceOptions {
  paths: Pick<GlobalPaths, 'connectionsDbPath' | 'brokerInstallationPath'>
  keyring: Keyring
  brokerBaseUrl: string
  openExternal(url: string): Promise<void>
  emit: SendShellEvent
  resolveHostname?: ResolveHostname
}

/** The outside accounts of this device. It exists once; an app reaches it only through `forWorkspace`. */
export class ConnectionsService {
  readonly repository: ConnectionRepository
  readonly vault: CredentialVault
  /**
   * One object shared by every `forWorkspace` call: a second repository or coordinator here would
   * split the state that workspaces have in common.
   */
  readonly #device: DeviceConnections

  constructor({
    paths,
    keyring,
    brokerBaseUrl,
    openExternal,
    emit,
    resolveHostname,
  }: ConnectionsServiceOptions) {
    // The order follows the dependencies: the client needs the identity, and the coordinator needs
    // the client, the repository and the vault. The identity and the vault must get the same
    // keyring.
    const identity = new BrokerInstallationIdentity({ secretPath: paths.brokerInstallationPath, keyring })
    const brokerClient = new OAuthBrokerClient({ baseUrl: brokerBaseUrl, identity, openExternal })
    const repository = new ConnectionRepository({ dbPath: paths.connectionsDbPath })
    const vault = new CredentialVault({ keyring })
    const oauth = new OAuthCoordinator({
      repository,
      vault,
      brokerClient,
      openExternal,
      resolveHostname,
      // Progress of a sign-in reaches the shell through this one channel.
      onEvent: (event) => emit('connection-oauth-event', event),
    })
    // The keys are provider names, and each adapter has to stand under the name its accounts
    // carry.
    const adapters = { 'google-drive': new GoogleDriveAdapter() }
    this.repository = repository
    this.vault = vault
    this.#device = { repository, vault, oauth, adapters, resolveHostname, emit }
  }

  /**
   * Rows pass through `connectionAccount`, so callers get the account view and not the
   * repository's own record. Without a provider the list is not narrowed.
   */
  listAccounts(provider?: string): ConnectionAccount[] {
    return this.repository.list({ provider }).map(connectionAccount)
  }

  /** Bindings that name the account stay; their slots show as not connected. */
  disconnect(connectionId: string): Promise<Disconnection> {
    return this.#device.oauth.disconnect(connectionId)
  }

  cancelOAuth(): { cancelled: true } {
    return this.#device.oauth.cancel()
  }

  forWorkspace(options: WorkspaceConnectionsOptions): WorkspaceConnections {
    return createWorkspaceConnections(this.#device, options)
  }

  /**
   * The cancellation comes first, so a sign-in under way is told to stop while the repository is
   * still open.
   */
  dispose(): void {
    this.cancelOAuth()
    this.repository.close()
  }
}
