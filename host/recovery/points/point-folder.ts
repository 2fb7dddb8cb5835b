/*
 * Lays out a point's folder, seals it and checks it. A reader accepts the manifest only when its
 * digest matches the marker, and the manifest in turn names the digests of the source files, the
 * preferences and the package ledger. Sealing therefore comes after everything else in the folder
 * is written.
 */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { writeFileAtomic } from '../../core/files/atomic-file.ts'
import { fileSha256 } from '../../core/files/file-digest.ts'
import { jsonFileText } from '../../core/files/json-file.ts'
import type { SourceWork } from '../../runtime/source/source-work.ts'
import { ensure, sha256 } from '../stored-values.ts'
import type { RecoveryPointManifest } from './point-manifest.ts'

export type SourceWorker = Pick<SourceWork, 'run'>

/** The five entries of a point's folder. */
export function pointEntries(directory: string) {
  return {
    source: join(directory, 'source'),
    preferences: join(directory, 'preferences.json'),
    systemPackages: join(directory, 'system-packages.json'),
    manifest: join(directory, 'manifest.json'),
    /** The manifest's digest, written last. */
    marker: join(directory, 'complete'),
  }
}

/**
 * The digest is taken from the exact text written, so a later rewrite of the manifest breaks the
 * seal even if only its whitespace changes.
 */
export async function sealPoint(directory: string, manifest: RecoveryPointManifest): Promise<void> {
  const entries = pointEntries(directory)
  const text = jsonFileText(manifest)
  await writeFileAtomic(entries.manifest, text)
  // A kill between the two writes leaves a folder without a marker, which `PointStore` treats as
  // incomplete and not as damaged.
  await writeFileAtomic(entries.marker, `${sha256(text)}\n`)
}

/** The manifest's bytes, when they are those that the marker names. */
export async function readSealedManifest(directory: string): Promise<{ bytes: Buffer; digest: string }> {
  const entries = pointEntries(directory)
  const bytes = await readFile(entries.manifest)
  const digest = sha256(bytes)
  // `trim` drops the newline that `sealPoint` puts after the digest.
  ensure(
    digest === (await readFile(entries.marker, 'utf8')).trim(),
    'Recovery manifest integrity check failed',
  )
  return { bytes, digest }
}

export type PointMismatch = { entry: 'source'; path: string } | { entry: 'preferences' | 'systemPackages' }

/** The first file that is not as the manifest says. The manifest's paths are only compared, never opened. */
export async function findMismatch(
  directory: string,
  manifest: RecoveryPointManifest,
  sourceWork: SourceWorker,
): Promise<PointMismatch | null> {
  const entries = pointEntries(directory)
  const present = await sourceWork.run('recoverySourceInventory', entries.source)
  // A listed file that is missing yields `undefined` here, which equals no digest, so missing and
  // changed files are reported alike.
  const digests = new Map(present.map((file) => [file.path, file.sha256]))
  const changed = manifest.source.files.find((file) => digests.get(file.path) !== file.sha256)
  if (changed) return { entry: 'source', path: changed.path }
  for (const entry of ['preferences', 'systemPackages'] as const) {
    if ((await fileSha256(entries[entry])) !== manifest[entry].sha256) return { entry }
  }
  return null
}

export async function verifyPointFiles(
  directory: string,
  manifest: RecoveryPointManifest,
  sourceWork: SourceWorker,
): Promise<void> {
  // Only a source mismatch has a path, so the message reads like `Recovery source integrity
  // failed: src/a.ts`, but just `Recovery preferences integrity failed` for settings.
  const mismatch = await findMismatch(directory, manifest, sourceWork)
  if (!mismatch) return
  throw new Error(
    `Recovery ${mismatch.entry} integrity failed${'path' in mismatch ? `: ${mismatch.path}` : ''}`,
  )
}
