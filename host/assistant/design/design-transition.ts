/*
 * Compares the active design with the chosen pack, by id first and by component family second, and
 * returns one record that says whether nothing, an exchange of tokens or a full migration is due.
 */
import type { DesignPack } from './design-catalog.ts'
import type { DesignPackManifest } from './design-manifest.ts'

export interface DesignTransition {
  action: 'active' | 'apply-theme' | 'full-migration'
  fullMigration: boolean
  sourceFamily: string
  targetFamily: string
  sourceId: string | null
  sourceLabel: string
  targetId: string
  targetLabel: string
}

export function designFamily(design: Pick<DesignPackManifest, 'kind' | 'componentFamily'> | null): string {
  if (!design) return 'unstructured'
  // An empty componentFamily becomes 'unknown', which takes no themes and so leads to a full
  // migration.
  return design.kind === 'theme' ? 'shadcn' : design.componentFamily || 'unknown'
}

/** A Theme only exchanges tokens, unless the app is built from another library's components. */
export function classifyDesignTransition(
  active: DesignPackManifest | null,
  target: DesignPack,
): DesignTransition['action'] {
  if (active?.id === target.id) return 'active'
  // An app without a design or with another theme passes; one whose componentFamily is 'carbon'
  // does not, so even a theme means a full migration for it.
  const takesThemes = ['unstructured', 'shadcn'].includes(designFamily(active))
  return target.kind === 'theme' && takesThemes ? 'apply-theme' : 'full-migration'
}

export function describeDesignTransition(
  active: DesignPackManifest | null,
  target: DesignPack,
): DesignTransition {
  const action = classifyDesignTransition(active, target)
  return {
    action,
    fullMigration: action === 'full-migration',
    sourceFamily: designFamily(active),
    targetFamily: designFamily(target),
    sourceId: active?.id ?? null,
    sourceLabel: active?.label || 'Unstructured app',
    targetId: target.id,
    targetLabel: target.label,
  }
}
