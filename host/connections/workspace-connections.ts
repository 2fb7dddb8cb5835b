/*
 * Joins what the apps of the device share with what belongs to one app, and hands back a frozen
 * set of functions bound to both. Slot status, review, binding and revocation go to one
 * WorkspaceSlots instance. Saving a key, signing in, invoking and proxying go to separate
 * functions, which get the same merged parts with that instance among them, so the calls of one
 * app act on the same slots.
 */
import type { SendShellEvent } from '../core/ipc/channels.ts'
import type { WorkspaceConfigStore } from '../workspaces/config-store.ts'
import type { ConnectionRepository } from './accounts/connection-repository.ts'
import type { CredentialVault } from './accounts/credential-vault.ts'
import type { ConnectionAudit } from './call-reports.ts'
import type { OAuthCoordinator } from './oauth/oauth-coordinator.ts'
import { type Invocation, type InvokeOptions, invokeOperation } from './providers/invoke-operation.ts'
import type { ResolveHostname } from './proxy/pinned-fetch.ts'
import { type ProxyCall, proxyRequest } from './proxy/request-proxy.ts'
import { type ApiKeyEntry, saveApiKey } from './slots/save-api-key.ts'
import { type SlotSignIn, signInSlot } from './slots/sign-in-slot.ts'
import { type Grant, type LoadDeclaration, WorkspaceSlots } from './slots/workspace-slots.ts'

/** What all apps of the device share. */
export interface DeviceConnections {
  repository: ConnectionRepository
  vault: CredentialVault
  oauth: OAuthCoordinator
  adapters: InvokeOptions['adapters']
  resolveHostname?: ResolveHostname
  emit: SendShellEvent
}

export interface WorkspaceConnectionsOptions {
  localWorkspaceId: string
  workspaceId: string
  loadDeclaration: LoadDeclaration
  configStore: WorkspaceConfigStore
  audit: ConnectionAudit
  startOperation: InvokeOptions['startOperation']
  onBound?(): void
}

/** One app's way to the device's accounts. No result and no error of it holds a credential. */
export function createWorkspaceConnections(device: DeviceConnections, app: WorkspaceConnectionsOptions) {
  const { localWorkspaceId, workspaceId } = app
  // Frozen because this one object goes both to the caller and to the functions below: a caller
  // cannot change the ids they receive.
  const trustedContext = Object.freeze({ localWorkspaceId, workspaceId })
  // Carries the local id, so a listener can tell whose connections changed.
  const changed = () => device.emit('connections-changed', { workspace: localWorkspaceId })
  const slots = new WorkspaceSlots({ ...app, repository: device.repository, changed })
  // Later entries win: a name in both device and app takes the app's value, and slots, tokens and
  // trustedContext replace whatever the spreads brought.
  const parts = { ...device, ...app, slots, tokens: device.oauth, trustedContext }

  return Object.freeze({
    trustedContext,
    status: (options?: { includeLocalIds?: boolean }) => slots.status(options),
    reconcileBindings: () => slots.reconcileBindings(),
    review: (slot: string, digest: string) => slots.review(slot, digest),
    bind: (grant: Grant) => slots.bind(grant),
    revoke: (slot: string) => slots.revoke(slot),
    saveApiKey: (entry: ApiKeyEntry) => saveApiKey(parts, entry),
    signIn: (request: SlotSignIn) => signInSlot(parts, request),
    invoke: (invocation: Invocation) => invokeOperation(parts, invocation),
    request: (slot: string, request: unknown, call?: ProxyCall) => proxyRequest(parts, slot, request, call),
  })
}

export type WorkspaceConnections = ReturnType<typeof createWorkspaceConnections>
