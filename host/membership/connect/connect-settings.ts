/*
 * Decides which Connect service a build talks to and which signing key it expects. Without
 * permission to override, the built-in settings are returned before the environment or a file is
 * looked at. Otherwise a variable comes before the file's field, and having no address means that
 * Connect is off. Bad values throw instead of falling back to a default.
 */
import { z } from 'zod'
import { userError } from '../../core/coded-error.ts'
import { readJsonFile } from '../../core/files/json-file.ts'
import { nonEmptyString } from '../../core/loose-values.ts'
import { CONNECT_ORIGIN, CONNECT_SIGNING_KEY_SHA256 } from '../../core/maker-addresses.ts'
import { parseServiceOrigin } from '../../core/net/service-origin.ts'
import { SHA256_HEX_PATTERN } from '../../core/schema-checks.ts'

export type ConnectSettings = Readonly<
  /** With an empty fingerprint the service's key is trusted on first use. */
  | { enabled: true; baseUrl: string; signingKeyFingerprint: string }
  | { enabled: false; baseUrl: null; signingKeyFingerprint: '' }
>

/** The service of the product's own builds. */
export const DEFAULT_CONNECT_SETTINGS: ConnectSettings = Object.freeze({
  enabled: true,
  baseUrl: CONNECT_ORIGIN,
  signingKeyFingerprint: CONNECT_SIGNING_KEY_SHA256,
})

const CONNECT_OFF: ConnectSettings = Object.freeze({
  enabled: false,
  baseUrl: null,
  signingKeyFingerprint: '',
})

export function parseConnectOrigin(url: string): string {
  return parseServiceOrigin(url, { loopback: true, label: 'QUORLIN_CONNECT_URL' }).origin
}

function readSettingsFile(path: string): Record<string, unknown> {
  try {
    // A null from the reader counts as a file without settings; other failures become one user
    // error that keeps its cause.
    return readJsonFile(path, z.looseObject({})) ?? {}
  } catch (cause) {
    throw userError('INVALID_CONNECT_SETTINGS', 'Connect settings file is unreadable', { cause })
  }
}

export function resolveConnectSettings({
  env = process.env,
  configFile,
  overrides = false,
}: {
  env?: NodeJS.ProcessEnv
  configFile?: string
  overrides?: boolean
} = {}): ConnectSettings {
  if (!overrides) return DEFAULT_CONNECT_SETTINGS
  const file = configFile ? readSettingsFile(configFile) : {}
  // An unset or empty variable falls through to the file. One made of spaces does not: it wins, is
  // trimmed to nothing and turns Connect off.
  const url = (env.QUORLIN_CONNECT_URL || nonEmptyString(file.baseUrl)).trim()
  if (!url) return CONNECT_OFF
  const baseUrl = parseConnectOrigin(url)
  const pinned = env.QUORLIN_CONNECT_SIGNING_KEY_SHA256 || nonEmptyString(file.signingKeyFingerprint)
  const signingKeyFingerprint = pinned.trim().toLowerCase()
  // An empty fingerprint skips the check because it means that no key is pinned.
  if (signingKeyFingerprint && !SHA256_HEX_PATTERN.test(signingKeyFingerprint)) {
    throw userError(
      'INVALID_CONNECT_SETTINGS',
      'QUORLIN_CONNECT_SIGNING_KEY_SHA256 must be a SHA-256 hex fingerprint',
    )
  }
  return Object.freeze({ enabled: true, baseUrl, signingKeyFingerprint })
}
