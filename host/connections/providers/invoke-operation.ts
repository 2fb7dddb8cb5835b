/*
 * Runs one operation of a built-in connection through its provider's adapter. The slot is resolved
 * to a grant and the grant is checked before a token is fetched, with the scopes of that one
 * operation. A `detail` record is filled in along the way and goes to the journal on success and
 * on failure.
 */
import { hasErrorCode } from '../../core/coded-error.ts'
import type { DiagnosticJournal } from '../../workspaces/diagnostics/diagnostic-journal.ts'
import { connectionFailureDetail, isAwaitingPerson } from '../call-reports.ts'
import { connectionError } from '../connection-error.ts'
import type { AccessToken, TokenSource } from '../oauth/account-tokens.ts'
import type { GrantedSlot, WorkspaceSlots } from '../slots/workspace-slots.ts'
import { DRIVE_CONTENT_MAX_BYTES } from './drive-input.ts'
import type { ProviderAdapter } from './provider-adapter.ts'
import { builtinProvider, providerScopesFor } from './provider-catalog.ts'

/** A file of 5 MiB comes as base64, and when it is text also as that, which JSON may make twice as long. */
const MAX_RESULT_BYTES = 4 * DRIVE_CONTENT_MAX_BYTES

export interface InvokeOptions {
  slots: WorkspaceSlots
  tokens: TokenSource
  adapters: Readonly<Record<string, ProviderAdapter>>
  trustedContext: { localWorkspaceId: string; workspaceId: string }
  startOperation: DiagnosticJournal['startOperation']
}

export interface Invocation {
  slot: string
  operation: string
  input?: unknown
  signal?: AbortSignal
}

/** Runs one operation of a built-in slot. A token that the provider refuses is refreshed once. */
export async function invokeOperation(
  { slots, tokens, adapters, trustedContext, startOperation }: InvokeOptions,
  { slot, operation, input = {}, signal }: Invocation,
): Promise<unknown> {
  // Started before the slot is resolved, so a slot that can't be resolved is journalled as a
  // failed run too.
  const run = startOperation({
    subsystem: 'connections',
    operation: 'invoke',
    message: `Invoke ${operation}`,
    detail: { slot, operation },
  })
  // Filled in as the steps succeed: a failure whose `provider` is still null happened before the
  // grant was known.
  const detail: Record<string, unknown> = {
    slot,
    operation,
    provider: null,
    connectionId: null,
    repaired: false,
  }
  try {
    const granted = await slots.resolveGrantedSlot(slot)
    const { provider } = granted.definition
    const { connectionId } = granted.connection
    Object.assign(detail, { provider, connectionId })
    // Comes before the token is asked for, so a refused operation costs no token request and
    // reaches no adapter.
    assertOperationGranted(granted, operation)
    const adapter = adapters[provider]
    if (!adapter) throw connectionError('PROVIDER_UNAVAILABLE', `Provider adapter ${provider} is unavailable`)

    const scopes = providerScopesFor(provider, [operation])
    // Takes the token as an argument so that the second attempt can pass a new one with everything
    // else unchanged.
    const call = (token: AccessToken) =>
      adapter.invoke({ operation, input, token, signal, context: { ...trustedContext, slot } })
    const token = await tokens.accessToken(connectionId, scopes)
    // The repeated call runs inside this handler, so a second refusal isn't caught here again but
    // fails the run.
    const result = await call(token).catch(async (error) => {
      if (!hasErrorCode(error, 'REAUTH_REQUIRED')) throw error
      await tokens.refresh(connectionId, token.accessToken)
      // Set before the second attempt, so a failure after the refresh is still reported as
      // repaired.
      detail.repaired = true
      return call(await tokens.accessToken(connectionId, scopes))
    })
    // `JSON.stringify(undefined)` gives undefined, which `byteLength` would reject, hence the
    // null. The operation has already run by now, so this error withholds the result but undoes
    // nothing.
    if (Buffer.byteLength(JSON.stringify(result ?? null)) > MAX_RESULT_BYTES) {
      throw connectionError('RESULT_TOO_LARGE', 'Connection result exceeds the size limit')
    }
    run.succeed({ message: `Connection operation ${operation} completed`, detail })
    return result
  } catch (error) {
    run.fail({
      message: `Connection operation ${operation} failed`,
      detail: connectionFailureDetail(detail, error),
      severity: isAwaitingPerson(error) ? 'info' : 'error',
    })
    throw error
  }
}

/**
 * An operation must pass two lists: the definition declares it and the binding grants it. One that
 * is declared but not bound fails with `OPERATION_NOT_GRANTED`. Custom slots leave first, because
 * the audience check looks the provider up in the built-in catalog, which throws for an id it
 * doesn't hold.
 */
function assertOperationGranted(
  { slot, definition, binding, connection }: GrantedSlot,
  operation: string,
): void {
  if (definition.custom) {
    throw connectionError('INVALID_REQUEST', `${slot} is a custom connection; use connections.fetch`)
  }
  if (!definition.operations.includes(operation)) {
    throw connectionError('OPERATION_NOT_DECLARED', `Operation ${operation} is not declared for ${slot}`)
  }
  if (!binding.operations.includes(operation)) {
    throw connectionError('OPERATION_NOT_GRANTED', `Operation ${operation} is not granted for ${slot}`)
  }
  if (connection.audience !== builtinProvider(definition.provider).audience) {
    throw connectionError('AUDIENCE_MISMATCH', 'The connection token has the wrong audience')
  }
}
