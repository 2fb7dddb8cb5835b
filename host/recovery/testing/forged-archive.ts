/*
 * Unpacks a recovery archive, lets the caller alter it, and packs it again under the same password
 * with ids and digests that agree. The altered archive lands beside the given one, and the
 * unpacked folder is removed at the end.
 */
import { randomUUID } from 'node:crypto'
import { mkdtempDisposable, readFile, stat, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileSha256 } from '../../core/files/file-digest.ts'
import { exportRecoveryArchive } from '../archive/archive-export.ts'
import { importRecoveryArchive } from '../archive/archive-import.ts'
import { archiveEntries } from '../archive/archived-point.ts'
import { pointEntries, sealPoint } from '../points/point-folder.ts'
import type { RecoveryPointManifest } from '../points/point-manifest.ts'

export interface OpenedArchive extends ReturnType<typeof archiveEntries> {
  manifest: RecoveryPointManifest
}

/** What someone who knows the password can make of an archive: after `change`, its digests are made to fit. */
export async function forgeArchive(
  archive: string,
  password: string,
  change: (opened: OpenedArchive) => unknown,
): Promise<string> {
  await using folder = await mkdtempDisposable(join(tmpdir(), 'quorlin-forge-'))
  const root = join(folder.path, 'archive')
  await importRecoveryArchive({ archive, destination: root, password })
  const entries = archiveEntries(root)
  const readJson = async (path: string) => JSON.parse(await readFile(path, 'utf8'))
  const manifest: RecoveryPointManifest = await readJson(pointEntries(entries.point).manifest)
  // May edit the unpacked files or change `manifest` in place; its return value is ignored.
  // Changes to the manifest belong on the object, since that is what gets sealed below.
  await change({ ...entries, manifest })

  const metadataPath = join(entries.state, 'metadata.json')
  // Read after the change, so other edits to the metadata survive, while the id, digest and length
  // are replaced.
  const metadata = { ...(await readJson(metadataPath)), id: randomUUID() }
  const rawSha256 = await fileSha256(entries.image)
  Object.assign(metadata.volume, { rawSha256, logicalBytes: (await stat(entries.image)).size })
  await writeFile(metadataPath, JSON.stringify(metadata))
  // The manifest repeats the backup's id and the image's digest, so it can be sealed only once
  // both are known.
  await sealPoint(entries.point, {
    ...manifest,
    state: { ...manifest.state, backupId: metadata.id, rawSha256 },
  })

  // A new name each time lets one archive be forged repeatedly.
  const destination = `${archive}.${randomUUID()}`
  const additionalRoots = [{ prefix: 'state', root: entries.state }]
  await exportRecoveryArchive({ sourceDir: entries.point, additionalRoots, destination, password })
  return destination
}
