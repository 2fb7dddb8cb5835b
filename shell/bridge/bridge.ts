/*
 * Hands the page the host's API from a global, or throws when it is absent.
 */
import type { ShellApi } from '../../host/core/ipc/channels.ts'
import { bridgeMissing } from './failure-texts.ts'

declare global {
  var quorlin: ShellApi | undefined
}

export function shellApi(): ShellApi {
  if (!globalThis.quorlin) throw new Error(bridgeMissing)
  return globalThis.quorlin
}
