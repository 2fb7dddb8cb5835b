/*
 * Measures how long a joiner waits from the owner's approval until the shared app is on the
 * screen, for a small and a large source tree. Both installations run here against a local connect
 * service, and each reports the blocks of its main process meanwhile.
 */
import { randomTree } from '../../host/collaboration/shapes/testing/shape-devices.ts'
import { addNote, openJoinedApp, SYNCING, sharedNotes } from '../sharing/shared-notes.ts'
import { ConnectService } from '../stand-ins/connect/connect-service.ts'
import { type ClosedWorld, enterClosedWorld } from '../support/closed-world.ts'
import { writeTree } from '../support/write-tree.ts'
import { BLOCK_PROBE, longestBlockIn } from './blocks.ts'
import { inOwnProcess } from './own-process.ts'

/**
 * The totals are for the whole tree: 2,000 files in 50 MiB are about 26 KB each.
 */
const SOURCES = [
  { files: 100, mebibytes: 1 },
  { files: 2000, mebibytes: 50 },
]

export const joining = () => inOwnProcess(import.meta.filename)

/** The app has no packages to install, and the joiner doesn't wait for the next poll of its dialog. */
async function approvalToPaint(world: ClosedWorld, { files, mebibytes }: (typeof SOURCES)[number]) {
  // Disposed last, after both installations that use it, because `await using` ends in reverse
  // order.
  await using connect = await ConnectService.start()
  const environment = { ...BLOCK_PROBE, QUORLIN_CONNECT_URL: connect.url }
  await using owner = await world.install({ environment })
  await using joiner = await world.install({ environment })
  const { sourceDir } = await owner.addApp({ name: 'Notes', files: sharedNotes('shared') })
  writeTree(sourceDir, randomTree(files, mebibytes))
  // Its own text differs from the owner's, so that the wait for "shared" below can't be met by the
  // app that the joiner already had.
  await joiner.addApp({ name: 'Own', files: sharedNotes('own') })
  await Promise.all([owner.start(), joiner.start()])
  await Promise.all([addNote(owner, 'Hello'), joiner.appIsLive()])
  const { code = '' } = await owner.call('sharing-invite-create')
  const { requestId = '' } = await joiner.call('sharing-code-redeem', { code })
  // The clock may start only when the owner's side is up; otherwise its start would count as part
  // of joining.
  await owner.until('the Mesh of the owner', async () => (await owner.call('sharing-status')).sync, SYNCING)

  // Emptied so that the longest blocks are those after the approval, without those of the start.
  owner.output = ''
  joiner.output = ''
  const start = performance.now()
  await owner.call('sharing-approve', { requestKey: requestId })
  await openJoinedApp(joiner, requestId)
  await joiner.app.getByText('"shared"').waitFor({ timeout: SYNCING.seconds * 1000 })
  const seconds = ((performance.now() - start) / 1000).toFixed(1)
  return `approval to the joiner's painted app, ${files} files of ${mebibytes} MiB in all: ${seconds} s; longest block of the owner ${longestBlockIn(owner.output)}, of the joiner ${longestBlockIn(joiner.output)}`
}

if (import.meta.main) {
  const world = await enterClosedWorld({ installations: 2 })
  for (const source of SOURCES) console.log(await approvalToPaint(world, source))
  process.exit()
}
