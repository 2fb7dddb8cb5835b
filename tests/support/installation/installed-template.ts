import { execFile } from 'node:child_process'
import { createHash } from 'node:crypto'
import { existsSync, globSync, readFileSync } from 'node:fs'
import { mkdir, readFile, rename, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { createGuestLayout } from '../../../host/runtime/policy/guest-layout.ts'
import type { WorkspacePaths } from '../../../host/workspaces/paths.ts'
import { waitForLock } from '../world/held-lock.ts'
import { CACHE, DIST } from '../world/places.ts'

const FOLDER = join(CACHE, 'installed-template')
/** The id of the app that the cached volume was made for. */
const ORIGINAL = '00000000-0000-4000-8000-000000000000'

function dependencyVolume(sandboxHome: string, localWorkspaceId: string): string {
  return join(sandboxHome, 'volumes', createGuestLayout(localWorkspaceId).names.dependencies)
}

function copySparse(source: string, target: string): Promise<unknown> {
  return promisify(execFile)('cp', ['--recursive', '--sparse=always', '--reflink=auto', source, target])
}

/** Changes with whatever would make Quorlin install the template's packages again. */
function cacheKey(): string {
  const inputs = ['workspace-template/{package,package-lock,quorlin}.json', 'runtime/guest-image/manifests/*']
  const hash = createHash('sha256')
  for (const file of globSync(inputs, { cwd: DIST }).sort()) hash.update(readFileSync(join(DIST, file)))
  return hash.digest('hex').slice(0, 16)
}

/** Gives an app made from the template its packages, from an install that a real guest has done once. */
export async function installTemplatePackages(app: WorkspacePaths, sandboxHome: string): Promise<void> {
  const cached = join(FOLDER, cacheKey())
  if (!existsSync(cached)) {
    using _lock = await waitForLock(`${FOLDER}.lock`)
    if (!existsSync(cached)) await fillCache(cached)
  }
  const volume = dependencyVolume(sandboxHome, app.localWorkspaceId)
  await mkdir(join(volume, '..'), { recursive: true, mode: 0o700 })
  await copySparse(join(cached, 'volume'), volume)
  const record = join(volume, 'volume.json')
  await writeFile(record, (await readFile(record, 'utf8')).replaceAll(ORIGINAL, app.localWorkspaceId))
}

async function fillCache(cached: string): Promise<void> {
  // Imported late: outside the world that module would make itself a sandbox home.
  const { openAppInGuest } = await import('../../../host/runtime/testing/app-in-guest.ts')
  await rm(FOLDER, { recursive: true, force: true })
  const staged = join(FOLDER, 'staged')
  await mkdir(staged, { recursive: true })
  await using app = await openAppInGuest({ template: true, localWorkspaceId: ORIGINAL })
  await app.life.start()
  await app.life.stop()
  await app.backend.stopProject()
  await copySparse(dependencyVolume(process.env.QUORLIN_MSB_HOME!, ORIGINAL), join(staged, 'volume'))
  await rename(staged, cached)
}
