import { constants, createReadStream, existsSync } from 'node:fs'
import { mkdir, open, readdir, rename, rm, stat, utimes, writeFile } from 'node:fs/promises'
import { join, posix } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { createZstdDecompress } from 'node:zlib'
import { writeFileAtomic } from '../../core/files/atomic-file.ts'
import { rememberedFileSha256 } from '../../core/files/file-digest.ts'
import { removeTreeInPieces } from '../../core/files/remove-tree.ts'
import type { ExecutionBackend } from '../contract/execution-contract.ts'
import { GUEST_PACKAGES } from '../policy/guest-layout.ts'
import {
  dependencyFingerprint,
  type GuestImageIdentity,
  installCommand,
  type PackageManager,
  requireInstalled,
} from './app-dependencies.ts'
import { createWorkspaceCommands } from './workspace-commands.ts'

const MAX_BYTES = 2 * 1024 ** 3
const INSTALL_TIMEOUT_MS = 20 * 60_000
const PACKED = 'packages.tar'
const PACK_COMMAND = ['tar', '--create', `--file=${PACKED}`, '--directory=node_modules', '.']
/** How the template installs its packages, and with it every starter. */
const STARTER_MANAGER: PackageManager = { manager: 'npm', install: 'install' }

/** The package files of an app as Quorlin makes it. */
export interface Starter {
  files: Record<string, Buffer>
  /** Its installed packages, as they came with the application. */
  archive?: string
}

export interface PackageArchivesOptions {
  folder: string
  starters: () => Starter[]
  guestImage: GuestImageIdentity
  /** A guest that no app has ever been in. Its end leaves nothing of it. */
  emptyGuest: () => Promise<ExecutionBackend>
}

/**
 * The installed packages of apps that have just been made, as plain archives: unpacking one takes a second where npm
 * takes up to a minute.
 *
 * Only packages that no app has had in its hands get here. They are installed from the starter's own files in a guest
 * of their own, and every guest may only read them. An archive's name begins with the fingerprint of what it was made
 * from. One that came with the application also has its digest there, since another version may have left some out.
 */
export class PackageArchives {
  readonly #options: PackageArchivesOptions
  readonly #workplace: string

  constructor(options: PackageArchivesOptions) {
    this.#options = options
    this.#workplace = join(options.folder, 'unfinished')
  }

  /** Where a guest finds the packages with this fingerprint. Null for all but those of a starter. */
  async provide(fingerprint: string, signal?: AbortSignal): Promise<string | null> {
    // A killed installation leaves its own.
    await removeTreeInPieces(this.#workplace)
    const { folder, starters, guestImage } = this.#options
    const known = new Map(
      starters().map((starter) => [
        dependencyFingerprint((name) => starter.files[name] ?? null, STARTER_MANAGER, guestImage),
        starter,
      ]),
    )
    const starter = known.get(fingerprint)
    if (!starter) return null
    const digest = starter.archive ? `-${await rememberedFileSha256(starter.archive)}` : ''
    const name = `${fingerprint}${digest}.tar`
    const archive = join(folder, name)
    if (!existsSync(archive)) {
      await this.forget(fingerprint)
      if (starter.archive) await expand(starter.archive, archive)
      else await this.#install(starter, archive, signal).finally(() => removeTreeInPieces(this.#workplace))
      await this.#removeOld([...known.keys()])
    }
    const now = new Date()
    await utimes(archive, now, now)
    return posix.join(GUEST_PACKAGES, name)
  }

  /** For an archive that turned out to be damaged or out of date. */
  async forget(fingerprint: string): Promise<void> {
    const { folder } = this.#options
    for (const name of await readdir(folder)) {
      if (name.startsWith(fingerprint)) await rm(join(folder, name), { force: true })
    }
  }

  async #install(starter: Starter, archive: string, signal?: AbortSignal): Promise<void> {
    const workplace = this.#workplace
    await mkdir(workplace, { mode: 0o700 })
    for (const [name, content] of Object.entries(starter.files))
      await writeFile(join(workplace, name), content)
    const backend = await this.#options.emptyGuest()
    try {
      await backend.prepareProject({ projectId: 'starter-packages', workspaceHostPath: workplace })
      const commands = createWorkspaceCommands({ backend, readiness: { assertReady: () => true } })
      for (const command of [installCommand(STARTER_MANAGER), PACK_COMMAND]) {
        const { result } = commands.startWorkspaceCommand({ command, signal, timeoutMs: INSTALL_TIMEOUT_MS })
        requireInstalled(await result)
      }
    } finally {
      await backend.dispose()
    }
    const packed = join(workplace, PACKED)
    await flushGuestFile(packed)
    await rename(packed, archive)
  }

  /** Keeps those of the present starters and image, and of them what was used last. */
  async #removeOld(current: string[]): Promise<void> {
    const { folder } = this.#options
    const found = await Promise.all(
      (await readdir(folder)).map(async (name) => ({ name, ...(await stat(join(folder, name))) })),
    )
    let bytes = 0
    for (const { name, size } of found.sort((left, right) => right.mtimeMs - left.mtimeMs)) {
      bytes += size
      const isCurrent = current.some((fingerprint) => name.startsWith(fingerprint))
      if (!isCurrent || bytes > MAX_BYTES) await removeTreeInPieces(join(folder, name))
    }
  }
}

/**
 * Fails for a link, which an install script could have left there to show a file of the person's to every app, and for
 * a pipe, whose opening would wait for ever.
 */
async function flushGuestFile(path: string): Promise<void> {
  await using file = await open(path, constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK)
  const state = await file.stat()
  if (!state.isFile() || state.nlink > 1) throw new Error('The installed packages were not packed')
  // Else a power cut could leave an empty archive, which unpacks without a complaint.
  await file.sync()
}

function expand(packed: string, archive: string): Promise<void> {
  const unpack = createZstdDecompress({ chunkSize: 1024 ** 2 })
  return pipeline(createReadStream(packed), unpack, (content) => writeFileAtomic(archive, content))
}
