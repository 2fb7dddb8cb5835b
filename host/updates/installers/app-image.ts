import { randomUUID } from 'node:crypto'
import { accessSync, constants, lstatSync, realpathSync, type Stats } from 'node:fs'
import { copyFile, link, lstat, open, readdir, rename, rm } from 'node:fs/promises'
import { dirname, isAbsolute, join } from 'node:path'
import { flushFolder } from '../../core/files/atomic-file.ts'
import { type ArtifactHash, hashArtifactFile, verifyDownloadedArtifact } from '../feed/artifact-hash.ts'
import { check } from '../feed/update-checks.ts'

const ROOT = 0
const TEMPORARY_NAME = /^\.quorlin-update-[0-9a-f-]{36}(?:\.previous)?$/

export function assertUpdatableAppImage(path: string): Stats {
  check(
    isAbsolute(path) && realpathSync(path) === path,
    'Use a regular, directly writable AppImage to update automatically',
  )
  const state = lstatSync(path)
  const isOwn = state.uid !== ROOT && state.uid === process.geteuid?.()
  check(state.isFile() && isOwn && state.mode & constants.S_IWUSR, 'This AppImage needs a manual update')
  accessSync(dirname(path), constants.W_OK)
  return state
}

function sameFileIdentity(a: Stats, b: Stats): boolean {
  return a.dev === b.dev && a.ino === b.ino && a.size === b.size && a.mtimeMs === b.mtimeMs
}

/** The copy is what gets verified: the download itself could be swapped between a check and the copying. */
async function copyVerified(
  download: string,
  copy: string,
  expected: ArtifactHash,
  mode: number,
): Promise<void> {
  await copyFile(download, copy, constants.COPYFILE_EXCL)
  await verifyDownloadedArtifact(copy, expected)
  await using file = await open(copy, 'r')
  await file.chmod(mode & 0o777)
  await file.sync()
}

/**
 * Puts the download in the image's place by one rename, so that the path holds the old or the new release, whole,
 * at every moment. Answers where the old one is kept. A failure after the rename has `replacementCompleted`.
 */
export async function replaceAppImage(
  appImage: string,
  download: string,
  expected: ArtifactHash,
): Promise<string> {
  const before = assertUpdatableAppImage(appImage)
  const folder = dirname(appImage)
  const copy = join(folder, `.quorlin-update-${randomUUID()}`)
  const oldImage = `${copy}.previous`
  const previous = `${appImage}.previous`
  let replacementCompleted = false
  try {
    await copyVerified(download, copy, expected, before.mode)
    const running = await hashArtifactFile(appImage)
    await link(appImage, oldImage)
    await verifyDownloadedArtifact(oldImage, running)
    check(
      sameFileIdentity(before, assertUpdatableAppImage(appImage)),
      'AppImage changed during update preparation',
    )
    await rename(oldImage, previous)
    await flushFolder(folder)
    await rename(copy, appImage)
    replacementCompleted = true
    await flushFolder(folder)
    return previous
  } catch (error) {
    throw Object.assign(error as Error, { replacementCompleted })
  } finally {
    await Promise.allSettled([copy, oldImage].map((path) => rm(path, { force: true })))
  }
}

/** Removes what a kill during a replacement has left beside the image. None may be under way. */
export async function removeCutOffReplacements(appImage: string): Promise<void> {
  const folder = dirname(appImage)
  for (const name of (await readdir(folder)).filter((one) => TEMPORARY_NAME.test(one))) {
    const path = join(folder, name)
    // Another person's Quorlin may be at work in the same folder.
    if ((await lstat(path)).uid === process.geteuid?.()) await rm(path)
  }
}
