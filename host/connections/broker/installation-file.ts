import { chmodSync, readFileSync } from 'node:fs'
import { z } from 'zod'
import { hasErrorCode } from '../../core/coded-error.ts'
import { ed25519PublicJwk } from './broker-protocol.ts'

const installationFile = z.object({
  version: z.literal(1),
  algorithm: z.literal('Ed25519'),
  publicJwk: ed25519PublicJwk,
  encryptedPrivateKey: z.string(),
  createdAt: z.string(),
  certificate: z.string().nullable(),
  certificateExpiresAt: z.string().nullable(),
  /** Fixed by the first enrolment. */
  brokerSigningPublicJwk: ed25519PublicJwk.nullable(),
})

export type BrokerInstallationFile = z.output<typeof installationFile>

/** What a refusal calls each member that is not just part of the "identity file". */
const MEMBER_NAMES: Record<PropertyKey, string> = {
  publicJwk: 'public key',
  brokerSigningPublicJwk: 'public key',
  certificate: 'certificate',
  certificateExpiresAt: 'certificate',
}

/** Null when there is no file. A damaged one is refused and left as it is: its key may still be recovered. */
export function readInstallationFile(path: string): BrokerInstallationFile | null {
  try {
    chmodSync(path, 0o600)
  } catch {
    // Some file systems have no modes, and the read below tells of a missing file.
  }
  let value: unknown
  try {
    value = JSON.parse(readFileSync(path, 'utf8'))
  } catch (cause) {
    if (hasErrorCode(cause, 'ENOENT')) return null
    throw new Error('Broker installation identity file is unreadable', { cause })
  }
  const file = installationFile.safeParse(value)
  if (file.success) return file.data
  const member = file.error.issues[0]?.path[0] ?? ''
  throw new Error(`Broker installation ${MEMBER_NAMES[member] ?? 'identity file'} is invalid`)
}
