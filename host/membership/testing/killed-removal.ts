import fs from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { Device } from './sharing-devices.ts'

// As a child process: node killed-removal.ts <the owner's data root> <Connect's URL> <device id> <n>
// Every durable step of a removal ends in a rename. The process kills itself at the n-th moment right before
// or right after one, and ends normally when the removal has fewer.
const [root, baseUrl, removedDeviceId, killAt] = process.argv.slice(2) as [string, string, string, string]
const owner = new Device(root, { baseUrl })
await owner.connect.prepareWorkspace(owner.workspace)

let moments = 0
function moment(): void {
  if (++moments === Number(killAt)) process.kill(process.pid, 'SIGKILL')
}

const { renameSync } = fs
fs.renameSync = (from, to) => {
  moment()
  renameSync(from, to)
  moment()
}
syncBuiltinESMExports()

await owner.connect.removeMember(owner.workspace, removedDeviceId)
await owner.connect.dispose()
