import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdir, mkdtempDisposable, readdir, realpath } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { placeGuestImage } from '../../platform/guest-image/build.ts'
import { root } from '../project-files.ts'

const DIST = join(root, 'dist')
export const PACKAGED_FOLDER = join(DIST, 'packaged')
const GUEST_IMAGE = 'runtime/guest-image'
const COMPILE_CACHE = 'host/.compiled'

/** What in `dist/` is for development, or is replaced by something of the release's own. */
const LEFT_OUT = [
  'node',
  'starter',
  'quorlin-identity.json',
  'quorlin-update.json',
  basename(PACKAGED_FOLDER),
]

/** Runs `tar --create` with these words into a file packed with zstd. */
export async function packArchive(target: string, words: string[], level: number): Promise<void> {
  const format = [`--use-compress-program=zstd -T0 -${level}`, '--owner=0', '--group=0', '--mode=u+w,go=rX']
  const tar = spawn('tar', ['--create', `--file=${target}`, ...format, ...words], { stdio: 'inherit' })
  const [status] = await once(tar, 'exit')
  if (status !== 0) throw new Error(`${target} could not be packed`)
}

export interface ArchiveOptions {
  /** Of zstd, from 1 to 19. */
  level: number
  /** The guest image in `dist/` trusts whom this computer trusts, which is nothing to hand to other people. */
  forProduction?: boolean
}

/** Packs what is the same in every release of this code: Node, the built application and the guest image. */
export async function packApplication(
  target: string,
  { level, forProduction = false }: ArchiveOptions,
): Promise<void> {
  await using additions = await mkdtempDisposable(`${target}-`)
  if (forProduction) await placeGuestImage(join(additions.path, GUEST_IMAGE), console.log, [])
  // The first start of `dist/` makes this folder, and tar fails when a folder changes while it is read.
  await mkdir(join(DIST, COMPILE_CACHE), { recursive: true })
  const built = (await readdir(DIST)).filter((name) => !name.startsWith('.') && !LEFT_OUT.includes(name))
  const node = await realpath(join(DIST, 'node'))
  const words = [
    ...['-C', dirname(node), basename(node)],
    ...['-C', forProduction ? additions.path : DIST, GUEST_IMAGE],
    // An exclusion holds for the names after it.
    ...[COMPILE_CACHE, '__pycache__', 'host/*.map', 'shell/dist/.vite', GUEST_IMAGE].map(
      (name) => `--exclude=${name}`,
    ),
    ...['-C', DIST, ...built],
  ]
  await packArchive(target, words, level)
}
