/*
 * Sets up an owner's workspace in a temporary folder, with real device identities and
 * certificates. The file written at creation is what `load` reads, so changes to a loaded
 * authority must be persisted before the next `load` can see them. The caller disposes of the
 * result to delete the folder.
 */
import { randomUUID } from 'node:crypto'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createOwnerWorkspaceAuthority, loadWorkspaceMeshAuthority } from '../authority/load-authority.ts'
import { issueCheckedMembershipCertificate } from '../authority/verified-records.ts'
import { type DeviceIdentity, loadDeviceIdentity } from '../device-identity.ts'

/** An owner with an authority file, and no Connect. */
export function certifiedWorkspace() {
  const folder = mkdtempSync(join(tmpdir(), 'quorlin-authority-'))
  // A random file name for each call gives each device a secret of its own.
  const newDevice = () => loadDeviceIdentity({ secretPath: join(folder, `${randomUUID()}.secret.json`) })
  const owner = newDevice()
  const file = join(folder, 'mesh-owner.secret.json')
  const workspaceId = randomUUID()
  const { workspace } = createOwnerWorkspaceAuthority({ file, workspaceId, ownerIdentity: owner })
  return {
    file,
    owner,
    workspace,
    newDevice,
    /** As after a new start of the application. */
    load: (options: { now?: () => number } = {}) =>
      loadWorkspaceMeshAuthority({ file, workspaceId, identity: owner, ...options }),
    // `changes` is spread last, so it can replace even the workspace, the owner or the device.
    certify: (
      device: DeviceIdentity,
      changes: Partial<Parameters<typeof issueCheckedMembershipCertificate>[0]> = {},
    ) => issueCheckedMembershipCertificate({ workspace, ownerIdentity: owner, device, ...changes }),
    [Symbol.dispose]: () => rmSync(folder, { recursive: true }),
  }
}
