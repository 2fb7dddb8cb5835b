/*
 * Enrolls devices and recognizes them afterwards. A device proves that it holds its key by signing
 * its enrollment, which includes the hash of a token it chose; only that hash is stored. Later
 * calls present the token, and authenticate looks for a device row with the same id and hash.
 */
import { hash } from 'node:crypto'
import { z } from 'zod'
import { isOwnKey, parsePublicKey } from '../../../host/membership/device-identity.ts'
import { verifiedRecord } from '../../../runtime/app-sync/protocol/signed-record.mts'
import { CONNECT_ENROLLMENT_VERSION } from '../../../runtime/app-sync/protocol/wire.mts'
import { id, inputOf, Refusal, type Routes, verified } from './connect-call.ts'
import type { ConnectStore } from './connect-store.ts'

const PROOF_LIFETIME_MS = 300_000

/** The calls that need no token. */
export const openRoutes: Routes = {
  'GET /v1/status': ({ store }) => ({ signingPublicKeyPem: store.publicKeyPem }),

  'POST /v1/devices/enroll'(call) {
    const { store, now } = call
    const { authToken, proof, ...device } = inputOf(call, {
      version: z.literal(CONNECT_ENROLLMENT_VERSION),
      deviceId: id,
      publicKeyPem: z.string(),
      keyAgreementPublicKeyPem: z.string().refine((pem) => parsePublicKey(pem, 'x25519') !== null),
      authToken: z.string().regex(/^[\w-]{43}$/),
      proof: z.object({ timestamp: z.int(), nonce: id, signature: z.string() }),
    })
    const { deviceId, publicKeyPem, keyAgreementPublicKeyPem } = device
    const { signature, timestamp, nonce } = proof
    const authTokenHash = hash('sha256', authToken)
    // The order matters: the nonce is stored only after the key, the signature and the time have
    // passed, so a bad proof uses up no nonce.
    verified('INVALID_PROOF', () => {
      if (!isOwnKey(deviceId, publicKeyPem)) throw new Error('The device id is not the digest of its key.')
      verifiedRecord({ ...device, authTokenHash, timestamp, nonce }, signature, {
        publicKeyPem,
        failure: 'The proof is not signed by the device.',
      })
      if (Math.abs(timestamp - now) > PROOF_LIFETIME_MS) throw new Error('The proof is not of this time.')
      // Nonces this old can go, because the time check already refuses their proofs. With now at
      // 1,000,000, timestamps from 700,000 to 1,300,000 pass and nonces below 700,000 are deleted.
      store.run('DELETE FROM nonces WHERE timestamp < ?', now - PROOF_LIFETIME_MS)
      if (!store.run('INSERT OR IGNORE INTO nonces VALUES (?, ?)', nonce, timestamp))
        throw new Error('The proof has been used.')
    })
    // Enrolling again with the same key agreement key replaces the token hash, so the earlier
    // token stops working. With another key the WHERE fails, no row changes, and the call ends in
    // the 409 below.
    const enrolled = store.run(
      `INSERT INTO devices VALUES (?, ?, ?, ?) ON CONFLICT DO UPDATE SET tokenHash = excluded.tokenHash
       WHERE keyAgreementPublicKeyPem = excluded.keyAgreementPublicKeyPem`,
      deviceId,
      publicKeyPem,
      keyAgreementPublicKeyPem,
      authTokenHash,
    )
    if (!enrolled) throw new Refusal(409, 'DEVICE_KEYS_CHANGED', 'This device was enrolled with other keys.')
    return { enrolled: true, deviceId }
  },
}

export function authenticate(store: ConnectStore, deviceId: string, authorization = ''): string {
  const tokenHash = hash('sha256', /^Bearer (\S+)$/.exec(authorization)?.[1] ?? '')
  if (store.get('SELECT 1 FROM devices WHERE deviceId = ? AND tokenHash = ?', deviceId, tokenHash))
    return deviceId
  throw new Refusal(401, 'UNAUTHORIZED', 'This device is not enrolled with that token.')
}
