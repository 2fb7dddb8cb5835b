/*
 * Measures how much processor time two connected installations use while nobody does anything. An
 * owner shares an app, a member joins it, and both must show the app and see a peer before the
 * measurement begins.
 */
import { approveJoin, openJoinedApp, SYNCING } from '../sharing/shared-notes.ts'
import { ConnectService } from '../stand-ins/connect/connect-service.ts'
import { enterClosedWorld } from '../support/closed-world.ts'
import { inOwnProcess } from './own-process.ts'
import { idlePercentOfACore } from './process-usage.ts'

/** Two passes of the Mesh's maintenance. */
const IDLE_MS = 60_000

export function idleShared(): string {
  return inOwnProcess(import.meta.filename)
}

async function measure(): Promise<string> {
  const world = await enterClosedWorld({ installations: 2 })
  const service = await ConnectService.start()
  // Both installations get the same service address, through which the joining goes.
  const install = () => world.install({ environment: { QUORLIN_CONNECT_URL: service.url } })
  await using owner = await install()
  await using member = await install()
  await owner.addApp({ name: 'Plants' })
  await member.addApp({ name: 'Own', files: { 'index.html': '' } })
  await Promise.all([owner.start(), member.start()])
  await owner.appIsLive()
  await openJoinedApp(member, (await approveJoin(owner, member)).requestId)
  // Without this wait, the work of the first synchronisation would count as idle time.
  for (const quorlin of [owner, member]) {
    await quorlin.app.getByRole('main').waitFor({ timeout: SYNCING.seconds * 1000 })
    await quorlin.until('a peer', async () => (await quorlin.call('sharing-status')).sync?.peers[0], SYNCING)
  }
  // Both are watched over the same minute, since each one's connection also gives the other
  // something to do.
  const used = await Promise.all([owner, member].map(({ pid }) => idlePercentOfACore(pid, IDLE_MS)))
  return `an idle window with the blank app shared and connected: ${used[0]} % of a core for the owner, ${used[1]} % for a member (at most 2)`
}

if (import.meta.main) {
  console.log(await measure())
  process.exit(0)
}
