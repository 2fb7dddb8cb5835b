/*
 * Stores an app's source as a signed bundle in a folder named by the source's digest, and checks
 * such bundles later. Publishing takes an inventory of the source and reuses a bundle that already
 * holds that digest. Otherwise it copies the tree to a staging folder, digests the copy, signs
 * metadata for it and renames the folder into place. Verification goes the other way, from the
 * metadata's fields through publisher and signature to the digest of the files. The folder name,
 * the signed `shapeId` and the digest of `source` must agree for a stored bundle to be reused.
 */
import { existsSync } from 'node:fs'
import { readdir, readFile, rename } from 'node:fs/promises'
import { join } from 'node:path'
import { z } from 'zod'
import type { MembershipCertificate } from '../../../runtime/app-sync/protocol/membership.mts'
import {
  type SigningIdentity,
  signRecord,
  verifiedRecord,
} from '../../../runtime/app-sync/protocol/signed-record.mts'
import { SHA256 } from '../../../runtime/app-sync/protocol/values.mts'
import { writeFileAtomic } from '../../core/files/atomic-file.ts'
import { prettyJsonChunks } from '../../core/files/pretty-json-chunks.ts'
import { removeTreeAtOnce, removeTreeInPieces } from '../../core/files/remove-tree.ts'
import { meshRejected, withMeshError } from '../../mesh/mesh-error.ts'
import { METADATA_FILE, type ShapeFile, SOURCE_FOLDER } from './shape-files.ts'
import { shapeWork } from './shape-work.ts'

/** Loose, since the signature covers every member of the file. */
const metadataSchema = z.looseObject({
  version: z.number(),
  shapeId: z.string(),
  parentShapeId: z.string().nullable(),
  workspaceId: z.string(),
  publisherDeviceId: z.string(),
  keyEpoch: z.int(),
  createdAt: z.string(),
  syncSchemaVersion: z.int(),
  signature: z.string(),
})

export type ShapeMetadata = z.output<typeof metadataSchema>
export type PublishedShape = ShapeMetadata & { root: string }

type Publisher = Pick<
  MembershipCertificate,
  'deviceId' | 'role' | 'workspaceId' | 'keyEpoch' | 'publicKeyPem'
>

/**
 * Left out, `parentShapeId` becomes null, `syncSchemaVersion` 1 and `createdAt` the present time.
 * `admit` can run twice in one call, for the source and then for its copy, so it must bear
 * repetition.
 */
export interface PublishShapeInput {
  sourceDir: string
  outputDir: string
  workspaceId: string
  publisherIdentity: SigningIdentity
  publisherCertificate: Publisher
  parentShapeId?: string | null
  syncSchemaVersion?: number
  createdAt?: string
  /** Throws for a source that must not be published; no bundle is saved then. */
  admit?: (files: ShapeFile[], shapeId: string) => void
}

const invalidShape = (message: string) => meshRejected('INVALID_SHAPE', message)

/**
 * Narrows the value in place and returns no parsed copy, so members outside the schema are still
 * there when the signature is checked.
 */
export function assertShapeMetadataFields(value: unknown): asserts value is ShapeMetadata {
  if (!metadataSchema.safeParse(value).success) throw invalidShape('Shape metadata is invalid')
}

/**
 * The result is unchecked JSON. A missing file or bad syntax rejects with the plain error, and
 * callers must check the fields themselves.
 */
export async function readShapeMetadata(bundleDir: string): Promise<unknown> {
  return JSON.parse(await readFile(join(bundleDir, METADATA_FILE), 'utf8'))
}

/** The Shape id of a source tree. */
export async function shapeSourceDigest(root: string): Promise<string> {
  return (await shapeWork.run('readShapeSource', root)).shapeId
}

function assertSignedBy(
  metadata: ShapeMetadata,
  owner: Publisher,
  workspaceId: string,
  earlierEpoch: boolean,
): void {
  const { signature, ...body } = metadata
  // With an owner certificate of epoch 3, `earlierEpoch` accepts metadata of epochs 1 to 3, and
  // without it epoch 3 alone. An epoch above the certificate's is refused either way.
  const firstEpoch = earlierEpoch ? 1 : owner.keyEpoch
  const authorized =
    body.workspaceId === workspaceId &&
    body.publisherDeviceId === owner.deviceId &&
    owner.role === 'owner' &&
    body.keyEpoch >= firstEpoch &&
    body.keyEpoch <= owner.keyEpoch
  if (!authorized) throw invalidShape('Shape publisher is unauthorized')
  withMeshError('INVALID_SHAPE', () =>
    verifiedRecord(body, signature, {
      publicKeyPem: owner.publicKeyPem,
      failure: 'Shape signature is invalid',
    }),
  )
}

/**
 * Checks the metadata first and reads the whole source last, so a wrong publisher or signature is
 * refused before the costly digest. The folder's own name is not compared here.
 */
export async function verifyShapeBundle({
  bundleDir,
  workspaceId,
  publisherCertificate,
  earlierEpoch = false,
}: {
  bundleDir: string
  workspaceId: string
  publisherCertificate: Publisher
  earlierEpoch?: boolean
}): Promise<ShapeMetadata> {
  const metadata = await readShapeMetadata(bundleDir)
  assertShapeMetadataFields(metadata)
  if (metadata.version !== 1) throw invalidShape('Shape metadata version is unsupported')
  assertSignedBy(metadata, publisherCertificate, workspaceId, earlierEpoch)
  // The signature covers the metadata alone. This comparison is what ties the files in `source` to
  // it.
  if ((await shapeSourceDigest(join(bundleDir, SOURCE_FOLDER))) !== metadata.shapeId) {
    throw invalidShape('Shape source digest is invalid')
  }
  return metadata
}

