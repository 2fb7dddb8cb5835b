import { existsSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { type RuntimeLocations, runtimePlaces } from '../setup/runtime-places.ts'
import { resolveMicrosandboxAssets } from './sandbox-assets.ts'
import { systemSnapshotRootOf } from './sandbox-identity.ts'
import { configureMicrosandbox, importMicrosandboxSdk } from './sandbox-library.ts'
import { SandboxResources } from './sandbox-resources.ts'

/** Removes for good what the sandbox library keeps for an app: its guest, its volumes, its snapshots. */
export function createSandboxDataRemoval(locations: RuntimeLocations) {
  return async function removeSandboxData(localWorkspaceId: string): Promise<void> {
    const { msbHome, runtimeRoot: controlledRoot, trustedRoots } = runtimePlaces(locations)
    // Where no app ever ran, the library may be missing too.
    if (!existsSync(join(msbHome, 'volumes'))) return
    configureMicrosandbox({ assets: resolveMicrosandboxAssets({ trustedRoots }), msbHome, controlledRoot })
    const resources = new SandboxResources({
      library: await importMicrosandboxSdk(),
      msbHome,
      instanceId: localWorkspaceId,
    })
    await resources.removeSandbox()
    await resources.removeVolumes()
    await resources.removeSnapshots()
    await rm(systemSnapshotRootOf(msbHome, localWorkspaceId), { recursive: true, force: true })
  }
}
