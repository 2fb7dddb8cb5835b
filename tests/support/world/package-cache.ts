/*
 * Keeps npm packages on disk so that a registry without a network can offer them.
 * `fillPackageCache` has to run first, with the same list and while npm can still fetch;
 * `cachedPackages` then only reads. Each package has a tarball and a JSON record with its manifest
 * and integrity, and the record is what marks it as complete. A lock keeps processes that run side
 * by side from filling the cache together.
 */
import { execFile } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { mkdir, rename, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { waitForLock } from './held-lock.ts'
import { CACHE, PROJECT_ROOT } from './places.ts'

const run = promisify(execFile)
const FOLDER = join(CACHE, 'npm-registry')
/**
 * The pattern takes `package.json` just one folder deep, whatever that folder is called. Deeper
 * ones would be appended to the same output, which would then no longer parse.
 */
const READ_MANIFEST = [
  '--extract',
  '--to-stdout',
  '--wildcards',
  '--no-wildcards-match-slash',
  '*/package.json',
]

export interface Manifest {
  name: string
  version: string
  [member: string]: unknown
}

export interface PackedPackage {
  manifest: Manifest
  integrity: string
  tarball(): Buffer
}

interface LockEntry {
  name?: string
  version: string
  os?: string[]
  cpu?: string[]
}

/** Every `name@version` of a `package-lock.json` that npm could install on this machine. */
export function lockedPackages(lockFile: string): string[] {
  // The root project has an empty path and is dropped. `node_modules/a/node_modules/b` yields `b`,
  // unless the entry carries a `name` of its own.
  const entries: Record<string, LockEntry> = JSON.parse(readFileSync(lockFile, 'utf8')).packages
  return Object.entries(entries)
    .filter(
      ([path, { os, cpu }]) =>
        path && (os?.includes('linux') ?? true) && (cpu?.includes(process.arch) ?? true),
    )
    .map(([path, { name, version }]) => `${name ?? path.split('node_modules/').at(-1)}@${version}`)
}

function withTemplate(packages: string[]): string[] {
  return [
    ...new Set([...lockedPackages(join(PROJECT_ROOT, 'workspace-template/package-lock.json')), ...packages]),
  ]
}

function placeOf(spec: string, extension: 'json' | 'tgz'): string {
  // Encoding keeps the slash of a scope from becoming a folder: `%40kurkle%2Fcolor%400.6.6.tgz`.
  return join(FOLDER, `${encodeURIComponent(spec)}.${extension}`)
}

/** Has npm fetch what the cache lacks, while there is still a network. */
export async function fillPackageCache(packages: string[]): Promise<void> {
  // Files are stored under the `id` that npm reports, so a spec has to be an exact `name@version`;
  // one with a range would never be found.
  const findMissing = () => withTemplate(packages).filter((spec) => !existsSync(placeOf(spec, 'json')))
  if (findMissing().length === 0) return
  using _lock = await waitForLock(join(FOLDER, 'lock'))
  // Another process may have filled the cache during the wait for the lock.
  const missing = findMissing()
  if (missing.length === 0) return

  const incoming = join(FOLDER, 'incoming')
  await mkdir(incoming, { recursive: true })
  const pack = ['pack', '--json', '--prefer-offline', '--ignore-scripts', ...missing]
  const { stdout } = await run('npm', pack, { cwd: incoming, maxBuffer: 2 ** 28 })
  const packed: { id: string; filename: string; integrity: string }[] = Object.values(JSON.parse(stdout))
  for (const { id, filename, integrity } of packed) {
    // The tarball moves into place before its record, and the record is written elsewhere and
    // renamed. After an interruption a package without a record is simply fetched again.
    await rename(join(incoming, filename), placeOf(id, 'tgz'))
    const manifest = JSON.parse((await run('tar', ['--file', placeOf(id, 'tgz'), ...READ_MANIFEST])).stdout)
    await writeFile(join(incoming, 'record'), JSON.stringify({ manifest, integrity }))
    await rename(join(incoming, 'record'), placeOf(id, 'json'))
  }
  await rm(incoming, { recursive: true })
}

export function cachedPackages(packages: string[]): PackedPackage[] {
  return withTemplate(packages).map((spec) => ({
    ...JSON.parse(readFileSync(placeOf(spec, 'json'), 'utf8')),
    // Read on request, so listing the packages doesn't load every tarball.
    tarball: () => readFileSync(placeOf(spec, 'tgz')),
  }))
}