/** Saves the source as a signed bundle in `outputDir`. Calls for one `outputDir` must not overlap. */
export async function publishShape(input: PublishShapeInput): Promise<PublishedShape> {
  const { sourceDir, outputDir, publisherCertificate: certificate } = input
  if (
    certificate.role !== 'owner' ||
    certificate.deviceId !== input.publisherIdentity.deviceId ||
    certificate.workspaceId !== input.workspaceId
  ) {
    throw new Error('Only the workspace owner can publish a Shape')
  }
  // Runs on the source and again on the copy, since an edit between the two can change both the id
  // and what `admit` decides.
  const admittedId = async (root: string) => {
    const { files, shapeId } = await shapeWork.run('shapeSourceInventory', root)
    input.admit?.(files, shapeId)
    return shapeId
  }
  const sourceId = await admittedId(sourceDir)
  // An unchanged source ends here without a copy. A damaged bundle of the same id has been removed
  // by then, and is built anew below.
  if (await holdsSource(outputDir, sourceId)) return republish(input, sourceId)

  // Named by the first digest, so a later attempt with the same source finds and clears what an
  // interrupted one left. It lies inside `outputDir`, next to the place it is renamed to.
  const staging = join(outputDir, `${sourceId}.staging`)
  await removeTreeInPieces(staging)
  try {
    await shapeWork.run('copyShapeSource', sourceDir, join(staging, SOURCE_FOLDER))
    // The running app may have written to its source meanwhile, so it is the copy that is signed.
    const shapeId = await admittedId(join(staging, SOURCE_FOLDER))
    const root = join(outputDir, shapeId)
    // An edit during the copy may have produced a version that is already published. Renaming onto
    // its filled folder would fail, so that bundle is used instead.
    if (await holdsSource(outputDir, shapeId)) return await republish(input, shapeId)
    const metadata = signMetadata(input, shapeId)
    // Written before the rename, so a folder with a Shape's final name appears with source and
    // metadata together.
    await writeFileAtomic(join(staging, METADATA_FILE), prettyJsonChunks(metadata))
    await rename(staging, root)
    return { ...metadata, root }
  } finally {
    // After a successful rename nothing is left under this name. There is work here when a step
    // failed, `admit` refused the copy, or an existing bundle was used.
    await removeTreeInPieces(staging)
  }
}

const removeShape = (outputDir: string, shapeId: string) =>
  removeTreeAtOnce(join(outputDir, shapeId), join(outputDir, '.removed'))

/** A Shape that a power cut has damaged is removed, as is one of which an earlier version has left only the metadata. */
async function holdsSource(outputDir: string, shapeId: string): Promise<boolean> {
  // When this returns false, nothing is left at `root`, which the rename in `publishShape` relies
  // on.
  const root = join(outputDir, shapeId)
  if (!existsSync(root)) return false
  const source = join(root, SOURCE_FOLDER)
  if (existsSync(source) && (await shapeSourceDigest(source)) === shapeId) return true
  await removeShape(outputDir, shapeId)
  return false
}

export async function removeShapes(outputDir: string, isNeeded: (shapeId: string) => boolean): Promise<void> {
  for (const shapeId of await readdir(outputDir)) {
    // Entries whose names don't match a digest are passed over, whatever `isNeeded` would say of
    // them.
    if (SHA256.test(shapeId) && !isNeeded(shapeId)) await removeShape(outputDir, shapeId)
  }
}

function signMetadata(input: PublishShapeInput, shapeId: string): ShapeMetadata {
  return signRecord(input.publisherIdentity, {
    version: 1,
    shapeId,
    parentShapeId: input.parentShapeId ?? null,
    workspaceId: input.workspaceId,
    publisherDeviceId: input.publisherIdentity.deviceId,
    keyEpoch: input.publisherCertificate.keyEpoch,
    createdAt: input.createdAt ?? new Date().toISOString(),
    syncSchemaVersion: input.syncSchemaVersion ?? 1,
  })
}

/** Keeps a bundle whose source is there already, and signs it again only when its metadata is out of date. */
async function republish(input: PublishShapeInput, shapeId: string): Promise<PublishedShape> {
  const root = join(input.outputDir, shapeId)
  const stored = await readShapeMetadata(root).catch((cause) => {
    throw new Error('Published Shape metadata is unreadable', { cause })
  })
  assertShapeMetadataFields(stored)
  if (stored.version !== 1) throw new Error('Published Shape metadata version is unsupported')
  // The certificate is given the stored epoch, so a bundle signed in an earlier epoch passes the
  // epoch check and can be renewed below. Workspace, device, role and signature must still match
  // the present certificate.
  assertSignedBy(
    stored,
    { ...input.publisherCertificate, keyEpoch: stored.keyEpoch },
    input.workspaceId,
    false,
  )
  // The digest of the files was compared with the folder name before. This ties the signed id to
  // that same name.
  if (stored.shapeId !== shapeId) throw invalidShape('Shape source digest is invalid')

  const renewed = signMetadata(input, shapeId)
  // A bundle stored at epoch 1 is signed again once the certificate is at epoch 2. `createdAt` is
  // not compared, because by default it differs on each call and would force a new signature every
  // time.
  const compared = ['keyEpoch', 'syncSchemaVersion', 'parentShapeId'] as const
  if (compared.every((name) => stored[name] === renewed[name])) return { ...stored, root }
  await writeFileAtomic(join(root, METADATA_FILE), prettyJsonChunks(renewed))
  return { ...renewed, root }
}
