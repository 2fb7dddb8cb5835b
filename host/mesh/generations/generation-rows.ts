/*
 * Reads and writes the rows that hold this device's current data generation, its certificate and
 * its baseline, and checks the form of such records. The generation sits in a single row with ID
 * 1, which `setGeneration` updates and the readers rely on. The baselines have a row per
 * generation, so the current one is found through that number. The checks throw on the first wrong
 * member and otherwise return a shallow copy.
 */
import type {
  DataGenerationCertificate,
  ReplicaActivation,
} from '../../../runtime/app-sync/protocol/data-generation.mts'
import type { GenerationBaseline } from '../../../runtime/app-sync/protocol/generation-baseline.mts'
import { fields, isSafeInteger } from '../../../runtime/app-sync/protocol/values.mts'
import type { MeshStore } from '../database/mesh-store.ts'

const GENERATION_TEXTS = [
  'workspaceId',
  'baselineId',
  'issuerDeviceId',
  'transitionId',
  'baselineDigest',
  'ownerReplicaIncarnationId',
  'shapeId',
]
const GENERATION_INTEGERS = ['generation', 'parentGeneration', 'membershipKeyEpoch', 'syncSchemaVersion']
const ACTIVATION_TEXTS = [
  'transitionId',
  'deviceId',
  'workspaceId',
  'snapshotId',
  'manifestDigest',
  'previousReplicaIncarnationId',
  'replicaIncarnationId',
]

export function currentGeneration(db: MeshStore): number {
  return db.one('SELECT generation FROM mesh_generation WHERE id = 1', { generation: 'integer' }).generation
}

/** Null in generation 1. */
export function publishedCertificate(db: MeshStore): DataGenerationCertificate | null {
  const { json } = db.one('SELECT certificate_json AS json FROM mesh_generation WHERE id = 1', {
    json: 'text?',
  })
  // The stored text is checked again on reading, so a damaged certificate throws here and not in a
  // later comparison.
  return json === null ? null : normalizeGenerationCertificate(JSON.parse(json))
}

export function currentBaseline(db: MeshStore): GenerationBaseline | null {
  const sql = 'SELECT baseline_json AS json FROM mesh_generation_baselines WHERE generation = ?'
  // Without a baseline row for the current generation, the text 'null' is parsed and gives null.
  return JSON.parse(db.get(sql, { json: 'text' }, currentGeneration(db))?.json ?? 'null')
}

export function setGeneration(
  db: MeshStore,
  generation: number,
  certificate: DataGenerationCertificate | null,
  now: string,
): void {
  // Generation, baseline ID and certificate change in one statement, so a reader never sees the
  // new number with the old certificate. A null certificate clears both of its columns. The row
  // must already exist, since an UPDATE doesn't create it.
  db.run(
    'UPDATE mesh_generation SET generation = ?, baseline_id = ?, certificate_json = ?, activated_at = ? WHERE id = 1',
    generation,
    certificate?.baselineId ?? null,
    certificate && JSON.stringify(certificate),
    now,
  )
}

/** Checks the members that the Mesh stores and compares. It doesn't verify the signature. */
export function normalizeGenerationCertificate(value: unknown): DataGenerationCertificate {
  const certificate = fields(value)
  for (const name of GENERATION_TEXTS) meshAuthorityText(certificate[name])
  for (const name of GENERATION_INTEGERS) meshAuthorityInteger(certificate[name])
  if (certificate.version !== 2) throw new Error('Mesh generation version is invalid')
  // Members outside the two lists, such as a signature, are kept unchecked in the copy.
  return { ...certificate } as DataGenerationCertificate
}

/**
 * Covers the text members only, and says nothing about whether the activation fits a job or a
 * certificate.
 */
export function checkReplicaActivationFields(value: unknown): ReplicaActivation {
  const activation = fields(value)
  for (const name of ACTIVATION_TEXTS) meshAuthorityText(activation[name])
  return { ...activation } as ReplicaActivation
}

export function meshAuthorityText(value: unknown): string {
  if (typeof value !== 'string') throw new Error('Mesh authority text field is invalid')
  return value
}

/**
 * Returns the value with its narrowed type, so a caller can check and use it in one expression.
 */
export function meshAuthorityInteger(value: unknown): number {
  if (!isSafeInteger(value)) throw new Error('Mesh authority numeric field is invalid')
  return value
}
