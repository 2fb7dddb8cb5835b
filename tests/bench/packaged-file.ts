/*
 * Compares the start of a packaged release with that of the built app, then times an update and
 * looks for stalls while a new file is put in place. Two releases are packed once and serve all
 * the measurements: the older one is started and replaced, the newer one takes its place. The
 * measurements follow one another, so that they don't slow each other down.
 */
import { copyFileSync, mkdtempSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { hashArtifactFile } from '../../host/updates/feed/artifact-hash.ts'
import { replaceAppImage } from '../../host/updates/installers/app-image.ts'
import { actAsOrdinaryUser } from '../../host/updates/testing/sample-release.ts'
import { type ClosedWorld, enterClosedWorld, type Installation } from '../support/closed-world.ts'
import { installPackaged, packReleases } from '../updates/packaged-installation.ts'
import { inOwnProcess } from './own-process.ts'
import { seconds, watchLoop } from './timing.ts'

type Releases = Awaited<ReturnType<typeof packReleases>>

const ROUNDS = 5

export function packagedFile(): string {
  return inOwnProcess(import.meta.filename)
}

/** Seconds to a usable page, of each start. The two take turns, so that a busy moment can't favour one. */
async function starts(world: ClosedWorld, file: string) {
  await using packaged = await world.install({ command: [file] })
  await using built = await world.install()
  const times = { packaged: [] as number[], built: [] as number[] }
  // The `<=` makes six starts of each: round 0 is the cold one, and five more follow.
  for (let round = 0; round <= ROUNDS; round++) {
    times.packaged.push(await secondsToStart(packaged))
    times.built.push(await secondsToStart(built))
  }
  return times
}

async function secondsToStart(quorlin: Installation): Promise<number> {
  const time = await seconds(() => quorlin.start())
  // Node writes its compile cache at an orderly exit.
  await quorlin.quit()
  return time
}

/**
 * Installs the older release anew and waits until the update is ready, so the download isn't part
 * of the time. The clock covers only the restart, up to the window's return.
 */
async function readyToNewWindow(world: ClosedWorld, releases: Releases): Promise<number> {
  await using quorlin = (await installPackaged(world, releases)).quorlin
  await quorlin.start()
  await quorlin.appIsLive()
  // A check answers at once while the scheduled one's download runs.
  const isReady = async () => (await quorlin.call('app-update-check')).state === 'ready'
  await quorlin.until('the download', isReady, { seconds: 180, every: 250 })
  return await seconds(async () => {
    // The window may close before it has the answer.
    await quorlin.call('app-update-restart').catch(() => {})
    await quorlin.cameBack()
  })
}

async function longestBlockMs({ older, newer }: Releases): Promise<number> {
  // Stays in force until the function returns, and so covers the replacement too.
  using _user = actAsOrdinaryUser()
  // A copy in a fresh folder is replaced, which leaves the packed release as it was.
  const image = join(mkdtempSync(join(tmpdir(), 'replaced-')), 'image')
  copyFileSync(older, image)
  // Copying blocks the loop, so the watch must not start before it is over.
  const longestBlock = watchLoop()
  // The hash is an argument, so it is complete before the replacement begins; the watch sees both.
  await replaceAppImage(image, newer, await hashArtifactFile(newer))
  return longestBlock()
}

if (import.meta.main) {
  const world = await enterClosedWorld({ installations: 2 })
  const releases = await packReleases(world)
  const times = await starts(world, releases.older)
  const [first = 0, ...later] = times.packaged
  // `second` is the best of the later starts, not literally the second one. For 4.1, 1.3, 1.2,
  // 1.4, 1.3 and 1.5 s, `first` is 4.1 and `second` 1.2. The built app's first start is left out
  // as well.
  const [second, built] = [Math.min(...later), Math.min(...times.built.slice(1))]
  console.log(
    `packaged file: first start ${first.toFixed(2)} s, second ${second.toFixed(2)} s, dist/ ${built.toFixed(2)} s (second at most 0.1 s more)`,
  )
  console.log(
    `update: ${(await readyToNewWindow(world, releases)).toFixed(2)} s from ready to the new window`,
  )
  const megabytes = Math.round(statSync(releases.newer).size / 1e6)
  console.log(
    `longest block while ${megabytes} MB are hashed and replaced: ${await longestBlockMs(releases)} ms (at most 50)`,
  )
  process.exit(0)
}
