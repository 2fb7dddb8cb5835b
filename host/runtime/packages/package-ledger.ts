/*
 * Reads and writes the JSON ledger of an app's system packages. A read goes through three stages
 * in order: load the text, count the entries, then apply the schema, whose defaults fill in
 * whatever is absent. Unreadable files and other versions come out as an empty ledger, while a
 * version 1 ledger of the wrong shape throws.
 */
import { z } from 'zod'
import { readJsonFile, writeJsonAtomic } from '../../core/files/json-file.ts'
import { plainObject } from '../../core/loose-values.ts'

/**
 * These texts reach the caller as they are, because the reader throws the first issue's own
 * message.
 */
const INVALID_RECORD = 'System package ledger record is invalid'
const text = z.string('System package ledger text is invalid')
const textOrNull = text.nullable().default(null)

/**
 * Unknown keys of a package are dropped on reading, whereas an approval is a loose object and
 * keeps its details.
 */
const installedPackage = z.object(
  { name: text, version: text, reason: text.nullish(), approvedAt: text.nullish() },
  INVALID_RECORD,
)

const ledgerSchema = z.object(
  {
    version: z.literal(1),
    approvals: z
      .record(z.string(), z.looseObject({ status: text }, INVALID_RECORD), INVALID_RECORD)
      .default(() => ({})),
    packages: z.array(installedPackage, 'System package ledger packages are invalid').default(() => []),
    currentSnapshot: z
      .object({ path: text, digest: text, imageManifestDigest: text }, INVALID_RECORD)
      .nullable()
      .default(null),
    imageManifestDigest: textOrNull,
    updatedAt: textOrNull,
  },
  INVALID_RECORD,
)

/** Which packages an app's system layer holds, which snapshot that layer is, and every attempt to change it. */
export type SystemPackageLedger = z.output<typeof ledgerSchema>
export type InstalledPackage = z.output<typeof installedPackage>

const MAX_ENTRIES = 10_000

/** An imported ledger is a stranger's, and to judge a million faults takes 15 seconds. */
function isOverfull(stored: unknown): boolean {
  // Only sizes are looked at. A `packages` that is no array counts as 0 and is left for the schema
  // to refuse.
  const { packages, approvals } = plainObject(stored)
  const count = Array.isArray(packages) ? packages.length : 0
  return Math.max(count, Object.keys(plainObject(approvals)).length) > MAX_ENTRIES
}

function readStoredValue(path: string): unknown {
  try {
    // Accepting any value means that a failure here concerns the file or its JSON, never the
    // ledger's shape.
    return readJsonFile(path, z.unknown())
  } catch {
    // The declaration in the app's source is enough to install everything again.
    return null
  }
}

export function readSystemPackageLedger(path: string): SystemPackageLedger {
  const stored = readStoredValue(path) ?? {}
  if (isOverfull(stored)) throw new Error('System package ledger is too large')
  const record = z.looseObject({ version: z.unknown().optional() }).safeParse(stored)
  // A version other than 1, or none, is swapped for a bare version 1 record, so
  // `{"version":2,"packages":7}` gives an empty ledger. An array fails the check above and goes to
  // the full schema, which refuses it.
  const isEmpty = record.success && record.data.version !== 1
  const ledger = ledgerSchema.safeParse(isEmpty ? { version: 1 } : stored)
  if (!ledger.success) throw new Error(ledger.error.issues[0]!.message, { cause: ledger.error })
  return ledger.data
}

export function writeSystemPackageLedger(path: string, ledger: SystemPackageLedger): void {
  writeJsonAtomic(path, ledger)
}
