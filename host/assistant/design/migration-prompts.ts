/*
 * Words the two requests that set the agent to work on a design: one that opens a migration and
 * one that sends it back to unfinished items. Both start with the same skill instructions and ask
 * for the same closing sentence. Nothing here reads the app or sends anything:
 * promptDesignMigration and completeMigrationChecklist pass in the differences or findings and
 * hand the result to the assistant.
 */
import type { HostAction } from '../assistant-service.ts'
import type { DesignPack } from './design-catalog.ts'
import { DESIGN_PACK_MANIFEST_PATH } from './design-manifest.ts'
import { DESIGN_MIGRATION_TARGET_PATH } from './migration-files.ts'

const FIRST_SKILLS = ['quorlin-design-migration', 'quorlin-design-craft']
const HANDOFF = '“Ready for Quorlin verification.”'

function designSkillPreamble(pack: DesignPack): string {
  // A pack may list one of the first skills itself, and it must not be named twice: with
  // ['quorlin-design-craft', 'x'] only x is left for the "then for" part.
  const adapters = pack.skills.filter((name) => !FIRST_SKILLS.includes(name))
  const then = adapters.length > 0 ? `, then for ${adapters.join(' and ')}` : ''
  return `Before editing, call skill_read for ${FIRST_SKILLS.join(' and ')}${then}. Follow the migration checklist and the target adapter together.`
}

/** `differing` are the staged files that are not in the app as they are. */
export function migrationAction(sourceLabel: string, pack: DesignPack, differing: string[]): HostAction {
  // Used in the Theme branch alone. For other packs the caller passes an empty list without
  // comparing, so "No staged file differs" would be unfounded there.
  const comparison =
    differing.length > 0
      ? `These staged files differ from the app's: ${differing.join(', ')}.`
      : "No staged file differs from the app's, so its set-up needs nothing more."
  const instructions = [
    `This is an explicit design migration: ${sourceLabel} → ${pack.label}.`,
    `Read ${DESIGN_PACK_MANIFEST_PATH}, ${DESIGN_MIGRATION_TARGET_PATH} and APP.md.`,
    pack.kind === 'theme'
      ? `Adopt the reviewed shadcn foundation and the Theme staged in the target folder. ${comparison} Keep the managed src/theme.css contract, and use the local components and semantic utilities.`
      : `Use ${pack.label}'s native components and conventions. The staged files are an API and setup example, not replacement content.`,
    'Preserve every workflow, route, backend interaction, state shape, user datum, connection declaration and responsive behaviour.',
    "Remove the old library's UI usage and setup without removing unrelated dependencies.",
    'Run the build, and inspect the preview and the diagnostics.',
    `Do not claim success; finish with ${HANDOFF}`,
  ]
  return {
    title: `You chose ${pack.label}`,
    summary: `Quorlin asked the agent to update the app’s design to ${pack.label} while preserving its features and content.`,
    category: 'design-change',
    text: `${designSkillPreamble(pack)}\n\n${instructions.join(' ')}`,
  }
}

/**
 * Expects at least one finding, as the list would otherwise be empty under its heading;
 * completeMigrationChecklist returns before that. Line breaks join the parts, so each finding
 * stands as its own bullet.
 */
export function correctionAction(findings: string[], pack: DesignPack): HostAction {
  return {
    title: `Quorlin is finishing ${pack.label}`,
    summary:
      'A verification check found remaining design work, so Quorlin asked the agent to complete it before the app is verified.',
    category: 'design-correction',
    text: [
      designSkillPreamble(pack),
      '',
      "Quorlin's migration preflight found checklist work that is still incomplete:",
      ...findings.map((finding) => `- ${finding}`),
      `Correct every finding while preserving product behaviour, rerun the build and finish only with ${HANDOFF}`,
    ].join('\n'),
  }
}
