import { errorMessage } from '../../core/coded-error.ts'
import { readAppText, writeAppJson, writeAppText } from './app-source.ts'
import type { DesignPack } from './design-catalog.ts'
import { requireRecord, requireText } from './record-checks.ts'

/** What the app's source says about its design; its agent reads it too. */
export interface DesignPackManifest {
  id: string
  kind?: string
  label?: string
  componentFamily?: string
  migration?: DesignMigration
  [member: string]: unknown
}

export interface DesignMigration {
  /** The source as it was before the change. */
  checkpointId: string
  previousDesignPackId: string | null
  /** Absent while the change is under way, and after one that was cut off. */
  completedAt?: string
}

export const DESIGN_PACK_MANIFEST_PATH = '.quorlin/design-pack.json'

export function designPackManifest(pack: DesignPack): DesignPackManifest {
  return {
    schemaVersion: 1,
    id: pack.id,
    label: pack.label,
    kind: pack.kind,
    catalogVersion: pack.catalogVersion,
    componentFamily: pack.componentFamily,
    componentStyle: pack.componentStyle,
    brief: pack.brief,
    source: pack.source,
    license: pack.license,
    dependencies: pack.dependencies,
    skills: pack.skills,
    appliedAt: new Date().toISOString(),
    updatePolicy: 'pinned-copy; catalog changes require an explicit Apply to app action',
  }
}

/** Records the pack where the app's agent looks for it: in the manifest and in APP.md. */
export function recordActivePack(root: string, pack: DesignPack): DesignPackManifest {
  const manifest = designPackManifest(pack)
  writeAppJson(root, DESIGN_PACK_MANIFEST_PATH, manifest)
  writeAppMdDesignNote(root, pack)
  return manifest
}

/** Null when no pack was ever applied. */
export function readActiveDesignPack(root: string): DesignPackManifest | null {
  try {
    const text = readAppText(root, DESIGN_PACK_MANIFEST_PATH)
    return text === null ? null : parseManifest(JSON.parse(text))
  } catch (error) {
    throw new Error(`Active design pack manifest is unreadable: ${errorMessage(error)}`, { cause: error })
  }
}

function parseManifest(value: unknown): DesignPackManifest {
  const manifest = requireRecord(value, 'Invalid design workspace metadata')
  requireText(manifest.id, 'Design pack ID is missing')
  requireOptionalTexts(manifest, ['kind', 'label', 'componentFamily'], 'Invalid active design pack')
  if (manifest.migration !== undefined) {
    const refusal = 'Invalid design migration metadata'
    const migration = requireRecord(manifest.migration, refusal)
    requireOptionalTexts(migration, ['checkpointId', 'completedAt', 'state'], refusal)
    requireText(migration.previousDesignPackId ?? '', 'Invalid previous design pack')
  }
  return manifest as DesignPackManifest
}

function requireOptionalTexts(record: Record<string, unknown>, names: string[], refusal: string): void {
  for (const name of names) if (record[name] !== undefined) requireText(record[name], refusal)
}

export function recordDesignMigration(
  root: string,
  checkpointId: string | null,
  previousDesignPackId: string | null,
  { underWay = false } = {},
): DesignPackManifest {
  const manifest = readActiveDesignPack(root)
  if (!manifest) throw new Error('Active design pack is missing')
  const changed = {
    ...manifest,
    migration: {
      checkpointId: checkpointId ?? '',
      previousDesignPackId,
      ...(!underWay && { completedAt: new Date().toISOString() }),
    },
  }
  writeAppJson(root, DESIGN_PACK_MANIFEST_PATH, changed)
  return changed
}

const APP_MD_SKELETON = '# APP.md — Quorlin App Instructions\n\n## Design decisions\n\n## Avoid\n'

/** Keeps one line about the active pack under "Design decisions" in the app's instructions. */
export function writeAppMdDesignNote(root: string, pack: Pick<DesignPack, 'id' | 'label' | 'brief'>): void {
  const text = readAppText(root, 'APP.md') || APP_MD_SKELETON
  const note = `- Active design pack: ${pack.label} (${pack.id}). ${pack.brief}`
  const heading = '## Design decisions'
  let changed: string
  // Replacements are functions: a text may hold what `replace` would take for a pattern.
  if (text.includes('- Active design pack:')) changed = text.replace(/- Active design pack:.*/, () => note)
  else if (text.includes(heading))
    changed = text.replace(/## Design decisions\s*/, () => `${heading}\n\n${note}\n`)
  else changed = `${text}\n${heading}\n\n${note}\n`
  writeAppText(root, 'APP.md', changed)
}
