/*
 * Keeps one app's points as folders and reads, lists, publishes and removes them. There are two
 * ways to read: `readPointManifest` and `verify` throw on damage, while `readPointSummary` turns
 * it into an entry of the list, so that one bad point doesn't hide the others. Unfinished work
 * sits in the same folder under prefixed names that can't be ids, and a rename moves it into or
 * out of view.
 */
import { mkdirSync } from 'node:fs'
import { readdir, rename } from 'node:fs/promises'
import { join } from 'node:path'
import { errorMessage, hasErrorCode } from '../../core/coded-error.ts'
import { flushFolder } from '../../core/files/atomic-file.ts'
import { moveAside, removeTreeInPieces } from '../../core/files/remove-tree.ts'
import { exists, removeEntriesStartingWith } from '../disk-entries.ts'
import { failingAs } from '../recovery-failures.ts'
import { ensure, newestFirst } from '../stored-values.ts'
import { pointEntries, readSealedManifest, type SourceWorker, verifyPointFiles } from './point-folder.ts'
import {
  parseRecoveryPointMetadata,
  RECOVERY_POINT_ID_PATTERN,
  type RecoveryPointManifest,
} from './point-manifest.ts'
import {
  DAMAGED_DATA_MESSAGE,
  DAMAGED_POINT_MESSAGE,
  damagedPointSummary,
  newerPointSummary,
  type RecoveryPointSummary,
  summarizePoint,
} from './point-summary.ts'

/**
 * `removeTransientEntries` sweeps by these prefixes, so a kind added here is swept too. It can't
 * tell a leftover from work in progress, and must not run while such an entry is in use.
 */
const TRANSIENT = {
  capture: '.staging-',
  deletion: '.deleted-',
  export: '.export-state-',
  import: '.archive-import-',
} as const

export interface PointStoreOptions {
  recoveryDir: string
  workspaceId: string
  sourceWork: SourceWorker
  /** Told once about each point that can't be read. */
  onDamaged?: (detail: { id: string; error: string }) => void
}

/** One app's `recovery` folder. A point appears and disappears by one rename. */
export class PointStore {
  readonly #options: PointStoreOptions
  readonly #reportedDamaged = new Set<string>()
  /** Saves parsing the manifests, which list every source file, at each listing. */
  readonly #summaries = new Map<string, { digest: string; summary: RecoveryPointSummary }>()

  constructor(options: PointStoreOptions) {
    this.#options = options
    mkdirSync(options.recoveryDir, { recursive: true, mode: 0o700 })
  }

