/*
 * Builds and checks the manifest that describes a bundle for transfer: its files with sizes and
 * digests, their total, and a digest over all of it. The building side reads a bundle from disk
 * and takes the identity from its metadata. The checking side takes an unknown value and accepts
 * it only for the expected workspace and data generation. Both compute the digest over the
 * manifest without `manifestDigest`, so the two must agree on the header's members and the order
 * of its files.
 */
import { basename, posix, resolve } from 'node:path'
import { z } from 'zod'
import { isSafeInteger, SHA256 } from '../../../runtime/app-sync/protocol/values.mts'
import { canonicalSha256 } from '../../core/canonical-json.ts'
import { meshRejected } from '../../mesh/mesh-error.ts'
import { readShapeMetadata } from './shape-bundle.ts'
import {
  collatePaths,
  SHAPE_MAX_FILE_BYTES,
  SHAPE_MAX_FILES,
  SHAPE_MAX_TOTAL_BYTES,
  type ShapeFile,
} from './shape-files.ts'
import { shapeWork } from './shape-work.ts'

const MAX_PATH_LENGTH = 1024

/** In canonical order, as the digest would else copy thousands of files to sort their members. */
const manifestSchema = z.object({
  dataGeneration: z.int(),
  files: z
    .array(z.object({ bytes: z.number(), path: z.string(), sha256: z.string() }))
    .min(1)
    .max(SHAPE_MAX_FILES),
  manifestDigest: z.string().regex(SHA256),
  shapeId: z.string().regex(SHA256),
  syncSchemaVersion: z.int().min(1),
  totalBytes: z.int().min(0).max(SHAPE_MAX_TOTAL_BYTES),
  version: z.literal(2),
  workspaceId: z.string(),
})

/**
 * Parsing with this drops the other metadata members, so the signature and dates don't get into
 * the manifest header or its digest.
 */
const bundleIdentity = manifestSchema.pick({ shapeId: true, workspaceId: true, syncSchemaVersion: true })

export type ShapeTransferManifest = z.output<typeof manifestSchema>

export const invalidTransfer = (message: string) => meshRejected('INVALID_SHAPE_TRANSFER', message)

export const totalBytesOf = (files: ShapeFile[]) => files.reduce((sum, { bytes }) => sum + bytes, 0)

/**
 * `source/../shape.json` is refused because normalizing turns it into `shape.json`, and `a//b`
 * likewise. `../a` is already in normal form, so it needs the check of its own. A backslash is
 * refused since Windows would read it as a separator.
 */
export function isShapePath(path: unknown): path is string {
  return (
    typeof path === 'string' &&
    path.length <= MAX_PATH_LENGTH &&
    path.isWellFormed() &&
    !/[\\\0]/.test(path) &&
    !posix.isAbsolute(path) &&
    posix.normalize(path) === path &&
    !path.startsWith('../')
  )
}

export function normalizeShapePath(path: unknown): string {
  if (!isShapePath(path)) throw invalidTransfer('Shape transfer path is invalid')
  return path
}

/**
 * Keeps `files` in the order given, so the caller must pass them in path order for the manifest to
 * be accepted by `validateShapeTransferManifest`.
 */
export function shapeTransferManifest(
  scope: z.output<typeof bundleIdentity> & { dataGeneration: number },
  files: ShapeFile[],
): ShapeTransferManifest {
  const header = { version: 2 as const, ...scope, files, totalBytes: totalBytesOf(files) }
  return { ...header, manifestDigest: canonicalSha256(header) }
}

export async function buildShapeTransferManifest(
  bundleDir: string,
  dataGeneration = 1,
): Promise<ShapeTransferManifest> {
  // Made absolute so that `basename` below yields the folder's real name even for a path such as
  // `.`.
  const root = resolve(bundleDir)
  const files = await shapeWork.run('bundleFiles', root)
  for (const { path } of files) normalizeShapePath(path)
  const { data: identity } = bundleIdentity.safeParse(await readShapeMetadata(root))
  // Also catches metadata that fails the schema, as `identity` is then undefined and equals no
  // folder name.
  if (identity?.shapeId !== basename(root)) throw new Error('Shape bundle metadata is invalid')
  return shapeTransferManifest({ ...identity, dataGeneration }, files)
}

export function validateShapeTransferManifest(
  value: unknown,
  workspaceId: string,
  dataGeneration: number,
): ShapeTransferManifest {
  const { data: manifest } = manifestSchema.safeParse(value)
  // A value that fails the schema leaves `manifest` undefined, so its workspace can't match and it
  // is refused here too.
  if (manifest?.workspaceId !== workspaceId || manifest.dataGeneration !== dataGeneration) {
    throw invalidTransfer('Shape transfer manifest is invalid')
  }
  const { manifestDigest, ...header } = manifest
  for (const [index, { path, bytes, sha256 }] of header.files.entries()) {
    normalizeShapePath(path)
    const previous = header.files[index - 1]
    // Strictly ascending order also rules out duplicates: with `a`, `b`, `b` the last comparison
    // gives 0 and the manifest is refused.
    const inOrder = !previous || collatePaths(previous.path, path) < 0
    if (!inOrder || !isSafeInteger(bytes, 0) || bytes > SHAPE_MAX_FILE_BYTES || !SHA256.test(sha256)) {
      throw invalidTransfer('Shape transfer file metadata is invalid')
    }
  }
  // The sizes were checked one by one above, so the sum is exact: 20,000 files of 25 MiB are about
  // 5.2 × 10^11 bytes, far below the largest safe integer.
  if (totalBytesOf(header.files) !== header.totalBytes || canonicalSha256(header) !== manifestDigest) {
    throw invalidTransfer('Shape transfer manifest digest or byte total is invalid')
  }
  return manifest
}
