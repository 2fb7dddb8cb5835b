/*
 * Tests skills from the files on disk to what the model can read, using real temporary folders
 * with real links instead of mocks. `folderWith` lays out a tree that `using` deletes at the end
 * of the scope, and `skillText` and `page` write the file contents. The first tests cover scanning
 * and the limits of `skill_read`, the next ones the building of the documentation skill. The last
 * test installs the skills of this repository itself, so it also fails when a shipped skill or
 * page is unusable.
 */
import assert from 'node:assert/strict'
import { existsSync, linkSync, mkdtempDisposableSync, statSync, symlinkSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { writeTree } from '../../../tests/support/write-tree.ts'
import { designPackCatalog } from '../design/design-catalog.ts'
import { createSkillReadTool } from '../tools/skill-read-tool.ts'
import { toolCalls } from '../tools/testing/tool-calls.ts'
import { installBuiltinSkills } from './builtin-skills.ts'
import { buildDocsSkill } from './docs-skill.ts'
import { scanSkills } from './skill-scan.ts'

/**
 * The caller owns the folder and must take it with `using`, or it stays in the system's temporary
 * folder.
 */
function folderWith(files: Record<string, string>) {
  const folder = mkdtempDisposableSync(join(tmpdir(), 'quorlin-skills-'))
  writeTree(folder.path, files)
  return folder
}

/**
 * The description is quoted, so the scan's removal of quotes is covered as well.
 */
const skillText = (name: string, description = 'Helps.') =>
  `---\nname: ${name}\ndescription: "${description}"\n---\nBody`

// `inner` lies within another skill and `stray.md` is loose below the top level, so both are
// missing from the skills and from the warnings. `single.md` has no name, Windows line endings and
// a second colon. `large` is one byte over the limit of 65,536.
test('a scan finds every usable skill, and warns of the others', async () => {
  using folder = folderWith({
    'a/b/deep/SKILL.md': skillText('deep', 'd'.repeat(1500)),
    'a/b/deep/inner/SKILL.md': skillText('inner'),
    'a/stray.md': skillText('stray'),
    'single.md': '---\r\ndescription: Helps: a lot.\r\n---\r\n',
    'twin/SKILL.md': skillText('deep', 'd'.repeat(1500)),
    'nameless/SKILL.md': '---\ndescription: Helps.\n---\n',
    'silent/SKILL.md': skillText('silent', ' '),
    'large/SKILL.md': skillText('large').padEnd(65_537),
  })
  symlinkSync(join(folder.path, 'a'), join(folder.path, 'linked'))
  const { skills, diagnostics } = await scanSkills(folder.path)
  // Compared as an object, and the messages below sorted, because the order of a folder's entries
  // differs between systems. Both skills called `deep` have the same text, so it does not matter
  // which one is kept.
  assert.deepEqual(Object.fromEntries(skills.map(({ name, description }) => [name, description])), {
    deep: 'd'.repeat(1024),
    single: 'Helps: a lot.',
  })
  assert.deepEqual(diagnostics.map(({ message }) => message).sort(), [
    'Duplicate skill name: deep',
    'Ignored linked skill resource: linked',
    'Skill is larger than 65536 bytes',
    'Skill name is invalid: SKILL',
    'Skill silent has no description',
  ])
})

// The private files really exist next to the skills folder, so each refusal comes from a rule and
// not from a missing file.
test("skill_read reads a skill's own files and nothing else", async () => {
  using folder = folderWith({
    'private/key': 'private',
    'private/other': 'private',
    'skills/ferns/SKILL.md': skillText('ferns'),
    'skills/ferns/references/care.md': 'Water them.',
    'skills/ferns/large.md': 'x'.repeat(65_537),
  })
  const at = (path: string) => join(folder.path, path)
  symlinkSync(at('private/key'), at('skills/ferns/soft'))
  // Through this link `folder/key` looks like a regular file with a single name, because `lstat`
  // follows links in the middle of a path. Only the comparison of real paths finds that it lies
  // outside.
  symlinkSync(at('private'), at('skills/ferns/folder'))
  // A hard link has no target to resolve, and its path lies within the skill; just its link count
  // of 2 gives it away. It uses `private/other`, because a second name for `private/key` would
  // make `folder/key` fail by that rule too, before the real paths are compared.
  linkSync(at('private/other'), at('skills/ferns/hard'))
  const { skills } = await scanSkills(at('skills'))
  const { answer, failure } = toolCalls([createSkillReadTool(at('skills'), skills)])
  // Without a path, the tool returns the skill's main file.
  assert.equal(await answer('skill_read', { skill: 'ferns' }), skillText('ferns'))
  assert.equal(await answer('skill_read', { skill: 'ferns', path: 'references/care.md' }), 'Water them.')
  assert.equal(await failure('skill_read', { skill: 'moss' }), 'skill_read denied: Unknown approved skill')
  // Paths with the reason expected for each. From `skills/ferns`, `../../private/key` leads
  // exactly to the private file. The message for `missing.md` has the error code and the relative
  // path, but not the temporary folder's name.
  const denials = {
    [at('private/key')]: 'Skill resource path must be relative',
    '../../private/key': 'Skill resource traversal denied',
    soft: 'Skill resources must be regular, non-linked files',
    hard: 'Skill resources must be regular, non-linked files',
    'folder/key': 'Skill resource escaped the approved root',
    'large.md': 'Skill resource is larger than 65536 bytes',
    'missing.md': 'Skill resource could not be read (ENOENT): missing.md',
  }
  for (const [path, reason] of Object.entries(denials)) {
    assert.equal(await failure('skill_read', { skill: 'ferns', path }), `skill_read denied: ${reason}`)
  }
})

/**
 * The title goes in as it is given, with its quotes, so that a test can also pass YAML that must
 * be refused.
 */
const page = (body: string, title = '"Apps"') =>
  `---\ntitle: ${title}\ndescription: About it.\n---\n\n${body}\n`

/**
 * Builds the skill from a small installation that has just a `SKILL.md` and the given pages.
 */
async function docsSkillOf(pages: Record<string, string>) {
  using folder = folderWith({ 'builtin-skills/quorlin-docs/SKILL.md': skillText('quorlin-docs') })
  writeTree(join(folder.path, 'website/src/content/docs'), pages)
  // The `await` is needed: without it, `using` would delete the folder on return, while the build
  // is still reading from it.
  return await buildDocsSkill(folder.path)
}

test('documentation pages become references whose links skill_read can follow', async () => {
  // One link of each kind: the home page with an anchor, a page with a trailing slash, a site path
  // outside the documentation, and a full address that must stay untouched although it contains
  // `/docs/`.
  const links = '[a](/docs/#top) [b](/docs/apps/) [c](/download) [d](https://example.com/docs/x)'
  const files = await docsSkillOf({ 'welcome.md': page('Hello'), 'apps.md': page(links) })
  assert.match(
    files.get('references/index.md')!,
    /^- \[Apps\]\(references\/apps\.md\): About it\. Source: https:\/\/quorlin\.example\/docs\/apps$/m,
  )
  // The page's body is the last paragraph, after the heading and the source, and ends with the
  // line break that `pageText` adds.
  assert.equal(
    files.get('references/apps.md')!.split('\n\n').at(-1),
    '[a](references/welcome.md#top) [b](references/apps.md) [c](https://quorlin.example/download) [d](https://example.com/docs/x)\n',
  )
})

// Each case breaks one rule. The last page has 33,000 characters, which would pass a count of
// characters, but takes 66,000 bytes.
test('documentation that the agent could not use stops the build', async () => {
  const cases: [Record<string, string>, RegExp][] = [
    [{ 'apps.md': page('') }, /needs a welcome page/],
    [{ 'index.md': page('') }, /Invalid documentation page name: index/],
    [{ 'welcome.md': 'Hello' }, /frontmatter is missing: welcome.md/],
    [{ 'welcome.md': page('', '>\n  Long') }, /title must be a single-line value: welcome.md/],
    [{ 'welcome.md': page('[a](/docs/gone)') }, /Broken documentation link in welcome: \/docs\/gone/],
    [{ 'welcome.md': page('é'.repeat(33_000)) }, /64 KiB limit: references\/welcome.md/],
  ]
  // With an object, `assert.rejects` tests the error's message against the pattern, so an error of
  // another kind does not pass.
  for (const [pages, message] of cases) await assert.rejects(docsSkillOf(pages), { message })
})

// The two `old.md` files stand for leftovers of an earlier installation, and `own` for a skill
// that the person added.
test("the shipped skills replace their old copies, are all usable, and leave the person's own alone", async () => {
  using folder = folderWith({
    'own/SKILL.md': skillText('own'),
    'quorlin-docs/old.md': '',
    'quorlin-carbon/old.md': '',
  })
  // Three levels up from this folder is the root of the repository, which has the layout of an
  // installation.
  await installBuiltinSkills(folder.path, join(import.meta.dirname, '../../..'))
  const { skills, diagnostics } = await scanSkills(folder.path)
  // No warnings at all means that each shipped skill has a valid name, a description and a
  // permitted size, and that no two share a name.
  assert.deepEqual(diagnostics, [])
  const named = designPackCatalog().flatMap((pack) => pack.skills)
  // Equality works in both directions: it fails when the catalogue names a skill that was not
  // installed, and when a skill is installed that the catalogue does not name.
  assert.deepEqual(new Set(skills.map(({ name }) => name)), new Set(['own', 'quorlin-docs', ...named]))
  for (const { baseDir } of skills) assert.equal(existsSync(join(baseDir, 'old.md')), false)
  // The mask removes the file type from the mode and leaves the permissions: reading and writing
  // for the owner alone.
  assert.equal(statSync(join(folder.path, 'quorlin-docs/references/index.md')).mode & 0o777, 0o600)
})
