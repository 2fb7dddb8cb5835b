/*
 * Works out where each engine's copy lies in the cache and, when run as the main module, fetches
 * those that are absent. Tests that import it get paths only, with no check that anything is
 * there. A folder under its final name is a complete copy, because it is filled under another name
 * and renamed last.
 */
import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { mkdir, mkdtemp, rename, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { downloadCliPackage, unpackCliPackage } from '../../host/assistant/engines/cli-package.ts'
import type { ProviderId } from '../../host/assistant/engines/engine.ts'
import { ENGINES, PROVIDER_IDS } from '../../host/assistant/engines/engine-catalog.ts'
import { engineDownload, thisDevice } from '../../host/assistant/engines/engine-files.ts'
import { cacheHome, holdLock } from '../../platform/guest-image/build.ts'

const cache = join(cacheHome(), 'quorlin', 'engines')

/** The project's own copy of an engine, which the set-up of `npm test` keeps in the user's cache folder. */
export function pinnedEngine(provider: ProviderId) {
  const release = engineDownload(ENGINES[provider], thisDevice())
  // With the integrity in the name, a release whose checksum changes gets a new folder even if its
  // version stays the same.
  const key = createHash('sha256').update(release.integrity).digest('hex').slice(0, 16)
  const folder = join(cache, `${release.engine}-${release.version}-${key}`)
  return { release, folder, executable: join(folder, release.engine), tarball: join(folder, 'package.tgz') }
}

/** The variables by which an installation runs the pinned engines without installing them. */
export function pinnedEngineVariables(): Record<string, string> {
  return Object.fromEntries(PROVIDER_IDS.map((id) => [ENGINES[id].pathVariable, pinnedEngine(id).executable]))
}

async function fetchEngine(provider: ProviderId): Promise<void> {
  const { release, folder } = pinnedEngine(provider)
  if (existsSync(folder)) return
  console.log(`Fetching ${ENGINES[provider].name} ${release.version} for the tests, once on this computer…`)
  const staged = `${folder}.part`
  await rm(staged, { recursive: true, force: true })
  await mkdir(staged)
  // Lies inside the staged folder, so what an interrupted download leaves is removed at the next
  // try.
  const download = await mkdtemp(join(staged, 'download-'))
  const { signal } = new AbortController()
  const tarball = await downloadCliPackage(release, download, { hostEnv: process.env, signal })
  await unpackCliPackage(release, tarball, staged, signal)
  // The tarball is kept beside the unpacked files, so it has to move out before its download
  // folder is deleted.
  await rename(tarball, join(staged, 'package.tgz'))
  await rm(download, { recursive: true })
  await rename(staged, folder)
}

if (import.meta.main) {
  await mkdir(cache, { recursive: true })
  // Held until the fetches are done: a second set-up waits here, then finds the folders and
  // fetches nothing.
  await using _lock = await holdLock(join(cache, 'lock'), () =>
    console.log('Another set-up is fetching the engines…'),
  )
  await Promise.all(PROVIDER_IDS.map(fetchEngine))
}
