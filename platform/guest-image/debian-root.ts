import { execFile, spawn } from 'node:child_process'
import { createHash, type Hash } from 'node:crypto'
import { once } from 'node:events'
import { createWriteStream } from 'node:fs'
import { chmod, copyFile, mkdir, readdir, readFile, stat, symlink, writeFile } from 'node:fs/promises'
import { join, relative } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { promisify } from 'node:util'
import { constants, createZstdCompress } from 'node:zlib'
import { DEBIAN_PACKAGES, DEBIAN_SUITE, type GuestArch, type NpmPackage, npmPackages } from './recipe.ts'

const run = promisify(execFile)

export interface Layer {
  path: string
  bytes: number
  /** SHA-256 of the file as stored, and of the tar inside it. */
  digest: string
  diffId: string
}

/** Puts a whole guest root together below `folder` and stores it as one compressed layer. */
export async function buildLayer(folder: string, arch: GuestArch, authorities: string[]): Promise<Layer> {
  const additions = join(folder, 'additions')
  await mkdir(additions)
  await Promise.all(npmPackages(arch).map((item) => addNpmPackage(item, folder, additions)))
  await addAuthorities(authorities, additions)
  await copyFile(join(import.meta.dirname, 'prepare-guest.sh'), join(additions, 'prepare-guest.sh'))
  const additionsTar = join(folder, 'additions.tar')
  await run('tar', [
    '--owner=0',
    '--group=0',
    '--mode=a+rX,u+w,go-w',
    '-C',
    additions,
    '-cf',
    additionsTar,
    '.',
  ])
  return installDebian(folder, additionsTar)
}

/** npm fetches by name and version; what arrives must be what the recipe names, byte for byte. */
async function addNpmPackage(item: NpmPackage, folder: string, additions: string): Promise<void> {
  const downloads = join(folder, `npm-${item.name}`)
  await mkdir(downloads)
  const wanted = `${item.name}@${item.version}`
  await run('npm', ['pack', wanted], { cwd: downloads })
  const [name = ''] = await readdir(downloads)
  const archive = join(downloads, name)
  const digest = createHash('sha512')
    .update(await readFile(archive))
    .digest('base64')
  if (`sha512-${digest}` !== item.integrity) throw new Error(`${wanted} is not the package that was reviewed`)

  const target = join(additions, item.guestFolder)
  await mkdir(target, { recursive: true })
  const members = item.only ? [`package/${item.only}`] : []
  await run('tar', ['-xzf', archive, '--strip-components=1', '--no-same-owner', '-C', target, ...members])
  const bin = join(additions, 'usr/local/bin')
  await mkdir(bin, { recursive: true })
  for (const [command, file] of Object.entries(item.commands ?? {})) {
    await symlink(relative(bin, join(target, file)), join(bin, command))
  }
}

async function addAuthorities(authorities: string[], additions: string): Promise<void> {
  const folder = join(additions, 'usr/local/share/ca-certificates')
  await mkdir(folder, { recursive: true })
  for (const [index, certificate] of authorities.entries()) {
    await writeFile(join(folder, `computer-${index + 1}.crt`), `${certificate.trim()}\n`)
  }
}

async function installDebian(folder: string, additionsTar: string): Promise<Layer> {
  const path = join(folder, 'layer.tar.zst')
  const workplace = join(folder, 'root')
  await mkdir(workplace)
  // The ids that an ordinary user borrows for the installation can't enter what is closed to others.
  for (const path of [folder, workplace]) await chmod(path, 0o755)
  const debian = spawn(
    // Without the signal it would go on installing after this process was killed.
    'setpriv',
    [
      '--pdeathsig=TERM',
      'mmdebstrap',
      // Root gets a mount namespace of its own, too: nothing stays mounted when the installation is killed.
      '--mode=unshare',
      '--variant=apt',
      `--include=${DEBIAN_PACKAGES.join(',')}`,
      '--dpkgopt=force-unsafe-io',
      `--customize-hook=tar-in ${additionsTar} /`,
      '--customize-hook=chroot "$1" sh /prepare-guest.sh && rm "$1/prepare-guest.sh"',
      DEBIAN_SUITE,
      '-',
    ],
    { env: { ...process.env, TMPDIR: workplace }, stdio: ['ignore', 'pipe', 'pipe'] },
  )
  let log = ''
  debian.stderr.setEncoding('utf8').on('data', (text: string) => {
    log = (log + text).slice(-4000)
  })
  const inside = createHash('sha256')
  const outside = createHash('sha256')
  // Whatever fails, both have ended before anyone removes the folder.
  const [ended, stored] = await Promise.allSettled([
    once(debian, 'close'),
    pipeline(
      debian.stdout,
      (source: AsyncIterable<Buffer>) => hashing(source, inside),
      createZstdCompress({ params: { [constants.ZSTD_c_compressionLevel]: 6 } }),
      (source: AsyncIterable<Buffer>) => hashing(source, outside),
      createWriteStream(path),
    ),
  ])
  if (stored.status === 'rejected') throw stored.reason
  if (ended.status === 'rejected') throw ended.reason
  if (ended.value[0] !== 0) {
    throw new Error(`Debian could not be installed into the guest image:\n${log.trim()}`)
  }
  const { size } = await stat(path)
  return { path, bytes: size, digest: outside.digest('hex'), diffId: inside.digest('hex') }
}

async function* hashing(source: AsyncIterable<Buffer>, hash: Hash): AsyncGenerator<Buffer> {
  for await (const chunk of source) {
    hash.update(chunk)
    yield chunk
  }
}
