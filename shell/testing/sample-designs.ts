/*
 * Builds a fixed catalog of design packs for tests. `theme` and `system` turn a slug into an id
 * and a presentation, and `design` derives the remaining fields from the kind, so the entries in
 * the list need just a slug, a label and a description.
 */
import type { DesignPackView } from '../../host/core/records/design-records.ts'

/**
 * `theme('mono', …)` gets the id `theme.mono` and the preview key `mono`.
 */
function theme(slug: string, label: string, description: string): DesignPackView {
  return design(`theme.${slug}`, 'theme', label, description, { previewKey: slug })
}

/**
 * The prefix has to stay `system.`, because `design` cuts exactly that many characters off the id.
 */
function system(slug: string, label: string, description: string): DesignPackView {
  return design(`system.${slug}`, 'known-system', label, description, { logoKey: slug })
}

function design(
  id: string,
  kind: DesignPackView['kind'],
  label: string,
  description: string,
  presentation: DesignPackView['presentation'],
): DesignPackView {
  // A known system gets its component family from its id, so `system.primer` becomes `primer`;
  // every theme shares `shadcn`. Only known systems ask for a full migration. The description
  // doubles as the brief.
  return {
    id,
    kind,
    label,
    description,
    presentation,
    componentFamily: kind === 'theme' ? 'shadcn' : id.slice('system.'.length),
    componentStyle: kind === 'theme' ? 'base' : 'native',
    preview: { light: {}, dark: {} },
    brief: description,
    source: null,
    license: null,
    requiresFullMigration: kind === 'known-system',
    dependencies: [],
    skills: [],
  }
}

export const sampleDesigns: DesignPackView[] = [
  theme('base', 'Base', 'Crisp black-and-white contrast with restrained geometry.'),
  theme('mono', 'Mono', 'Monochrome, square and typographically strict.'),
  theme('soft-pop', 'Soft Pop', 'Playful colour, friendly type and soft shapes.'),
  theme('neo-brutalism', 'Neo Brutalism', 'Bold borders, hard shadows and loud colour.'),
  theme('modern-minimal', 'Modern Minimal', 'Clean professional surfaces with a restrained blue accent.'),
  theme('violet-bloom', 'Violet Bloom', 'Rounded violet energy with polished depth.'),
  system('primer', 'Primer', 'Familiar, focused interfaces with crisp borders and clear status colour.'),
  system('carbon', 'Carbon', 'Structured, high-contrast layouts for dense business workflows.'),
  system('fluent', 'Fluent UI', 'Polished, approachable surfaces with calm blue emphasis.'),
  system('cloudscape', 'Cloudscape', 'Information-rich layouts with strong navigation and hierarchy.'),
  system('material', 'Material 3', 'Expressive rounded surfaces, layered colour and prominent actions.'),
]
