/*
 * Searches a skills folder for usable skills and gathers them together with warnings in one
 * `SkillScan`. `walk` lists a folder and hands each entry to `visit`, which decides whether it is
 * a skill, a folder to search further, or nothing of interest; `add` loads a skill and refuses a
 * name that is taken. Problems are thrown where they are found and caught once per entry, so one
 * bad skill costs a warning and the search goes on. Even a skills folder that cannot be read gives
 * a result, with no skills and a warning.
 */
import { type Dirent, existsSync } from 'node:fs'
import { mkdir, readdir, readFile } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { errorMessage } from '../../core/coded-error.ts'
import { invalidSkill, realSkillFile, SKILL_MAX_BYTES } from './skill-files.ts'

/**
 * One to 64 lower-case letters, digits and hyphens, with no hyphen at either end.
 */
const SKILL_NAME_PATTERN = /^[a-z0-9](?:[a-z0-9-]{0,62}[a-z0-9])?$/
const MAX_DESCRIPTION = 1024
/**
 * Entries directly in the skills folder have depth 0, and entries at depth 8 are still looked at,
 * so a skill's folder may lie nine levels down. Anything deeper is passed over without a warning.
 */
const MAX_DEPTH = 8

export interface SkillInfo {
  name: string
  description: string
  filePath: string
  /** The skill's other files are named relative to this folder. */
  baseDir: string
}

/**
 * `skills` follows the order of the search, and `diagnostics` has a message for each entry that
 * was refused.
 */
export interface SkillScan {
  skills: SkillInfo[]
  diagnostics: { type: 'warning'; message: string }[]
}

/**
 * Reads simple `key: value` lines, not full YAML. Text without frontmatter gives an empty map, and
 * a repeated key keeps its last value.
 */
function parseSkillFrontmatter(text: string): Map<string, string> {
  const [, block = ''] = /^---\r?\n(.*?)\n---/s.exec(text) ?? []
  const fields = new Map<string, string>()
  for (const line of block.split('\n')) {
    // Splits at the first colon, so `description: Helps: a lot.` keeps `Helps: a lot.` whole.
    // Lines without a colon, or with nothing before it, are skipped. Trimming also removes the
    // `\r` of Windows line endings.
    const colon = line.indexOf(':')
    const value = line.slice(colon + 1).trim()
    if (colon > 0) fields.set(line.slice(0, colon).trim(), value.replace(/^["']|["']$/g, ''))
  }
  return fields
}

async function loadSkill(skillsDir: string, path: string): Promise<SkillInfo> {
  // Comes before any reading, so that links and files outside the skills folder are refused
  // unread. The path it returns is the resolved one, and `baseDir` is derived from that.
  const { path: filePath, size } = await realSkillFile(skillsDir, path)
  if (size > SKILL_MAX_BYTES) throw invalidSkill(`Skill is larger than ${SKILL_MAX_BYTES} bytes`)
  const fields = parseSkillFrontmatter(await readFile(filePath, 'utf8'))
  // A loose `single.md` may go without a name and is then called `single`. A `SKILL.md` may not:
  // its fallback is `SKILL`, whose capitals fail the pattern below.
  const name = fields.get('name') || basename(filePath, '.md')
  // Trimmed again, because removing the quotes from `" "` leaves a space, which must count as no
  // description.
  const description = fields.get('description')?.trim()
  if (!description) throw invalidSkill(`Skill ${name} has no description`)
  if (!SKILL_NAME_PATTERN.test(name)) throw invalidSkill(`Skill name is invalid: ${name}`)
  // The cut counts UTF-16 units and can split a pair, such as an emoji's; `toWellFormed` replaces
  // the half that remains, so that the text stays valid Unicode.
  const shown = description.slice(0, MAX_DESCRIPTION).toWellFormed()
  return { name, description: shown, filePath, baseDir: dirname(filePath) }
}

/** Finds the skills in a folder. One that cannot be used is left out with a warning. */
export async function scanSkills(skillsDir: string): Promise<SkillScan> {
  const scan: SkillScan = { skills: [], diagnostics: [] }
  const warn = (error: unknown) => scan.diagnostics.push({ type: 'warning', message: errorMessage(error) })

  async function add(path: string): Promise<void> {
    const skill = await loadSkill(skillsDir, path)
    // The first skill found with a name keeps it, and the later one becomes a warning. Which is
    // first depends on the order in which `readdir` lists them.
    if (scan.skills.some(({ name }) => name === skill.name))
      throw invalidSkill(`Duplicate skill name: ${skill.name}`)
    scan.skills.push(skill)
  }

  // A folder with a `SKILL.md` is one skill, and the search does not go below it: whatever lies
  // there, even another `SKILL.md`, belongs to that skill.
  async function visit(entry: Dirent, depth: number): Promise<void> {
    const path = join(entry.parentPath, entry.name)
    // Comes first, because a link to a folder does not count as a directory here and would
    // otherwise be dropped without a warning.
    if (entry.isSymbolicLink()) throw invalidSkill(`Ignored linked skill resource: ${entry.name}`)
    if (!entry.isDirectory()) {
      // A loose Markdown file is a skill only directly in the skills folder. Further down it is
      // ignored silently.
      if (depth === 0 && entry.name.endsWith('.md')) await add(path)
    } else if (existsSync(join(path, 'SKILL.md'))) await add(join(path, 'SKILL.md'))
    else if (depth < MAX_DEPTH) await walk(path, depth + 1)
  }

  async function walk(folder: string, depth: number): Promise<void> {
    // The catch sits on each entry, so its neighbours are still visited. A subfolder that cannot
    // be listed also ends here, as a failure of its own entry.
    for (const entry of await readdir(folder, { withFileTypes: true })) await visit(entry, depth).catch(warn)
  }

  // A first start has no folder yet; creating it makes that an empty scan instead of a warning.
  await mkdir(skillsDir, { recursive: true, mode: 0o700 })
    .then(() => walk(skillsDir, 0))
    .catch(warn)
  return scan
}
