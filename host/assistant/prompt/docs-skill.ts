/*
 * Turns the website's Markdown pages into a skill that the assistant can read offline, held in
 * memory as a map from file names to texts. Pages are read and parsed first, because the set of
 * their ids is needed before any link can be rewritten. Each page then becomes
 * `references/<id>.md`, next to an index that lists them all and a `SKILL.md` copied from the
 * installation. Whatever the skill reader could not use, such as a broken link or an oversized
 * file, throws, so there is no partial result.
 */
import { readdir, readFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { PRODUCT_VERSION } from '../../core/product.ts'
import { invalidSkill, SKILL_MAX_BYTES } from './skill-files.ts'

/**
 * Names the source folder under `builtin-skills` and the installed folder, and is the name that
 * the index tells the model to pass to `skill_read`.
 */
export const DOCS_SKILL = 'quorlin-docs'
const DOCS_SITE_ORIGIN = 'https://quorlin.example'
/**
 * Lower-case words and digits joined by single hyphens: `getting-started` passes, `Apps` and
 * `a--b` do not. Ids go unescaped into file names, links and addresses.
 */
const PAGE_ID = /^[a-z0-9]+(?:-[a-z0-9]+)*$/
/**
 * This page answers at `/docs` itself, without its id in the address.
 */
const HOME_PAGE = 'welcome'

interface DocsPage {
  id: string
  title: string
  description: string
  body: string
}

/**
 * Splits a page at its first closing `---` line. The id comes from the file name, not from the
 * frontmatter.
 */
function parseDocsFrontmatter(file: string, text: string): DocsPage {
  const id = basename(file, '.md')
  // `index` is refused because `references/index.md` is the generated list, and a page with that
  // id would take its place in the map.
  if (!PAGE_ID.test(id) || id === 'index') throw invalidSkill(`Invalid documentation page name: ${id}`)
  const [, frontmatter, body = ''] = /^---\r?\n(.*?)\r?\n---\r?\n(.*)$/s.exec(text) ?? []
  if (frontmatter === undefined) throw invalidSkill(`Documentation frontmatter is missing: ${file}`)
  // Reads one line of the frontmatter without a YAML parser.
  const field = (name: string) => {
    const value = new RegExp(`^${name}: (.*)$`, 'm').exec(frontmatter)?.[1]?.trim()
    // A lone `>` or `|`, perhaps with `+` or `-`, opens a YAML block whose text stands on the
    // following lines. This reader would return just the sign, so it refuses such a value, as it
    // does an empty one.
    if (!value || /^[>|][+-]?$/.test(value)) {
      throw invalidSkill(`Documentation ${name} must be a single-line value: ${file}`)
    }
    // Removes quotes only as a matching pair: `"Apps"` becomes `Apps`, while a single quote mark
    // at one end stays.
    return value.replace(/^(["'])(.*)\1$/, '$2')
  }
  return { id, title: field('title'), description: field('description'), body: body.trim() }
}

async function readDocsPages(folder: string): Promise<DocsPage[]> {
  // Sorted, because the order of `readdir` is not guaranteed and the index lists pages in this
  // order. `Promise.all` keeps it, whichever file is read first.
  const files = (await readdir(folder)).filter((file) => file.endsWith('.md')).sort()
  return Promise.all(
    files.map(async (file) => parseDocsFrontmatter(file, await readFile(join(folder, file), 'utf8'))),
  )
}

function publicUrl(id: string): string {
  return id === HOME_PAGE ? `${DOCS_SITE_ORIGIN}/docs` : `${DOCS_SITE_ORIGIN}/docs/${id}`
}

/** Links between pages become paths that `skill_read` takes. */
function withSkillLinks(page: DocsPage, pageIds: ReadonlySet<string>): string {
  // Takes only targets of inline Markdown links that start with a slash. Full addresses and bare
  // `#anchors` already work as they are and stay unchanged.
  return page.body.replace(/(?<=\]\()\/[^\s)]*(?=\))/g, (target) => {
    // `/docs/apps/` gives the id `apps`; `/docs/#top` gives no id and the anchor `#top`, which
    // becomes `references/welcome.md#top`. A path with a further level, such as `/docs/a/b`, does
    // not match.
    const link = /^\/docs(?:\/([^/#]+))?\/?(#.*)?$/.exec(target)
    // Other paths of the site, such as `/download`, are not bundled, so they become full public
    // addresses.
    if (!link) return `${DOCS_SITE_ORIGIN}${target}`
    const [, id = HOME_PAGE, anchor = ''] = link
    if (!pageIds.has(id)) throw invalidSkill(`Broken documentation link in ${page.id}: ${target}`)
    return `references/${id}.md${anchor}`
  })
}

function indexText(pages: readonly DocsPage[]): string {
  const lines = pages.map(
    ({ id, title, description }) =>
      `- [${title}](references/${id}.md): ${description} Source: ${publicUrl(id)}`,
  )
  // Joined by blank lines below, so each page's entry is a paragraph of its own.
  const paragraphs = [
    `# Quorlin ${PRODUCT_VERSION} documentation`,
    'Bundled with this installed release. Public links may describe a newer release.',
    `Read a page with skill_read using skill=${DOCS_SKILL} and the listed references/... path.`,
    ...lines,
  ]
  return `${paragraphs.join('\n\n')}\n`
}

function pageText(page: DocsPage, pageIds: ReadonlySet<string>): string {
  const origin = `Quorlin ${PRODUCT_VERSION} bundled documentation.\nSource: ${publicUrl(page.id)}`
  return `# ${page.title}\n\n${origin}\n\n${withSkillLinks(page, pageIds)}\n`
}

/** The files of the documentation skill by their names, from the pages that the installation ships. */
export async function buildDocsSkill(installationDir: string): Promise<Map<string, string>> {
  const pages = await readDocsPages(join(installationDir, 'website', 'src', 'content', 'docs'))
  // Collected from all pages before any text is made, so that a page may link to one that sorts
  // after it.
  const pageIds = new Set(pages.map(({ id }) => id))
  // Links to plain `/docs` resolve to this page, and it has to exist for them.
  if (!pageIds.has(HOME_PAGE)) throw invalidSkill('Bundled documentation needs a welcome page')
  const files = new Map([
    ['SKILL.md', await readFile(join(installationDir, 'builtin-skills', DOCS_SKILL, 'SKILL.md'), 'utf8')],
    ['references/index.md', indexText(pages)],
    ...pages.map((page) => [`references/${page.id}.md`, pageText(page, pageIds)] as const),
  ])
  for (const [name, text] of files) {
    // Counts UTF-8 bytes, as the skill reader does, not characters: 33,000 times `é` is 33,000
    // characters but 66,000 bytes, above the limit of 65,536. Checking here reports the problem at
    // build time rather than when the model asks for the page.
    if (Buffer.byteLength(text) > SKILL_MAX_BYTES) {
      throw invalidSkill(`Documentation exceeds the skill reader's 64 KiB limit: ${name}`)
    }
  }
  return files
}
