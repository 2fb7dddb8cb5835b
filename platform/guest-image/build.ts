import { execFile, spawn } from 'node:child_process'
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import {
  access,
  mkdir,
  mkdtemp,
  readdir,
  readFile,
  rename,
  rm,
  stat,
  utimes,
  writeFile,
} from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, dirname, isAbsolute, join, resolve } from 'node:path'
import tls from 'node:tls'
import { promisify } from 'node:util'
import { buildLayer } from './debian-root.ts'
import type { GuestArch } from './recipe.ts'
import { fileSha256, imageFiles, packAndSign } from './signed-archive.ts'

const run = promisify(execFile)
/** Large, on disk, and open to an ordinary user's subordinate ids. */
const WORKPLACE = '/var/tmp'
const UNUSED_AFTER_MS = 30 * 24 * 60 * 60 * 1000

/**
 * Puts the signed guest image into `target`; builds it only when this computer has no such image yet. With an empty
 * `trusted`, the guest trusts the authorities of its own Debian.
 */
export async function placeGuestImage(
  target: string,
  say: (line: string) => void,
  trusted = tls.getCACertificates('system'),
): Promise<void> {
  const { arch, platform } = process
  if (platform !== 'linux' || (arch !== 'x64' && arch !== 'arm64')) {
    throw new Error(`The guest image can't be built on ${platform}-${arch}`)
  }
  const authorities = [...new Set(trusted)].sort()
  const cache = join(cacheHome(), 'quorlin', 'guest-image')
  const image = join(cache, await contentKey(arch, authorities))
  if (await isPlaced(image, target, arch)) return

  await mkdir(cache, { recursive: true })
  await using _lock = await holdLock(join(cache, 'lock'), () =>
    say('Another set-up is building the guest image …'),
  )
  // The set-up that held the lock may have had the same target.
  if (await isPlaced(image, target, arch)) return
  if (!(await isSound(image, arch))) {
    await build(image, arch, authorities, say)
    await removeUnused(cache)
  }
  await utimes(image, new Date(), new Date())
  for (const file of Object.values(imageFiles(arch))) {
    const placed = join(target, file)
    await mkdir(dirname(placed), { recursive: true })
    // The time of the last change goes along: it tells the next set-up that this file is still the same.
    await run('cp', ['--archive', '--reflink=auto', join(image, file), `${placed}.part`])
    await rename(`${placed}.part`, placed)
  }
}

export function cacheHome(): string {
  const configured = process.env.XDG_CACHE_HOME
  return configured && isAbsolute(configured) ? configured : join(homedir(), '.cache')
}

/** Changes with everything that decides what is in the image, so with whom this computer trusts, too. */
async function contentKey(arch: GuestArch, authorities: string[]): Promise<string> {
  const hash = createHash('sha256').update(JSON.stringify([arch, authorities]))
  for (const file of ['recipe.ts', 'prepare-guest.sh', 'debian-root.ts', 'signed-archive.ts']) {
    hash.update(await readFile(join(import.meta.dirname, file)))
  }
  return hash.digest('hex').slice(0, 32)
}

async function isPlaced(image: string, target: string, arch: GuestArch): Promise<boolean> {
  try {
    for (const file of Object.values(imageFiles(arch))) {
      const cached = await stat(join(image, file), { bigint: true })
      const placed = await stat(join(target, file), { bigint: true })
      if (cached.size !== placed.size || cached.mtimeNs !== placed.mtimeNs) return false
    }
    return true
  } catch {
    return false
  }
}

/** A power cut can leave an image whose files were never written out whole. */
async function isSound(image: string, arch: GuestArch): Promise<boolean> {
  const files = imageFiles(arch)
  try {
    const release = JSON.parse(await readFile(join(image, files.release), 'utf8'))
    await Promise.all(Object.values(files).map((file) => access(join(image, file))))
    return (await fileSha256(join(image, files.archive))) === release.archiveSha256
  } catch {
    return false
  }
}

async function build(
  image: string,
  arch: GuestArch,
  authorities: string[],
  say: (line: string) => void,
): Promise<void> {
  const started = performance.now()
  await requireNetwork()
  say('Building the Linux image that apps run in, once on this computer (a minute or two) …')
  const notes = join(dirname(image), 'unfinished')
  await mkdir(notes, { recursive: true })
  for (const killed of await readdir(notes)) await discard(killed, notes)

  const folder = await mkdtemp(join(WORKPLACE, 'quorlin-guest-image-'))
  await writeFile(join(notes, basename(folder)), '')
  try {
    const layer = await buildLayer(folder, arch, authorities)
    say('Packing and signing the image …')
    const staged = `${image}.part`
    await rm(staged, { recursive: true, force: true })
    await packAndSign(layer, arch, folder, staged)
    await rm(image, { recursive: true, force: true })
    await rename(staged, image)
  } finally {
    await discard(basename(folder), notes)
  }
  say(`The image is ready after ${Math.round((performance.now() - started) / 1000)} s.`)
}

/**
 * The build fetches from npm's registry and from Debian's. npm can say within a second that there is no network, where
 * its downloads and apt's go on trying for half a minute.
 */
async function requireNetwork(): Promise<void> {
  try {
    await run('npm', ['ping', '--fetch-retries=0'], { timeout: 10_000 })
  } catch (error) {
    // A registry may answer without knowing this question.
    if (/\b(?:EAI_AGAIN|ENOTFOUND|ENETUNREACH)\b/.test(String(error))) throw error
  }
}

/** Removes what a build worked in, and then its marker file. */
async function discard(name: string, notes: string): Promise<void> {
  const folder = join(WORKPLACE, name)
  const remove = () => rm(folder, { recursive: true, force: true })
  try {
    await remove().catch(async () => {
      // An ordinary user's installation leaves files of subordinate ids, which only their namespace can remove.
      const roots = (await readdir(join(folder, 'root'))).map((root) => join(folder, 'root', root))
      await run('mmdebstrap', ['--unshare-helper', 'rm', '-rf', ...roots], { cwd: '/' }).catch(() => {})
      await remove()
    })
    await rm(join(notes, name), { force: true })
  } catch {
    // Something of a killed build still writes there; with its marker file in place the next set-up tries again.
  }
}

export async function removeUnused(cache: string): Promise<void> {
  for (const entry of await readdir(cache, { withFileTypes: true })) {
    const path = join(cache, entry.name)
    if (!entry.isDirectory() || Date.now() - (await stat(path)).mtimeMs < UNUSED_AFTER_MS) continue
    await rm(path, { recursive: true, force: true })
  }
}

/** The kernel lets go of the lock with the pipe to its holder, so also when this process is killed. */
export async function holdLock(path: string, waiting: () => void): Promise<AsyncDisposable> {
  const holder = spawn('flock', [path, 'sh', '-c', 'echo; cat'], { stdio: ['pipe', 'pipe', 'inherit'] })
  const notice = setTimeout(waiting, 500)
  await Promise.race([once(holder.stdout, 'data'), once(holder, 'close')])
  clearTimeout(notice)
  if (holder.exitCode !== null) throw new Error(`${path} could not be locked`)
  return {
    async [Symbol.asyncDispose]() {
      holder.stdin.end()
      if (holder.exitCode === null) await once(holder, 'close')
    },
  }
}

if (import.meta.main) {
  const target = process.argv[2]
  if (!target) throw new Error('Usage: build.ts <folder for the image>')
  await placeGuestImage(resolve(target), console.log)
}
