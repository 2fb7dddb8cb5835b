/*
 * Keeps a sandbox's changes to its image as a folder with the merged layer in `upper` and a record
 * beside it. `create` builds that folder under a temporary name and renames it when it is
 * complete; the record is what makes a folder a snapshot for `open` and `list`. The helper does
 * the work on the layers, because their files can belong to the guest's user ids.
 */
import { mkdir, readdir, rename } from 'node:fs/promises'
import { join, resolve, sep } from 'node:path'
import type { Labels, SnapshotRecord, Snapshots } from '../sandbox.ts'
import { runHelper } from './helper.ts'
import { homeFolder, readRecord, writeRecord } from './home.ts'
import { systemFolder } from './images.ts'
import { RunningGuest } from './running-guest.ts'
import { type StoredSandbox, sandboxFolder, storedSandbox } from './stored-sandbox.ts'

interface LayerDigest {
  digest: string
  sizeBytes: number
}

/** A sandbox's record and its changes to the image: all that another sandbox needs to start from it. */
interface StoredSnapshot extends StoredSandbox, LayerDigest {
  group: string
  integrity: boolean
}

const RECORD = 'snapshot.json'

export async function openSnapshot(path: string): Promise<StoredSnapshot> {
  const stored = await readRecord<StoredSnapshot>(join(path, RECORD))
  if (!stored) throw new Error(`There is no snapshot in ${path}`)
  return stored
}

async function digestLayer(snapshot: string): Promise<LayerDigest> {
  return JSON.parse(await runHelper('layer', 'digest', join(snapshot, 'upper')))
}

export const Snapshot: Snapshots = {
  async create({ sandbox, path, group, labels, integrity }) {
    const stored = await storedSandbox(sandbox)
    const folder = sandboxFolder(sandbox)
    // A live guest could change the layer during the merge. After a crash nothing of it runs any
    // more, so that state will do.
    const state = await new RunningGuest(folder).state()
    if (state !== 'stopped' && state !== 'crashed')
      throw new Error(`The sandbox ${sandbox} is still ${state}`)
    const staged = `${path}.part`
    // Clears what an earlier attempt for the same path left, which would otherwise mix with the
    // new files.
    await runHelper('layer', 'remove', staged)
    await mkdir(staged, { recursive: true, mode: 0o700 })
    // `readdir` promises no order, so sorting gives the helper the same one each time.
    const layers = (await readdir(join(folder, 'layer'))).filter((name) => name !== 'work').sort()
    const sources = layers.map((name) => join(folder, 'layer', name))
    await runHelper(
      'layer',
      'merge',
      await systemFolder(stored.image.digest),
      join(staged, 'upper'),
      ...sources,
    )
    // Labels given here win over the sandbox's: `{a: 1, b: 1}` with `{b: 2}` gives `{a: 1, b: 2}`.
    const snapshot: StoredSnapshot = {
      ...stored,
      ...(await digestLayer(staged)),
      labels: { ...stored.labels, ...labels },
      group,
      integrity,
    }
    await writeRecord(join(staged, RECORD), snapshot)
    await rename(staged, path)
    return describe(path, snapshot)
  },

  async open(path) {
    return describe(path, await openSnapshot(path))
  },

  async list() {
    const found: { path: string }[] = []
    const search = async (folder: string) => {
      const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
      // The search stops at a snapshot, so the guest's own files below it are not walked through.
      // A folder that can't be read counts as empty.
      if (entries.some((entry) => entry.name === RECORD)) found.push({ path: folder })
      else for (const entry of entries) if (entry.isDirectory()) await search(join(folder, entry.name))
    }
    await search(homeFolder('snapshots'))
    return found
  },

  async remove(path) {
    // In the home, also what a cut-off creation or removal left without a record.
    if (!resolve(path).startsWith(homeFolder('snapshots') + sep)) await openSnapshot(path)
    await runHelper('layer', 'remove', path)
  },
}

function describe(path: string, stored: StoredSnapshot): SnapshotRecord {
  const labels: Labels = stored.labels
  return {
    path,
    labels,
    digest: stored.digest,
    group: stored.group,
    sizeBytes: stored.sizeBytes,
    imageReference: stored.image.reference,
    imageManifestDigest: stored.image.digest,
    async verify() {
      // The digest is stored in either case, but compared only if the snapshot was made with
      // `integrity`.
      if (!stored.integrity) return { upper: { kind: 'unrecorded' } }
      const { digest } = await digestLayer(path)
      return { upper: { kind: digest === stored.digest ? 'verified' : 'mismatch' } }
    },
  }
}
