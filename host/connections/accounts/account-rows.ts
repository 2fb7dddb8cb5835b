/*
 * Translates between rows of the connections table and account records. Text and scopes are
 * normalised here for storing, `recordOf` checks the columns when a row is read, and
 * `connectionAccount` redacts a record before it goes further.
 */
import { tryParseJson } from '../../core/loose-values.ts'
import type { AccountStatus, ConnectionAccount } from '../../core/records/connection-records.ts'
import { redactSecretValues } from '../../core/redaction.ts'
import { sortedTexts } from '../text-sets.ts'

/** An account as it is stored. What leaves the main process is its `connectionAccount`. */
export type ConnectionRecord = ConnectionAccount

export type Row = Record<string, unknown>

const MAX_TEXT_LENGTH = 320

/**
 * Control characters become spaces before the trim, so `' a\nb '` gives `'a b'`. Null gives an
 * empty string, and the cut to the maximum length comes last.
 */
export function cleanedText(value: string | null): string {
  return (value ?? '')
    .replace(/\p{Cc}/gu, ' ')
    .trim()
    .slice(0, MAX_TEXT_LENGTH)
}

/**
 * Anything but an array counts as no scopes.
 */
export function normalizeScopes(scopes: unknown): string[] {
  return Array.isArray(scopes) ? sortedTexts(scopes.map((scope) => String(scope).trim())) : []
}

export function recordOf(row: Row): ConnectionRecord {
  function text(column: string): string {
    const value = row[column]
    if (typeof value !== 'string') throw new Error(`Invalid connection column: ${column}`)
    return value
  }
  // Null and the empty string both read as null, because the repository stores a missing label or
  // email as an empty string. A column of any other type still throws.
  const optionalText = (column: string) => (row[column] === null ? null : text(column) || null)
  return {
    connectionId: text('connection_id'),
    provider: text('provider_id'),
    providerAccountId: text('provider_account_id'),
    audience: text('audience'),
    label: optionalText('label'),
    email: optionalText('email'),
    scopes: normalizeScopes(tryParseJson(text('scopes_json'))),
    status: text('status') as AccountStatus,
    createdAt: text('created_at'),
    updatedAt: text('updated_at'),
  }
}

/** A provider chooses an account's names and scopes, and could put a token into any of them. */
export function connectionAccount(record: ConnectionRecord): ConnectionAccount {
  // Id, provider, audience, status and times pass unchanged; a null label or email stays null.
  return {
    ...record,
    providerAccountId: redactSecretValues(record.providerAccountId),
    label: record.label && redactSecretValues(record.label),
    email: record.email && redactSecretValues(record.email),
    scopes: record.scopes.map(redactSecretValues),
  }
}
