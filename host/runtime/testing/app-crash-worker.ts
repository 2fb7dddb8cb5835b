/*
 * Opens an app in a guest and brings it into the middle of an install or a restore, where it can
 * be killed. Progress goes to standard output, one line for each event.
 */
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { openAppInGuest, SMALL_APP } from './app-in-guest.ts'

// Does what its arguments say with the app that they name, until the test kills it.
const [dataRoot, localWorkspaceId, action, mark] = process.argv.slice(2) as [string, string, string, string]
const app = { command: ['node', 'server.mjs', mark] }
const { backend, life, project, events, paths, write } = await openAppInGuest({
  dataRoot,
  localWorkspaceId,
  files: { ...SMALL_APP, 'quorlin.json': JSON.stringify({ version: 2, app }) },
})
// Replaces the array's own `push`, so events are printed as they come and not kept.
events.push = (event) => {
  process.stdout.write(`${event.status?.phase ?? event.status?.state ?? event.name}\n`)
  return 0
}
rmSync(join(paths.sourceDir, 'package.json'), { force: true })
if (action === 'install') {
  await backend.startShell('echo install > /state/kept').result
  // The preinstall script sleeps for 73 seconds, which holds the install open.
  write({ 'package.json': JSON.stringify({ scripts: { preinstall: `sh -c "sleep 73; : ${mark}"` } }) })
}
await life.start()
if (action === 'restore') {
  const { id } = await project.create('kept')
  for (;;) await project.restore(id)
}
