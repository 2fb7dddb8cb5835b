// Restores an app's disk from an image and dies before the commit. Arguments: data root, app id, image.
import { statSync } from 'node:fs'
import { openAppInGuest } from './app-in-guest.ts'

const [dataRoot, localWorkspaceId, image = ''] = process.argv.slice(2)
const { backend } = await openAppInGuest({ dataRoot, localWorkspaceId })
await backend.withMaintenance('app-data restore', async (lease) => {
  await lease.restoreFrom(image, { logicalBytes: statSync(image).size, rawSha256: 'a'.repeat(64) })
  process.kill(process.pid, 'SIGKILL')
})
