/**
 * Shapes for design packs: the view that a catalog lists, the manifest of the active one, and the
 * result of a change. Members typed `unknown` must be narrowed before use.
 */
export interface DesignPackView {
  id: string
  kind: 'theme' | 'known-system'
  label: string
  description: string
  componentFamily: string
  componentStyle: string
  preview: Partial<Record<'light' | 'dark', Partial<Record<string, string>>>>
  presentation: {
    previewKey?: string
    logoKey?: string | null
    logoLabel?: string | null
    trademarkOwner?: string
  }
  brief: string
  source: unknown
  license: unknown
  requiresFullMigration: boolean
  dependencies: unknown
  skills: unknown
  tokens?: { light: Record<string, string>; dark: Record<string, string> }
}

export interface DesignPackManifest {
  id: string
  kind?: string
  label?: string
  componentFamily?: string
  migration?: { checkpointId: string; previousDesignPackId: string | null; completedAt?: string }
  /**
   * Further members are allowed but read as `unknown`, so a misspelt name still compiles.
   */
  [member: string]: unknown
}

export interface DesignPackCatalog {
  packs: DesignPackView[]
  active: DesignPackManifest | null
}

export interface DesignChange extends Record<string, unknown> {
  /**
   * Either absent or `true`, so test for truth and not for `false`.
   */
  noop?: true
  active: DesignPackManifest | null
  recoveryCheckpointId?: string
}
