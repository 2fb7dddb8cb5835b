/*
 * Checks that a sealed workspace key can be opened only as the owner sealed it. One real package
 * is sealed, then changed a field at a time and signed again, and each case must fail with the
 * message of the check meant to catch it.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { signRecord } from '../../../runtime/app-sync/protocol/signed-record.mts'
import { certifiedWorkspace } from '../testing/certified-workspace.ts'
import { openSealedWorkspaceKey, sealWorkspaceKey } from './sealed-workspace-key.ts'

test('a sealed key opens only for its recipient, unchanged and from the owner', () => {
  using shared = certifiedWorkspace()
  const { owner, workspace } = shared
  const [recipient, other] = [shared.newDevice(), shared.newDevice()]
  // The old signature is dropped so that `open` can sign each changed body anew. Otherwise the
  // signature check would reject the changes before the later checks are reached.
  const { signature: _, ...body } = sealWorkspaceKey({ workspace, ownerIdentity: owner, recipient })
  const open = (change: object, signer = owner, recipientIdentity = recipient) =>
    openSealedWorkspaceKey({
      sealed: signRecord(signer, { ...body, ...change }),
      recipientIdentity,
      ownerPublicKeyPem: owner.publicKeyPem,
    })

  assert.deepEqual(open({}), workspace)
  assert.throws(() => open({}, owner, other), /scope is invalid/)
  assert.throws(() => open({}, other), /owner signature is invalid/)
  assert.throws(() => open({ ephemeralPublicKeyPem: owner.publicKeyPem }), /invalid ephemeral key/)
  // Renaming the recipient gets past the scope check, but the key was sealed to another device, so
  // decryption fails.
  assert.throws(() => open({ recipientDeviceId: other.deviceId }, owner, other), /authentication failed/)
  assert.throws(() => open({ keyEpoch: 2 }), /authentication failed/)
  // Sixteen base64url characters are 12 bytes, a tag length that GCM itself allows, so the full
  // length has to be demanded.
  assert.throws(() => open({ tag: body.tag.slice(0, 16) }), /authentication failed/)
})
