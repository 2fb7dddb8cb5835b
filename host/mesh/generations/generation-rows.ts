import type { DataGenerationCertificate } from '../../../runtime/app-sync/protocol/data-generation.mts'
import type { GenerationBaseline } from '../../../runtime/app-sync/protocol/generation-baseline.mts'
import { normalizeGenerationCertificate } from '../database/mesh-fields.ts'
import type { MeshStore } from '../database/mesh-store.ts'

export function currentGeneration(db: MeshStore): number {
  return db.one('SELECT generation FROM mesh_generation WHERE id = 1', { generation: 'integer' }).generation
}

/** Null in generation 1. */
export function publishedCertificate(db: MeshStore): DataGenerationCertificate | null {
  const { json } = db.one('SELECT certificate_json AS json FROM mesh_generation WHERE id = 1', {
    json: 'text?',
  })
  return json === null ? null : normalizeGenerationCertificate(JSON.parse(json))
}

export function currentBaseline(db: MeshStore): GenerationBaseline | null {
  const sql = 'SELECT baseline_json AS json FROM mesh_generation_baselines WHERE generation = ?'
  return JSON.parse(db.get(sql, { json: 'text' }, currentGeneration(db))?.json ?? 'null')
}

export function setGeneration(
  db: MeshStore,
  generation: number,
  certificate: DataGenerationCertificate | null,
  now: string,
): void {
  db.run(
    'UPDATE mesh_generation SET generation = ?, baseline_id = ?, certificate_json = ?, activated_at = ? WHERE id = 1',
    generation,
    certificate?.baselineId ?? null,
    certificate && JSON.stringify(certificate),
    now,
  )
}
