/*
 * Gives the page its typed host bridge, or throws when `quorlin` is unset.
 */
import type { ShellApi } from '../../host/core/channels.ts'
import { bridgeMissing } from '../texts/failures.ts'

declare global {
  var quorlin: ShellApi | undefined
}

export function shellApi(): ShellApi {
  if (!globalThis.quorlin) throw new Error(bridgeMissing)
  return globalThis.quorlin
}
