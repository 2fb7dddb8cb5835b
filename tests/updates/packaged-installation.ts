import { execFileSync } from 'node:child_process'
import { copyFileSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { acceptanceConfig, signingKey } from '../../host/updates/testing/sample-release.ts'
import { makeOrdinaryUser, type OrdinaryUser } from '../../platform/sandbox/testing/ordinary-user.ts'
import { packApplication } from '../../scripts/package/application-archive.ts'
import { writePackagedFile } from '../../scripts/package/packaged-file.ts'
import { publishRelease } from '../../scripts/package/publish.ts'
import { UpdateFeed } from '../stand-ins/updates/update-feed.ts'
import type { ClosedWorld } from '../support/closed-world.ts'

const TINY_APP = {
  'quorlin.json': JSON.stringify({ version: 2, app: { command: ['node', 'server.js'] } }),
  'server.js': `require('node:http').createServer((_, answer) => answer.end('Hello')).listen(process.env.PORT)`,
}

export function giveTo({ id }: OrdinaryUser, ...folders: string[]): void {
  execFileSync('chown', ['-R', `${id}:${id}`, ...folders])
}

/** Versions 1.0.0 and 1.1.0 of an acceptance build, from one quick packing, and a feed that offers the second. */
export async function packReleases(world: ClosedWorld) {
  const folder = mkdtempSync(join(tmpdir(), 'releases-'))
  const feed = new UpdateFeed(join(folder, 'feed'))
  const config = acceptanceConfig(world.serve('updates.example', feed.listener).url)
  const archive = join(folder, 'application')
  const [older, newer] = [join(folder, 'Quorlin-1.0.0.AppImage'), join(folder, 'Quorlin-1.1.0.AppImage')]
  await packApplication(archive, { level: 1 })
  await writePackagedFile(older, archive, { version: '1.0.0', config })
  await writePackagedFile(newer, archive, { version: '1.1.0', config })
  await publishRelease(newer, feed.folder, signingKey, { releaseNotes: 'Apps start faster.' })
  return { person: makeOrdinaryUser(folder), feed, older, newer, productName: config.productName }
}

/** An ordinary user with the older file and one app: root's file would not update, nor one with a custom data root. */
export async function installPackaged(
  world: ClosedWorld,
  { person, older, productName }: Awaited<ReturnType<typeof packReleases>>,
) {
  const applications = mkdtempSync(join(tmpdir(), 'applications-'))
  const file = join(applications, 'Quorlin.AppImage')
  copyFileSync(older, file)
  const quorlin = await world.install({
    command: [...person.prefix, file],
    usualDataRootOf: productName,
    // The installation's bus is root's, and lets nobody else in.
    keyring: false,
  })
  await quorlin.addApp({ name: 'Plants', files: TINY_APP })
  // The image that other installations share is unpacked for root's guests.
  rmSync(join(quorlin.paths.microsandboxHome, 'cache', 'images'))
  giveTo(person, quorlin.surroundings.folder, applications)
  return { quorlin, file, unpacked: quorlin.surroundings.path('.cache', 'quorlin', 'unpacked', productName) }
}
