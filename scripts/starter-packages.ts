import { execFile } from 'node:child_process'
import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { copyFile, mkdir, mkdtempDisposable, open, readFile, rename, utimes } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { promisify } from 'node:util'
import { cacheHome, holdLock, removeUnused } from '../platform/guest-image/build.ts'
import { packArchive } from './package/application-archive.ts'
import { npmEnvironment, SetupFailure } from './setup/programs.mjs'

const FILES = ['package.json', 'package-lock.json']
const PACKED = 'node_modules.tar.zst'
const LEVEL = 9

/**
 * Installs the packages of the starter app and packs them, so that no new app has to. The lock file names each by its
 * digest, and none of their scripts runs. What was packed once serves every other folder of this computer's user.
 */
export async function placeStarterPackages(template: string, target: string): Promise<void> {
  const hash = createHash('sha256').update(process.arch)
  for (const path of [import.meta.filename, ...FILES.map((name) => join(template, name))])
    hash.update(await readFile(path))
  const cache = join(cacheHome(), 'quorlin', 'starter-packages')
  const folder = join(cache, hash.digest('hex').slice(0, 32))
  await mkdir(cache, { recursive: true })
  {
    await using _lock = await holdLock(join(cache, 'lock'), () => {})
    if (!existsSync(folder)) await pack(template, folder)
    await utimes(folder, new Date(), new Date())
    await removeUnused(cache)
  }
  await mkdir(dirname(target), { recursive: true })
  await copyFile(join(folder, PACKED), `${target}.part`)
  await rename(`${target}.part`, target)
}

interface LockedPackage {
  os?: string[]
  cpu?: string[]
  libc?: string[]
}

/**
 * Where a lock file puts what is made for the guest's platform alone, such as the native part of a bundler. npm takes
 * each for optional: it says nothing when it leaves one out.
 */
async function nativePackages(lockFile: string): Promise<string[]> {
  const packages: Record<string, LockedPackage> = JSON.parse(await readFile(lockFile, 'utf8')).packages
  const fits = ({ os, cpu, libc = ['glibc'] }: LockedPackage) =>
    os?.includes('linux') && cpu?.includes(process.arch) && libc.includes('glibc')
  return Object.keys(packages).filter((path) => fits(packages[path]!))
}

/** Installs an app's packages as its guest needs them, and fails where npm has left out a native part. */
export async function installAppPackages(folder: string, environment = process.env): Promise<void> {
  const guest = ['--os=linux', `--cpu=${process.arch}`, '--libc=glibc']
  // Without them a production setting of the person's would leave out Vite, and with it the start of every app.
  const whole = ['--include=dev', '--include=optional']
  const quietly = ['--ignore-scripts', '--no-audit', '--no-fund', '--prefer-offline']
  await promisify(execFile)('npm', ['ci', ...guest, ...whole, ...quietly], {
    cwd: folder,
    env: npmEnvironment(environment),
  })
  const natives = await nativePackages(join(folder, 'package-lock.json'))
  const missing = natives.filter((path) => !existsSync(join(folder, path)))
  if (missing.length === 0) return
  throw new SetupFailure(
    `npm has left out packages that apps can't start without: ${missing.join(', ')}. Check your connection, then start again.`,
  )
}

async function pack(template: string, folder: string): Promise<void> {
  await using workplace = await mkdtempDisposable(`${folder}-`)
  for (const name of FILES) await copyFile(join(template, name), join(workplace.path, name))
  await installAppPackages(workplace.path)
  const finished = join(workplace.path, 'finished')
  await mkdir(finished)
  const words = ['-C', join(workplace.path, 'node_modules'), '.']
  await packArchive(join(finished, PACKED), words, LEVEL)
  {
    // What a power cut leaves of it would count as finished.
    await using archive = await open(join(finished, PACKED))
    await archive.sync()
  }
  await rename(finished, folder)
}
