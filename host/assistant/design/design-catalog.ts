/*
 * Builds the list of design packs once, while the module loads, and hands out deep copies of it.
 * Themes come from the Base tokens and a presets file, whose values are checked and merged over
 * Base; known systems come from a table in code. Both end in the same pack shape, told apart by
 * `kind`. A lookup first judges the form of an id and then searches the list.
 */
import { existsSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { isDesignPackId } from '../../core/app-config/design-pack-id.ts'
import { BASE_THEME_TOKENS, DESIGN_STYLE_TOKENS, type Sides, type TokenMap } from './design-tokens.ts'
import { KNOWN_SYSTEM_PREVIEWS, KNOWN_SYSTEMS, type KnownSystem, type SystemFamily } from './known-systems.ts'
import { requireRecord, requireText } from './record-checks.ts'

/**
 * Stamped on each pack, and copied from there into the manifest of an app that gets the pack.
 */
export const DESIGN_CATALOG_VERSION = '2026.08.07.2'

interface DesignSource {
  name: string
  url: string
  note?: string
}

interface DesignPackBase {
  schemaVersion: 1
  catalogVersion: string
  id: string
  label: string
  /** For the person who chooses. */
  description: string
  /** For the agent that builds. */
  brief: string
  /**
   * For a Theme this is a selection from its own tokens; a known system, whose `tokens` is null,
   * has a ready-made one.
   */
  preview: Sides
  source: DesignSource
  license: string
  skills: string[]
}

/** Colours, type, shape and shadows over the app's own components. */
export interface ThemePack extends DesignPackBase {
  kind: 'theme'
  componentFamily: 'shadcn'
  componentStyle: 'base'
  tokens: Sides
  presentation: { previewKey: string; logoKey: null; logoLabel: null }
  dependencies: []
}

/** A published component library that replaces the app's own components. */
export interface KnownSystemPack extends DesignPackBase {
  kind: 'known-system'
  componentFamily: SystemFamily
  componentStyle: 'native'
  tokens: null
  presentation: { logoKey: SystemFamily; logoLabel: string; trademarkOwner: string }
  dependencies: Record<string, string>
  devDependencies: Record<string, string>
  starter: SystemFamily
  requiresFullMigration: true
}

/**
 * Checking `kind` narrows the type: `tokens` is then either both sides or null, and `starter`
 * exists for known systems alone.
 */
export type DesignPack = ThemePack | KnownSystemPack

/**
 * The Themes hold this very array, not copies of it; the cloning in the lookups keeps callers away
 * from it.
 */
const COMMON_SKILLS = ['quorlin-design-craft', 'quorlin-design-migration']

/**
 * Each name must have a value on both sides of each Theme, or the module fails to load. A name
 * added here therefore needs a value in the Base tokens or in each preset.
 */
const PREVIEW_TOKENS = [
  'background',
  'foreground',
  'card',
  'card-foreground',
  'primary',
  'primary-foreground',
  'secondary',
  'secondary-foreground',
  'muted',
  'muted-foreground',
  'accent',
  'border',
  'radius',
  'font-sans',
  'shadow-color',
  'shadow-opacity',
  'shadow-blur',
  'shadow-offset-x',
  'shadow-offset-y',
  'spacing',
] as const

const BASE_THEME_SOURCE: DesignSource = {
  name: 'shadcn/ui',
  url: 'https://ui.shadcn.com/docs/theming',
  note: 'The values were measured from the data of its base components; it is no package dependency of the app.',
}

type ThemeText = Pick<ThemePack, 'label' | 'description' | 'brief'>

const BASE_THEME: ThemeText = {
  label: 'Base',
  description: 'Crisp black-and-white contrast and restrained geometry.',
  brief:
    'Neutral, direct, high-contrast product UI. Let hierarchy, whitespace and type carry the interface instead of decoration.',
}

/**
 * A key serves as the end of the pack's id and as the name looked up in the presets file, and the
 * order here is the catalog's order. A preset in the file without an entry here is ignored; an
 * entry without a preset stops the build.
 */
const PRESET_THEMES: Record<string, ThemeText> = {
  mono: {
    label: 'Mono',
    description: 'Monochrome, square and typographically strict.',
    brief:
      'Monochrome and typographically strict. Use the mono font and square geometry consistently, and colour only where it carries meaning.',
  },
  'soft-pop': {
    label: 'Soft Pop',
    description: 'Playful colour, friendly type and soft geometry.',
    brief:
      'Playful colour, friendly type and soft geometry. The playful treatments are a chosen direction: keep them while the task stays clear.',
  },
  'neo-brutalism': {
    label: 'Neo Brutalism',
    description: 'Bold borders, hard shadows and loud colour.',
    brief:
      'Bold, loud and physical. Hard borders and offset shadows are authoritative: no soft shadows, gradients or rounded corners.',
  },
  'modern-minimal': {
    label: 'Modern Minimal',
    description: 'Clean, professional surfaces with a restrained blue accent.',
    brief:
      'Clean professional surfaces and quiet borders. Keep the blue accent for primary actions, selection and focus.',
  },
  'violet-bloom': {
    label: 'Violet Bloom',
    description: 'Rounded violet energy with polished depth.',
    brief:
      'Rounded violet energy with polished depth: generous rounding, compact soft shadows, and violet where attention belongs.',
  },
}

/** `design-packs/` lies beside the main process's code, in the source tree as in an installed application. */
export const DESIGN_PACKS_DIR = resourceBeside(import.meta.dirname, 'design-packs')

/**
 * Climbs from `folder` until `name` is found: for `/a/b` it tries `/a/b`, `/a`, then `/`. At the
 * root the path is returned even if nothing is there, so the later read fails instead of this
 * function.
 */
function resourceBeside(folder: string, name: string): string {
  const resource = join(folder, name)
  const parent = dirname(folder)
  return existsSync(resource) || parent === folder ? resource : resourceBeside(parent, name)
}

/** All packs, from the content of the presets file. Whatever is wrong with it ends the start-up. */
export function buildDesignPacks(presetData: unknown): DesignPack[] {
  const fault = 'Invalid design catalog data'
  const data = requireRecord(presetData, fault)
  const presets = requireRecord(data.presets, fault)
  const source = requireRecord(data.source, fault)
  const presetSource = {
    name: 'tweakcn preset data',
    url: requireText(source.repository, 'Invalid design preset source'),
  }
  const license = requireText(source.license, 'Invalid design preset source')
  // Base comes first, then the presets, then the known systems; the catalog is handed out in this
  // order.
  return [
    defineTheme('base', BASE_THEME, BASE_THEME_TOKENS, BASE_THEME_SOURCE, 'Quorlin built-in preset'),
    ...Object.entries(PRESET_THEMES).map(([slug, text]) =>
      defineTheme(slug, text, themeTokens(presets[slug]), presetSource, license),
    ),
    ...KNOWN_SYSTEMS.map(defineKnownSystem),
  ]
}

/** A side may leave tokens out. The dark side takes the style of its own light side, not of the Base Theme. */
function themeTokens(preset: unknown): Sides {
  const styles = requireRecord(
    requireRecord(preset, 'Invalid design catalog data').styles,
    'Invalid design catalog data',
  )
  // Base fills whatever the preset's light side leaves out, so `lightStyle` below has the merged
  // values to draw on.
  const light = { ...BASE_THEME_TOKENS.light, ...tokenMap(styles.light) }
  const lightStyle = Object.fromEntries(DESIGN_STYLE_TOKENS.map((name) => [name, light[name]]))
  // Later spreads win: Base dark, then the style of the light side, then the preset's own dark
  // values. A preset with a light `radius` of `0rem` and none for dark gets `0rem` on both sides,
  // while a dark value of its own would still prevail.
  return { light, dark: { ...BASE_THEME_TOKENS.dark, ...lightStyle, ...tokenMap(styles.dark) } }
}

/**
 * Judges the values, not the names: a token with an unfamiliar name passes as long as its value is
 * text.
 */
function tokenMap(value: unknown): TokenMap {
  const tokens = requireRecord(value, 'Invalid design catalog data')
  for (const token of Object.values(tokens)) requireText(token, 'Invalid design token')
  return tokens
}

/**
 * The preview is picked here, so a Theme that lacks a preview token is refused during the build,
 * not when it is shown.
 */
function defineTheme(
  slug: string,
  text: ThemeText,
  tokens: Sides,
  source: DesignSource,
  license: string,
): ThemePack {
  return {
    schemaVersion: 1,
    catalogVersion: DESIGN_CATALOG_VERSION,
    id: `theme.${slug}`,
    kind: 'theme',
    label: text.label,
    description: text.description,
    componentFamily: 'shadcn',
    componentStyle: 'base',
    tokens,
    preview: { light: themePreviewTokens(tokens.light), dark: themePreviewTokens(tokens.dark) },
    presentation: { previewKey: slug, logoKey: null, logoLabel: null },
    brief: text.brief,
    source,
    license,
    dependencies: [],
    skills: COMMON_SKILLS,
  }
}

/**
 * `family` ties several things together. For `carbon` it gives the id `system.carbon`, the
 * preview, the logo key, the folder under `starters` and the skill `quorlin-carbon`, so a renamed
 * family needs all of them to follow.
 */
function defineKnownSystem(system: KnownSystem): KnownSystemPack {
  const { family, label, trademarkOwner } = system
  return {
    schemaVersion: 1,
    catalogVersion: DESIGN_CATALOG_VERSION,
    id: `system.${family}`,
    kind: 'known-system',
    label,
    description: system.description,
    componentFamily: family,
    componentStyle: 'native',
    tokens: null,
    preview: KNOWN_SYSTEM_PREVIEWS[family],
    presentation: { logoKey: family, logoLabel: `${trademarkOwner} mark`, trademarkOwner },
    brief: `Use ${label}'s native components, layout conventions, states, and terminology. Do not imitate it with shadcn components.`,
    source: { name: label, url: system.documentation },
    license: system.license,
    dependencies: system.dependencies,
    devDependencies: system.devDependencies ?? {},
    starter: family,
    requiresFullMigration: true,
    skills: [...COMMON_SKILLS, `quorlin-${family}`],
  }
}

/**
 * Gives back the listed names and no others, and throws on the first one without a value.
 */
export function themePreviewTokens(tokens: TokenMap): TokenMap {
  return Object.fromEntries(
    PREVIEW_TOKENS.map((name) => [name, requireText(tokens[name], `Missing reviewed design token: ${name}`)]),
  )
}

/**
 * Has to stay below the constants that the builder reads, such as `PRESET_THEMES` and
 * `PREVIEW_TOKENS`: this runs while the module loads, and a `const` used before its line throws.
 */
const DESIGN_PACKS: readonly DesignPack[] = buildDesignPacks(
  JSON.parse(readFileSync(join(DESIGN_PACKS_DIR, 'tweakcn-presets.json'), 'utf8')),
)

/**
 * Judges form alone; an id that passes may still belong to no pack.
 */
export function assertDesignPackId(id: unknown): string {
  if (typeof id === 'string' && isDesignPackId(id)) return id
  throw new Error('Invalid design pack ID')
}

/** A copy of the pack; the Base Theme when no id is given. */
export function designPackById(id?: string | null): DesignPack {
  // `||` and not `??`, so an empty id also means the Base Theme.
  const packId = assertDesignPackId(id || 'theme.base')
  const pack = DESIGN_PACKS.find((candidate) => candidate.id === packId)
  if (!pack) throw new Error('Unknown design pack')
  return structuredClone(pack)
}

/**
 * One call makes one clone, and `structuredClone` keeps shared references: within a single result
 * the Themes still share one `skills` array. Separate calls share nothing.
 */
export function designPackCatalog(): DesignPack[] {
  return structuredClone([...DESIGN_PACKS])
}

/** What the window's page is told about each pack. */
export function designPackCatalogView() {
  // The starter, the dev dependencies and the version fields are not passed on. Spreading `false`
  // adds nothing, so a known system gets no `tokens` key.
  return designPackCatalog().map((pack) => ({
    id: pack.id,
    kind: pack.kind,
    label: pack.label,
    description: pack.description,
    componentFamily: pack.componentFamily,
    componentStyle: pack.componentStyle,
    preview: pack.preview,
    presentation: pack.presentation,
    brief: pack.brief,
    source: pack.source,
    license: pack.license,
    requiresFullMigration: pack.kind === 'known-system',
    dependencies: pack.dependencies,
    skills: pack.skills,
    ...(pack.kind === 'theme' && { tokens: pack.tokens }),
  }))
}
