/*
 * Holds the fixed facts about each built-in provider and answers two lookups: the provider for an
 * id, and the scopes for a set of its operations. Both throw for a name that the catalog doesn't
 * hold, so callers get no undefined to handle.
 */
import { BUILT_IN_CONNECTION_OPERATIONS } from '../../core/app-config/connection-declarations.ts'
import { sortedTexts } from '../text-sets.ts'

export interface BuiltinProvider {
  id: string
  audience: string
  label: string
  revokeUrl: string
  userinfoUrl: string
  trustedHosts: readonly string[]
  /** The scopes that each operation needs. */
  operations: ReadonlyMap<string, readonly string[]>
}

/** Reaches only the files that were created through it. */
export const DRIVE_FILE_SCOPE = 'https://www.googleapis.com/auth/drive.file'

/**
 * The freeze covers the outer record only, not the provider objects in it. If no operations are
 * declared for the key, the `?.` leaves an empty map, and each operation is then unsupported.
 */
export const builtinConnectionProviders: Readonly<Record<string, BuiltinProvider>> = Object.freeze({
  'google-drive': {
    id: 'google-drive',
    audience: 'https://www.googleapis.com/',
    label: 'Google Drive',
    revokeUrl: 'https://oauth2.googleapis.com/revoke',
    userinfoUrl:
      'https://www.googleapis.com/drive/v3/about?fields=user(displayName,emailAddress,permissionId)',
    trustedHosts: [
      'accounts.google.com',
      'oauth2.googleapis.com',
      'openidconnect.googleapis.com',
      'www.googleapis.com',
    ],
    operations: new Map(
      BUILT_IN_CONNECTION_OPERATIONS['google-drive']?.map((operation) => [operation, [DRIVE_FILE_SCOPE]]),
    ),
  },
})

export function builtinProvider(id: string): BuiltinProvider {
  // An own-property test, since an id such as `constructor` would otherwise find what the record
  // inherits from `Object.prototype`.
  if (!Object.hasOwn(builtinConnectionProviders, id))
    throw new Error(`Unsupported connection provider: ${id}`)
  return builtinConnectionProviders[id]!
}

export function providerScopesFor(provider: string, operations: readonly string[]): string[] {
  const offered = builtinProvider(provider).operations
  return sortedTexts(
    operations.flatMap((operation) => {
      const scopes = offered.get(operation)
      // Throws instead of skipping the operation, so the list never silently lacks the scopes of
      // something that was asked for.
      if (!scopes) throw new Error(`Unsupported ${provider} operation: ${operation}`)
      return scopes
    }),
  )
}
