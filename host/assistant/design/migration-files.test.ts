/*
 * Runs the migration steps on real copies of the workspace template in temporary folders and
 * compares the files they leave. The first tests go through prepare and finalize in both
 * directions, from a theme to a known system and back the other way. The others cover what is left
 * to adopt after a change of theme, the findings for the agent, the limits of the source search
 * and the removal of the Tailwind plugin. Each test makes its own app with newApp, so none depends
 * on another's files.
 */
import assert from 'node:assert/strict'
import { cpSync, linkSync, mkdtempSync, readdirSync, readFileSync, rmSync, symlinkSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { readAppPackage } from './app-package.ts'
import { appHas, readAppJson, readAppText, removeAppPath, writeAppJson, writeAppText } from './app-source.ts'
import { applyDesignPack } from './apply-design-pack.ts'
import { DESIGN_PACKS_DIR, designPackById } from './design-catalog.ts'
import {
  collectFrontendSource,
  designDependencyConflicts,
  designMigrationFindings,
} from './migration-checks.ts'
import {
  finalizeDesignPackTransition,
  prepareDesignPackTransition,
  stagedDifferences,
  DESIGN_MIGRATION_TARGET_PATH as TARGET,
  writeMigrationTarget,
} from './migration-files.ts'
import { removeTailwindPlugin } from './shadcn-foundation.ts'

const TEMPLATE = join(import.meta.dirname, '../../../workspace-template')
const CARBON = designPackById('system.carbon')
const MONO = designPackById('theme.mono')

function newApp(t: TestContext, packId = 'theme.base'): string {
  const root = mkdtempSync(join(tmpdir(), 'design-migration-'))
  // Registered right after the folder is made, so it is removed even when a later step of the test
  // fails.
  t.after(() => rmSync(root, { recursive: true }))
  cpSync(TEMPLATE, root, { recursive: true, filter: (path) => !/node_modules$|\/quorlin$/.test(path) })
  applyDesignPack(root, packId, { starterDir: TEMPLATE })
  const app = readAppPackage(root)
  // `ms` belongs to no design. It stands for the app's own packages, which finalizing has to keep.
  writeAppJson(root, 'package.json', { ...app, dependencies: { ...app.dependencies, ms: '2.1.3' } })
  return root
}

test('on the way to a known system the app has both stacks, and in the end only the new one', (t) => {
  const root = newApp(t)
  // A component of the app's own; after finalizing it must be all that is left in src/components.
  writeAppText(root, 'src/components/list.tsx', '')
  assert.equal(prepareDesignPackTransition(root, CARBON, TEMPLATE).id, 'system.carbon')
  assert.deepEqual(readdirSync(join(root, TARGET)).sort(), [
    'README.md',
    'design-pack.json',
    'package.json',
    'src',
  ])
  assert.ok(!appHas(root, 'package-lock.json'))
  // clsx counts as a conflict at this stage because the old stack stays until finalizing, when the
  // same check has to come back empty.
  assert.ok(
    designDependencyConflicts(root, CARBON).includes('conflicting UI dependency clsx remains installed'),
  )

  const { dependencies, devDependencies } = finalizeDesignPackTransition(root, CARBON, TEMPLATE)
  assert.deepEqual(designDependencyConflicts(root, CARBON), [])
  assert.equal(dependencies.ms, '2.1.3')
  // The order counts in this comparison: sass, which Carbon brings along, comes after the packages
  // that the app keeps.
  assert.deepEqual(Object.keys(devDependencies), [
    ...['@types/react', '@types/react-dom', '@vitejs/plugin-react', 'typescript', 'vite', 'sass'],
  ])
  assert.doesNotMatch(readAppText(root, 'vite.config.mjs') ?? '', /tailwind|radix|Bundled/)
  assert.deepEqual(readdirSync(join(root, 'src/components')), ['list.tsx'])
  assert.ok(![TARGET, 'components.json', 'src/theme.css'].some((path) => appHas(root, path)))
})

test('on the way to a Theme the agent’s components stay, and the tokens are written anew', (t) => {
  const root = newApp(t, 'system.carbon')
  prepareDesignPackTransition(root, MONO, TEMPLATE)
  // No finding about package.json is expected, since preparing has already added the theme's
  // dependencies. What remains is work on the source and the Vite config.
  assert.deepEqual(designMigrationFindings(root, MONO), [
    'frontend source still references the previous native UI package @carbon/react',
    'Theme target styles do not load the reviewed Tailwind foundation',
    'Theme target Vite setup does not load the reviewed Tailwind plugin',
  ])
  const staged = readAppText(root, `${TARGET}/src/theme.css`)
  writeAppText(root, 'src/components/ui/button.tsx', 'its own')
  // Edited on purpose after the staged copy was read: finalizing must replace this file with the
  // staged one but leave the button above as it is.
  writeAppText(root, 'src/theme.css', 'edited')
  // Starts from `ci`, so the last check proves that the setting is changed. npm ci needs a lock
  // file that matches package.json, and the dependencies have just been exchanged.
  writeAppJson(root, 'quorlin.json', { version: 2, packageManager: { install: 'ci' } })

  const { dependencies, devDependencies } = finalizeDesignPackTransition(root, MONO, TEMPLATE)
  assert.deepEqual(designDependencyConflicts(root, MONO), [])
  assert.ok(dependencies.ms && dependencies.clsx && !devDependencies.sass)
  assert.equal(readAppText(root, 'src/components/ui/button.tsx'), 'its own')
  assert.equal(readAppText(root, 'src/theme.css'), staged)
  assert.deepEqual(readAppJson(root, 'quorlin.json').packageManager, { manager: 'npm', install: 'install' })
})

test('after a change of the Theme, only what the app has otherwise is left to adopt', (t) => {
  const root = newApp(t)
  writeMigrationTarget(root, MONO, TEMPLATE)
  applyDesignPack(root, MONO.id, { starterDir: TEMPLATE })
  // The applied theme equals its target at first, so whatever is listed below comes from the two
  // edits alone.
  assert.deepEqual(stagedDifferences(root), [])
  writeAppText(root, 'src/components/ui/button.tsx', 'its own')
  // A file that the app lacks counts as a difference just as an edited one does.
  removeAppPath(root, 'src/lib/utils.ts')
  assert.deepEqual(stagedDifferences(root), ['src/components/ui/button.tsx', 'src/lib/utils.ts'])
})

test('the migration skill names every file of the template that is a finding', (t) => {
  const root = newApp(t)
  const pack = designPackById('system.cloudscape')
  assert.deepEqual(designMigrationFindings(root, pack).slice(1), [
    'package.json must retain the reviewed target dependency @cloudscape-design/global-styles@1.0.65',
    'frontend source does not import the target native package (@cloudscape-design/components or @cloudscape-design/global-styles)',
    ...['@radix-ui/react-slot', 'class-variance-authority', 'clsx', 'lucide-react', 'tailwind-merge'].map(
      (name) => `frontend source still references the previous UI package ${name}`,
    ),
    'frontend styles still contain the previous Tailwind/shadcn setup',
    'Vite still loads the previous Tailwind plugin',
  ])
  prepareDesignPackTransition(root, pack, TEMPLATE)
  const skill = readFileSync(join(DESIGN_PACKS_DIR, 'skills/quorlin-design-migration/SKILL.md'), 'utf8')
  // Deletes each path that the skill lists as a bullet with two spaces, backticks and a colon. A
  // template file that causes a finding but is not listed would stay and make the last check fail.
  for (const [, path] of skill.matchAll(/^ {2}- `([^`]+)`:/gm)) removeAppPath(root, path!)
  // A comment is enough to count as use of the package, and the .mts ending shows that such files
  // are searched.
  writeAppText(root, 'src/new.mts', '// @cloudscape-design/global-styles')
  assert.deepEqual(designMigrationFindings(root, pack), [])
})

test('the search keeps to its limits and follows no link', (t) => {
  const root = newApp(t)
  // The folder of eight.js has depth 8, the last one that is read; that of nine.js would be 9.
  writeAppText(root, `src/${'d/'.repeat(8)}eight.js`, '')
  writeAppText(root, `src/${'d/'.repeat(9)}nine.js`, '')
  // 999,996 characters and the four of `head` make exactly 1,000,000, so TAIL begins just past the
  // limit. As é takes two bytes in UTF-8, a limit counted in bytes would cut off `head` too.
  writeAppText(root, 'src/large.js', `${'é'.repeat(999_996)}headTAIL${' '.repeat(9_000_000)}`)
  writeAppText(root, 'outside/secret.js', 'SECRET')
  symlinkSync(join(root, 'outside'), join(root, 'src/folder'))
  symlinkSync(join(root, 'outside/secret.js'), join(root, 'src/link.js'))
  const source = collectFrontendSource(root)
  const found = ['eight.js', 'nine.js', 'éhead', 'TAIL', 'SECRET'].filter((text) => source.includes(text))
  assert.deepEqual(found, ['eight.js', 'éhead'])

  // A hard link looks like an ordinary file in the folder listing, so it is not skipped as the
  // symbolic links are. Reading it has to throw.
  linkSync(join(root, 'outside/secret.js'), join(root, 'src/twin.js'))
  assert.throws(() => collectFrontendSource(root), { message: 'Design pack path escaped workspace' })
})

test('the Tailwind plugin is taken out under any name and from any place', (t) => {
  const root = newApp(t)
  // Pairs of the config before and after. They vary the import name, with a $ in one, the quotes,
  // the line ending and the place in the list. The last has no import of the plugin, so its tw()
  // and its blank lines must stay untouched.
  const cases = [
    ['import tw from "@tailwindcss/vite";\n[react(), tw()]', '[react()]'],
    ["import $tw from '@tailwindcss/vite'\r\n[$tw(), react()]", '[react()]'],
    ["a\n\nimport t from '@tailwindcss/vite'\n\n[react(), t(), last()]", 'a\n\n[react(), last()]'],
    ["import tw from '@tailwindcss/vite'\n[tw()]", '[]'],
    ['[tw()]\n\n\n', '[tw()]\n\n\n'],
  ]
  for (const [before, after] of cases) {
    writeAppText(root, 'vite.config.mjs', before!)
    removeTailwindPlugin(root)
    assert.equal(readAppText(root, 'vite.config.mjs'), after)
  }
})
