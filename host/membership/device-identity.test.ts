/*
 * Checks how a device identity is made, loaded again and refused, with real files in a temporary
 * folder that is deleted at the end. The first test covers the lasting id, the file mode,
 * signatures and the secret shared by two devices. The second damages a good file in several ways
 * and expects an exact message for each, with the file left as it was.
 */
import assert from 'node:assert/strict'
import { createHash, generateKeyPairSync } from 'node:crypto'
import { chmodSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { loadDeviceIdentity } from './device-identity.ts'

const folder = mkdtempSync(join(tmpdir(), 'device-identity-'))
after(() => rmSync(folder, { recursive: true, force: true }))

test('a device keeps the identity of its first start', () => {
  // The folder named made does not exist yet, so the first load has to create it too.
  const secretPath = join(folder, 'made', 'device.json')
  const first = loadDeviceIdentity({ secretPath })
  // Loosened on purpose, so that the 0o600 found below must come from the second load and not from
  // the creation.
  chmodSync(secretPath, 0o644)
  const again = loadDeviceIdentity({ secretPath })
  assert.equal(statSync(secretPath).mode & 0o777, 0o600)
  assert.deepEqual(again.publicMetadata, first.publicMetadata)
  // Strips the header, footer and line breaks to get the DER bytes, and so works out the id apart
  // from the tested code.
  const der = Buffer.from(first.publicKeyPem.replace(/-----.*-----|\n/g, ''), 'base64')
  assert.equal(first.deviceId, createHash('sha256').update(der).digest('hex'))

  // The letter outside ASCII shows that text is signed as UTF-8, since the same text is verified
  // as bytes. An Ed25519 signature has 64 bytes.
  const signature = first.sign('über')
  assert.equal(signature.length, 64)
  assert.equal(again.verify(Buffer.from('über'), signature.toString('base64url')), true)
  assert.equal(again.verify('other', signature), false)

  const peer = loadDeviceIdentity({ secretPath: join(folder, 'peer.json') })
  assert.deepEqual(
    first.deriveSharedSecret(peer.keyAgreementPublicKeyPem),
    peer.deriveSharedSecret(first.keyAgreementPublicKeyPem),
  )
  // The peer's signing key is a readable public key, so it is refused for its type and not for its
  // form.
  assert.throws(
    () => first.deriveSharedSecret(peer.publicKeyPem),
    /^Error: Peer key agreement key must be X25519$/,
  )
})

test('a damaged identity is refused and never replaced', () => {
  const path = join(folder, 'damaged.json')
  loadDeviceIdentity({ secretPath: path })
  const good = JSON.parse(readFileSync(path, 'utf8'))
  const otherKey = generateKeyPairSync('rsa', { modulusLength: 1024 }).privateKey.export({
    type: 'pkcs8',
    format: 'pem',
  })
  // From the third case on, one field of a good secret is changed, in the order in which loading
  // checks them, so the expected check is the one that fails.
  const cases: [content: unknown, reason: string][] = [
    ['{"version": 1', `could not read device identity secret ${path}`],
    [[], `device identity secret is invalid JSON object: ${path}`],
    [{ ...good, version: 2 }, `unsupported device identity secret version in ${path}`],
    [{ ...good, algorithm: 'rsa' }, `unsupported device identity algorithm in ${path}: rsa`],
    [{ ...good, privateKeyPem: 'x' }, `device identity secret is missing privateKeyPem: ${path}`],
    [
      { ...good, keyAgreementPrivateKeyPem: undefined },
      `device identity key agreement secret is incomplete or invalid; preserve it and use a fresh isolated root: ${path}`,
    ],
    [{ ...good, privateKeyPem: 'a PRIVATE KEY' }, 'device identity private key is unreadable'],
    [
      { ...good, privateKeyPem: good.keyAgreementPrivateKeyPem },
      'device identity signing key must be Ed25519',
    ],
    [{ ...good, keyAgreementPrivateKeyPem: otherKey }, 'device identity key agreement key must be X25519'],
  ]
  for (const [content, message] of cases) {
    // A string is written as it is, which the cut-off JSON needs. Stringifying the others drops
    // the undefined key, so that case tests a missing field.
    const text = typeof content === 'string' ? content : JSON.stringify(content)
    writeFileSync(path, text)
    assert.throws(() => loadDeviceIdentity({ secretPath: path }), { message })
    assert.equal(readFileSync(path, 'utf8'), text)
  }
})
