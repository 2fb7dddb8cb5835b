/*
 * Builds a connections service for tests, with a throwaway keyring and no browser.
 */
import { OAUTH_BROKER_ORIGIN } from '../../core/maker-addresses.ts'
import { globalPaths } from '../../workspaces/paths.ts'
import { ConnectionsService, type ConnectionsServiceOptions } from '../connections-service.ts'
import { TestKeyring } from './test-keyring.ts'

export function createTestConnectionsService(
  dataRoot: string,
  options: Partial<ConnectionsServiceOptions> = {},
) {
  // The options are spread last, so a test can replace each default given here, even the keyring.
  return new ConnectionsService({
    paths: globalPaths(dataRoot),
    keyring: new TestKeyring(),
    brokerBaseUrl: OAUTH_BROKER_ORIGIN,
    openExternal: () => Promise.reject(new Error('No browser opens here')),
    emit() {},
    ...options,
  })
}
