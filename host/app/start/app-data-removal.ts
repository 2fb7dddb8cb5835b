import { AppPorts } from '../../runtime/backend/app-ports.ts'
import { createSandboxDataRemoval } from '../../runtime/sandbox/sandbox-data.ts'
import { globalPaths } from '../../workspaces/paths.ts'
import type { Host } from '../host.ts'
import { runtimeLocations } from './locations.ts'

/** Removes for good what the browser and the sandbox keep of an app, outside of its own folder. */
export function createAppDataRemoval({
  window,
  locations,
  dataRoot,
}: Pick<Host, 'window' | 'locations' | 'dataRoot'>) {
  const ports = new AppPorts(globalPaths(dataRoot).appPortsPath)
  const removeSandboxData = createSandboxDataRemoval(runtimeLocations(locations, dataRoot))
  return async function removeAppData(localWorkspaceId: string): Promise<void> {
    for (const port of ports.of(localWorkspaceId)) await window.deleteStorage(`http://127.0.0.1:${port}`)
    await removeSandboxData(localWorkspaceId)
  }
}
