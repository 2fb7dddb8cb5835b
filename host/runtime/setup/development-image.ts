/*
 * Keeps a checked copy of the guest image in a cache folder, named by its SHA-256. A cached copy
 * that matches the release is returned before the source is even looked at; otherwise it is
 * deleted and made again from the source archive, which must match the release first.
 */
import { existsSync } from 'node:fs'
import { chmod, constants, copyFile, mkdir, rename, rm } from 'node:fs/promises'
import { isAbsolute, join } from 'node:path'
import { CodedError } from '../../core/coded-error.ts'
import { archiveMatchesRelease, type RuntimeReleaseRecord } from './runtime-release.ts'

/** A run from the sources loads its own copy of the image, since a new set-up may replace the original. */
export async function cacheDevelopmentImage(
  cacheDir: string,
  sourceArchive: string,
  release: RuntimeReleaseRecord,
): Promise<string> {
  if (!isAbsolute(cacheDir)) {
    throw new CodedError('RUNTIME_PATH', 'Development image cache must be absolute')
  }
  await mkdir(cacheDir, { recursive: true, mode: 0o700 })
  const cached = join(cacheDir, `${release.archiveSha256}.oci.tar`)
  if (await archiveMatchesRelease(cached, release)) return cached

  await rm(cached, { recursive: true, force: true })
  if (!existsSync(sourceArchive)) {
    throw new CodedError(
      'IMAGE_MISSING',
      'Pinned guest image artifact has not been installed. "node scripts/setup.mjs dev" builds it.',
    )
  }
  if (!(await archiveMatchesRelease(sourceArchive, release))) {
    throw new CodedError(
      'RELEASE_CORRUPT',
      'Development guest image does not match its signed release metadata',
    )
  }
  // The copy grows under a name with the process ID and is then renamed, so a half-written file
  // never bears the final name.
  const part = `${cached}.part-${process.pid}`
  try {
    // Clones the file where the file system can, and copies it in full elsewhere.
    await copyFile(sourceArchive, part, constants.COPYFILE_FICLONE)
    if (process.platform !== 'win32') await chmod(part, 0o600)
    await rename(part, cached)
  } finally {
    // After a successful rename nothing is left here, and force makes that no error.
    await rm(part, { force: true })
  }
  if (!(await archiveMatchesRelease(cached, release))) {
    throw new CodedError('RELEASE_CORRUPT', 'Cached development guest image is corrupt')
  }
  return cached
}