  directoryOf(id: string): string {
    // Tested before the path is joined, so an id like `../x` fails here and can't lead out of the
    // recovery folder.
    ensure(RECOVERY_POINT_ID_PATTERN.test(id), 'Recovery point identity is invalid')
    return join(this.#options.recoveryDir, id)
  }

  transientPath(kind: keyof typeof TRANSIENT, name: string): string {
    return join(this.#options.recoveryDir, `${TRANSIENT[kind]}${name}`)
  }

  removeTransientEntries(): Promise<void> {
    return removeEntriesStartingWith(this.#options.recoveryDir, Object.values(TRANSIENT))
  }

  #isComplete(id: string): Promise<boolean> {
    // What can't be examined is read, and so shows as damaged.
    return exists(pointEntries(this.directoryOf(id)).marker).catch(() => true)
  }

  #parse(id: string, bytes: Buffer): RecoveryPointManifest {
    const manifest = parseRecoveryPointMetadata(JSON.parse(bytes.toString()))
    // The seal only shows that the manifest is unchanged, not that it belongs here. A folder `a`
    // copied to `b` still has a matching marker, but its manifest names `a` and is refused.
    ensure(
      manifest.id === id && manifest.workspace.workspaceId === this.#options.workspaceId,
      'Recovery identity is invalid',
    )
    return manifest
  }

  async readPointManifest(id: string): Promise<RecoveryPointManifest> {
    ensure(await this.#isComplete(id), 'Recovery point is incomplete')
    return this.#parse(id, (await readSealedManifest(this.directoryOf(id))).bytes)
  }

  /**
   * Goes further than a listing: after the seal and the identity, it compares the digests of the
   * source files and both settings files.
   */
  verify(id: string): Promise<RecoveryPointManifest> {
    return failingAs('RECOVERY_POINT_DAMAGED', async () => {
      const manifest = await this.readPointManifest(id)
      await verifyPointFiles(this.directoryOf(id), manifest, this.#options.sourceWork)
      return manifest
    })
  }

  /** Null when there is no complete point of this id. */
  async readPointSummary(
    id: string,
    damagedBackupIds: readonly string[],
  ): Promise<RecoveryPointSummary | null> {
    const directory = this.directoryOf(id)
    try {
      const { bytes, digest } = await readSealedManifest(directory)
      const known = this.#summaries.get(id)
      // The digest comes from the bytes just read, so the seal is checked even for a known point,
      // and a changed manifest misses the cache and is parsed again.
      const summary = known?.digest === digest ? known.summary : summarizePoint(this.#parse(id, bytes))
      this.#summaries.set(id, { digest, summary })
      const hasDamagedData = damagedBackupIds.includes(summary.stateBackupId ?? '')
      // The mark goes on a copy. The cached summary stays unmarked, so the next listing follows
      // whatever damaged ids it is given.
      return hasDamagedData ? { ...summary, damaged: DAMAGED_DATA_MESSAGE } : summary
    } catch (error) {
      // Asked only now, so that a point which is being deleted doesn't show as damaged.
      if (!(await this.#isComplete(id))) return null
      if (!this.#reportedDamaged.has(id)) this.#options.onDamaged?.({ id, error: errorMessage(error) })
      this.#reportedDamaged.add(id)
      const summary = await damagedPointSummary(directory, id, DAMAGED_POINT_MESSAGE)
      // A newer version also fails in `#parse` and so arrives here as an error, but it is shown as
      // needing an update and not as damaged.
      return hasErrorCode(error, 'RECOVERY_NEEDS_UPDATE') ? newerPointSummary(summary) : summary
    }
  }

  async list(damagedBackupIds: readonly string[]): Promise<RecoveryPointSummary[]> {
    const points: RecoveryPointSummary[] = []
    for (const entry of await readdir(this.#options.recoveryDir, { withFileTypes: true })) {
      // Skips plain files and the transient folders, whose leading dot the pattern refuses.
      if (!entry.isDirectory() || !RECOVERY_POINT_ID_PATTERN.test(entry.name)) continue
      const summary = await this.readPointSummary(entry.name, damagedBackupIds)
      if (summary) points.push(summary)
    }
    return points.sort(newestFirst)
  }

  /** The backups that points use, or null when some point's is unknown. */
  async stateReferenceIds(): Promise<string[] | null> {
    // No damaged ids are needed, because a point keeps using its backup even when that is damaged.
    // A single point with an unknown backup makes the whole answer null: a shorter list would look
    // complete and leave that backup unprotected.
    const points = await this.list([]).catch(() => null)
    if (!points || points.some(({ stateBackupId }) => stateBackupId === undefined)) return null
    return points.flatMap(({ stateBackupId }) => stateBackupId || [])
  }

  /**
   * `sealed` must be finished, as the point is listed from the rename on. It must also be on the
   * same file system, or `rename` fails; a `transientPath` lies in the same folder as the points.
   * The flush comes second because the rename is what changed the folder.
   */
  async publish(sealed: string, id: string): Promise<void> {
    await rename(sealed, this.directoryOf(id))
    await flushFolder(this.#options.recoveryDir)
  }

  async removePoint(id: string): Promise<void> {
    const directory = this.directoryOf(id)
    const deleted = this.transientPath('deletion', id)
    // Clears what an earlier deletion of the same id may have left under this name, before the
    // point is moved there. An error here or in the move reaches the caller, unlike one in the
    // last removal.
    await removeTreeInPieces(deleted)
    await moveAside(directory, deleted)
    // Forgotten only after the move has succeeded, so a failed deletion keeps its cached summary.
    this.#summaries.delete(id)
    await removeTreeInPieces(deleted).catch(() => {
      // The point is gone from the list; the next opening of the app sweeps the rest.
    })
  }
}
