import { lstatSync } from 'node:fs'
import { mkdir, readdir } from 'node:fs/promises'
import { basename, dirname, join, resolve } from 'node:path'
import type { SandboxLibrary } from '../../../platform/sandbox/sandbox.ts'
import { runCleanUps } from '../../core/async/clean-up.ts'
import { isInside } from '../../core/files/is-inside.ts'
import { requireThat } from '../contract/execution-contract.ts'
import { ownerLabels, ROLE_LABEL, sandboxNameOf, systemSnapshotRootOf } from '../sandbox/sandbox-identity.ts'

const SNAPSHOT_NAME = /^[a-z0-9][a-z0-9._-]{0,95}$/

export interface SystemSnapshot {
  path: string
  digest: string
  imageRef: string
  imageManifestDigest: string
  sizeBytes: number
  role: string
}

export interface SystemSnapshotsOptions {
  library: () => Promise<SandboxLibrary>
  msbHome: string
  instanceId: string
  imageReference: string
  imageManifestDigest: string
  /** The snapshot to boot from at first. */
  systemSnapshotPath?: string
}

/** One app's saved changes to the guest image, and which of them its guest boots from. */
export class SystemSnapshots {
  /** Null: the image as it is. */
  activePath: string | null
  readonly #options: SystemSnapshotsOptions
  readonly #root: string

  constructor(options: SystemSnapshotsOptions) {
    this.#options = options
    this.#root = systemSnapshotRootOf(options.msbHome, options.instanceId)
    this.activePath = options.systemSnapshotPath ? this.#existing(options.systemSnapshotPath) : null
  }

  /** Whether the path is a folder among this app's snapshots. */
  #has(path: string): boolean {
    const folder = resolve(path)
    if (folder === this.#root || !isInside(folder, this.#root)) return false
    return lstatSync(folder, { throwIfNoEntry: false })?.isDirectory() ?? false
  }

  /** The snapshot that was saved at the path, also when the data folder has been moved since. */
  find(path: string): string | null {
    const folder = join(this.#root, basename(path))
    return this.#has(folder) ? folder : null
  }

  #existing(path: string): string {
    requireThat(this.#has(path), 'System snapshot is unavailable')
    return resolve(path)
  }

  pathFor(name: string): string {
    requireThat(SNAPSHOT_NAME.test(name), 'System snapshot name is invalid')
    const path = join(this.#root, name)
    requireThat(dirname(path) === this.#root, 'System snapshot path escaped its instance-owned root')
    return path
  }

  /** The guest must have stopped. */
  async create(path: string, role: string): Promise<SystemSnapshot> {
    const { instanceId, library } = this.#options
    const sandbox = sandboxNameOf(instanceId)
    const labels = { ...ownerLabels(instanceId), [ROLE_LABEL]: role }
    await mkdir(this.#root, { recursive: true, mode: 0o700 })
    const { Snapshot } = await library()
    const snapshot = await Snapshot.create({ sandbox, path, group: sandbox, labels, integrity: true })
    const { kind } = (await snapshot.verify()).upper
    requireThat(kind === 'verified', `System snapshot integrity was not verified: ${kind}`)
    const { digest, imageReference, imageManifestDigest, sizeBytes } = snapshot
    return { path, digest, imageRef: imageReference, imageManifestDigest, sizeBytes, role }
  }

  /** Refuses a snapshot that is another app's, of another image, or damaged. */
  async verify(given: string): Promise<Pick<SystemSnapshot, 'path' | 'digest'>> {
    const { imageReference, imageManifestDigest, library } = this.#options
    const path = this.#existing(given)
    const snapshot = await (await library()).Snapshot.open(path)
    requireThat(
      snapshot.imageManifestDigest === imageManifestDigest && snapshot.imageReference === imageReference,
      'System snapshot does not pin the expected guest image',
    )
    const { kind } = (await snapshot.verify()).upper
    requireThat(kind === 'verified', `System snapshot integrity failed: ${kind}`)
    return { path, digest: snapshot.digest }
  }

  /** Removes all of this app's snapshots but the active one and the one named. */
  async removeAllBut(keptPath: string | null): Promise<void> {
    const { Snapshot } = await this.#options.library()
    const kept = [this.activePath, keptPath && resolve(keptPath)]
    const paths = (await readdir(this.#root).catch(() => [])).map((name) => join(this.#root, name))
    await runCleanUps(
      paths.filter((path) => !kept.includes(path)).map((path) => () => Snapshot.remove(path)),
      'Unused system snapshots could not be removed',
    )
  }
}
