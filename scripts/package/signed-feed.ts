/*
 * Makes the keys, records and signatures of the update feed, without touching a file.
 * `releaseRecord` describes a release, and `signRelease` turns that record into the envelope that
 * is served.
 */
import { createPublicKey, generateKeyPairSync, sign } from 'node:crypto'
import type { Artifact, UpdateInfo, UpdateReleaseRecord } from '../../host/updates/feed/release-record.ts'
import {
  type SignedUpdateEnvelope,
  UPDATE_SIGNATURE_DOMAIN,
} from '../../host/updates/feed/signed-envelope.ts'
import type { UpdateTarget } from '../../host/updates/feed/update-targets.ts'

/** A private Ed25519 key in PEM. */
export function createSigningKey(): string {
  return generateKeyPairSync('ed25519').privateKey.export({ type: 'pkcs8', format: 'pem' }).toString()
}

export function publicKeyOf(signingKey: string): string {
  return createPublicKey(signingKey).export({ type: 'spki', format: 'pem' }).toString()
}

export interface ReleaseFacts extends Pick<UpdateInfo, 'version' | 'releaseNotes' | 'stagingPercentage'> {
  artifact: Artifact
  minimumOS?: string
}

export function releaseRecord(
  { platform, arch, channel }: UpdateTarget,
  { artifact, minimumOS = '0.0.0', ...info }: ReleaseFacts,
): UpdateReleaseRecord {
  // `info` still holds the version, so it stands here and at the top of the record. Notes or a
  // staging share left undefined vanish when the record becomes JSON.
  const updateInfo = {
    ...info,
    minimumSystemVersion: minimumOS,
    files: [artifact],
    releaseDate: new Date().toISOString(),
  }
  return {
    schema: 1,
    product: 'quorlin',
    platform,
    arch,
    channel,
    version: info.version,
    minimumOS,
    updateInfo,
  }
}

export function signRelease(record: object, keyId: string, signingKey: string): SignedUpdateEnvelope {
  const payload = Buffer.from(JSON.stringify(record))
  // Ed25519 has its hash built in, so no algorithm is named. The domain is signed but not sent:
  // whoever verifies must put it before the decoded payload bytes.
  const signature = sign(null, Buffer.concat([UPDATE_SIGNATURE_DOMAIN, payload]), signingKey)
  return { keyId, payload: payload.toString('base64'), signature: signature.toString('base64') }
}
