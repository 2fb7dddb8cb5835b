/*
 * Checks and compares what identifies a Shape. Input passes through `checkShapeScope` once, which
 * brings it to one form; the comparisons then need no checks of their own.
 */
import { fields, isSafeInteger, matches, SHA256 } from '../../../runtime/app-sync/protocol/values.mts'
import { MeshError } from '../mesh-error.ts'

/** The published version of an app that gives data its meaning. */
export type ShapeVersion = { shapeId: string; syncSchemaVersion: number }

/** The digest is null where only the source is known. */
export type ShapeScope = ShapeVersion & { manifestDigest: string | null }

export function checkShapeScope(value: unknown, requireManifest = false): ShapeScope {
  const { shapeId, syncSchemaVersion, manifestDigest, bundleManifestDigest } = fields(value)
  // The digest may come under either name, and `manifestDigest` goes first.
  const digest = manifestDigest ?? bundleManifestDigest
  if (
    !matches(shapeId, SHA256) ||
    !isSafeInteger(syncSchemaVersion, 1) ||
    (requireManifest && !matches(digest, SHA256))
  ) {
    throw new Error('Shape activation scope is invalid')
  }
  // Without `requireManifest` the form of the digest isn't checked, and whatever isn't a string
  // becomes null.
  return { shapeId, syncSchemaVersion, manifestDigest: typeof digest === 'string' ? digest : null }
}

export function sameVersion(left: ShapeVersion | null | undefined, right: ShapeVersion): boolean {
  // A missing left side already fails the first comparison, as its id is undefined.
  return left?.shapeId === right.shapeId && left.syncSchemaVersion === right.syncSchemaVersion
}

export function sameScope(left: ShapeScope | null | undefined, right: ShapeScope): boolean {
  // Two null digests are equal, so scopes known from the source alone can match.
  return sameVersion(left, right) && left?.manifestDigest === right.manifestDigest
}

export function shapeActivationRequired(
  message = 'Local source does not match a verified Shape; publish or receive it again',
): MeshError {
  return new MeshError('SHAPE_ACTIVATION_REQUIRED', message)
}
