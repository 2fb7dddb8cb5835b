/*
 * Publishes one packaged file to a feed folder. The release is read back from the file itself, so
 * version, channel and keys are those it was packed with. The signing key must belong to one of
 * these keys; its name goes into the envelope.
 */
import { copyFile, mkdir } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { writeFileAtomic } from '../../host/core/files/atomic-file.ts'
import { hashArtifactFile } from '../../host/updates/feed/artifact-hash.ts'
import { validateReleaseRecord } from '../../host/updates/feed/release-record.ts'
import { updateFeedFile } from '../../host/updates/feed/update-targets.ts'
import { readRelease } from './packaged-file.ts'
import { publicKeyOf, type ReleaseFacts, releaseRecord, signRelease } from './signed-feed.ts'

/** Puts a packaged file and its signed envelope into the folder that is served at the feed's address. */
export async function publishRelease(
  packagedFile: string,
  folder: string,
  signingKey: string,
  facts: Omit<ReleaseFacts, 'version' | 'artifact'> = {},
): Promise<string> {
  const { version, config } = await readRelease(packagedFile)
  if (!config.enabled) throw new Error(`${packagedFile} was packed without updates`)
  const publicKey = publicKeyOf(signingKey)
  // PEM texts may differ in their final line break, hence the trimming on both sides.
  const keyId = Object.keys(config.keys).find((name) => config.keys[name]?.trim() === publicKey.trim())
  if (!keyId) throw new Error(`${packagedFile} does not trust this key`)

  const name = basename(packagedFile)
  // Only the address is encoded: `My App.AppImage` is copied under that name and listed as
  // `My%20App.AppImage`.
  const artifact = { url: encodeURIComponent(name), ...(await hashArtifactFile(packagedFile)) }
  // Validated before the folder is touched, so a refused record leaves the feed as it was.
  const record = validateReleaseRecord(releaseRecord(config, { ...facts, version, artifact }), config)
  await mkdir(folder, { recursive: true })
  // The file first: the envelope must never name one that is not there yet.
  await copyFile(packagedFile, join(folder, name))
  const envelope = join(folder, updateFeedFile(config))
  await writeFileAtomic(envelope, JSON.stringify(signRelease(record, keyId, signingKey)), { mode: 0o644 })
  return envelope
}
