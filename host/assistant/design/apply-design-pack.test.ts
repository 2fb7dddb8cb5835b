/*
 * Applies design packs to throwaway copies of the workspace template and checks the files that
 * result. `newApp` makes an app in a temporary folder that is removed after the test, with helpers
 * to read, change and restyle it. The tests cover the two kinds of pack, Themes and known systems,
 * and what must be refused: unsafe tokens, links, pipes and damaged manifests. Some read only the
 * template, the catalog and the starters, to keep these in step with each other.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import {
  closeSync,
  constants,
  cpSync,
  existsSync,
  linkSync,
  mkdtempSync,
  openSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { applyDesignPack } from './apply-design-pack.ts'
import { designPackById } from './design-catalog.ts'
import { readActiveDesignPack, recordDesignMigration, writeAppMdDesignNote } from './design-manifest.ts'
import { renderThemeCss } from './theme-css.ts'

const TEMPLATE = join(import.meta.dirname, '../../../workspace-template')

function newApp(context: TestContext) {
  const folder = mkdtempSync(join(tmpdir(), 'design-'))
  context.after(() => rmSync(folder, { recursive: true, force: true }))
  const root = join(folder, 'source')
  cpSync(TEMPLATE, root, { recursive: true, filter: (path) => !path.endsWith('node_modules') })
  return {
    root,
    outside: join(folder, 'outside'),
    has: (path: string) => existsSync(join(root, path)),
    read: (path: string) => readFileSync(join(root, path), 'utf8'),
    json: (path: string) => JSON.parse(readFileSync(join(root, path), 'utf8')),
    write: (path: string, text: string) => writeFileSync(join(root, path), text),
    // The template serves as the starter unless `options` names another.
    apply: (id: string, options = {}) => applyDesignPack(root, id, { starterDir: TEMPLATE, ...options }),
  }
}

test("the template's own theme.css is the Base Theme", () => {
  // The copy in the template went through this project's formatter, which breaks long lines.
  const plain = (css: string) => css.replace(/\s+/g, ' ').replaceAll('"', "'")
  assert.equal(
    plain(readFileSync(join(TEMPLATE, 'src/theme.css'), 'utf8')),
    plain(renderThemeCss(designPackById())),
  )
})

test('a Theme changes the tokens of an app and nothing that it is built from', (context) => {
  const app = newApp(context)
  const untouched = ['package.json', 'package-lock.json', 'vite.config.mjs', 'src/styles.css', 'quorlin.json']
  const before = untouched.map(app.read)
  // A local change to a component, which the Theme is expected to undo: below, the card has
  // `rounded-xl` again.
  app.write(
    'src/components/ui/card.tsx',
    app.read('src/components/ui/card.tsx').replace('rounded-xl', 'rounded-sm'),
  )
  const manifest = app.apply('theme.neo-brutalism')

  // One part before `.dark` and one after it; each must carry the shape tokens, and `--shadow-lg`
  // must be its last declaration.
  const blocks = app.read('src/theme.css').split('\n.dark {\n')
  assert.equal(blocks.length, 2)
  for (const block of blocks) {
    assert.match(block, /\n {2}--radius: 0px;\n/)
    assert.match(block, /\n {2}--shadow-offset-x: 4px;\n/)
    assert.match(block, /\n {2}--shadow-lg: calc\(.*\n\}\n?$/)
  }
  assert.deepEqual(untouched.map(app.read), before)
  assert.match(app.read('src/components/ui/card.tsx'), /rounded-xl border bg-card/)
  assert.match(app.read('APP.md'), /^- Active design pack: Neo Brutalism \(theme\.neo-brutalism\)\. Bold/m)
  assert.deepEqual(readActiveDesignPack(app.root), manifest)
  assert.deepEqual(manifest.dependencies, [])
})

test('an unsafe token is refused before the file is written', () => {
  // A semicolon could start another declaration, a tag could close the style element, and a blank
  // would leave no value. The value sits in the dark tokens alone, so checking just the light ones
  // is not enough.
  for (const radius of ['1px; color: red', '</style>', ' ']) {
    const pack = designPackById('theme.mono')
    if (pack.kind === 'theme') pack.tokens.dark.radius = radius
    assert.throws(() => renderThemeCss(pack), { message: 'Unsafe theme token' })
  }
})

test('an app without the local components gets them and keeps its React and its styles', (context) => {
  const app = newApp(context)
  const { dependencies, devDependencies, ...rest } = app.json('package.json')
  // The app now has no `devDependencies` at all and a React version of its own, so the merge must
  // fill in the former and keep the latter.
  app.write(
    'package.json',
    JSON.stringify({ ...rest, dependencies: { react: '18.3.1', 'react-dom': '18.3.1', dayjs: '1.0.0' } }),
  )
  for (const path of ['components.json', 'src/components', 'src/lib'])
    rmSync(join(app.root, path), { recursive: true })
  app.write(
    'vite.config.mjs',
    'import react from "@vitejs/plugin-react"\nexport default { plugins: [react()] }\n',
  )
  // The font address has a semicolon inside its quotes. Ending the import at the first semicolon
  // would leave `700');` in front of `.mine`, which the pattern below rules out.
  app.write(
    'src/styles.css',
    `@import "old.css";\n@import url('https://fonts.test/css2?family=Inter:wght@400;700');\n.mine { color: red }\n`,
  )
  app.write('quorlin.json', '{ "version": 2, "packageManager": { "install": "ci" } }')
  app.apply('theme.soft-pop')

  const merged = app.json('package.json')
  assert.deepEqual(merged.dependencies, {
    ...dependencies,
    dayjs: '1.0.0',
    react: '18.3.1',
    'react-dom': '18.3.1',
  })
  assert.deepEqual(merged.devDependencies, devDependencies)
  assert.ok(app.has('src/components/ui/button.tsx') && app.has('src/lib/utils.ts'))
  assert.match(
    app.read('vite.config.mjs'),
    /import tailwindcss from "@tailwindcss\/vite";\n.*tsconfigPaths: true.*\[react\(\), tailwindcss\(\)\]/,
  )
  assert.match(app.read('src/styles.css'), /^@import "tailwindcss".*Pre-Theme app styles[^\n]*\n\.mine/s)
  // The merge changed package.json, so the strict 'ci' gives way to a plain install.
  assert.deepEqual(app.json('quorlin.json').packageManager, { manager: 'npm', install: 'install' })
})

test('a known system replaces the local components and every other package', (context) => {
  const app = newApp(context)
  assert.throws(() => app.apply('system.carbon', { allowKnownSystem: false }), {
    message: 'Native Known System changes require full migration confirmation',
  })
  app.apply('system.carbon')

  const { name, dependencies, devDependencies } = app.json('package.json')
  assert.equal(name, 'quorlin-app')
  // Key order counts here: React comes first, then the system's package. The template's other
  // packages are gone.
  assert.deepEqual(Object.keys(dependencies), ['react', 'react-dom', '@carbon/react'])
  assert.deepEqual(Object.keys(devDependencies), ['@vitejs/plugin-react', 'vite', 'sass'])
  assert.match(app.read('src/main.tsx'), /^import '\.\/styles\.scss'$/m)
  for (const path of ['src/components', 'src/lib', 'src/theme.css', 'src/styles.css', 'components.json'])
    assert.ok(!app.has(path), path)
  for (const path of ['server.mjs', 'src/blank-canvas.ts', 'quorlin']) assert.ok(app.has(path), path)
  assert.doesNotMatch(app.read('vite.config.mjs'), /tailwind/)

  assert.throws(() => app.apply('theme.mono'), {
    message: 'This native-system app requires a separately confirmed full migration',
  })
})

test('each starter is pinned to what the template and the catalog say', () => {
  const template = JSON.parse(readFileSync(join(TEMPLATE, 'package.json'), 'utf8'))
  for (const family of ['primer', 'carbon', 'fluent', 'cloudscape', 'material']) {
    const pack = designPackById(`system.${family}`)
    assert.ok(pack.kind === 'known-system')
    const starter = join(TEMPLATE, '../design-packs/starters', family)
    const { dependencies, devDependencies } = JSON.parse(readFileSync(join(starter, 'package.json'), 'utf8'))
    const { react, 'react-dom': reactDom } = template.dependencies
    const { vite, '@vitejs/plugin-react': plugin } = template.devDependencies
    // The starter must equal the pack's packages plus the template's React and Vite, so a version
    // raised in one place has to be raised in the others.
    assert.deepEqual(dependencies, { ...pack.dependencies, react, 'react-dom': reactDom })
    assert.deepEqual(devDependencies, { ...pack.devDependencies, vite, '@vitejs/plugin-react': plugin })
    const lock = JSON.parse(readFileSync(join(starter, 'package-lock.json'), 'utf8'))
    // The entry with the empty name describes the project itself; `npm ci` stops if it disagrees
    // with package.json.
    assert.deepEqual(lock.packages[''].dependencies, dependencies)
    assert.deepEqual(lock.packages[''].devDependencies, devDependencies)
  }
  const carbon = join(TEMPLATE, '../design-packs/starters/carbon')
  const { '@carbon/react': version } = JSON.parse(
    readFileSync(join(carbon, 'package.json'), 'utf8'),
  ).dependencies
  // The header of the compiled sheet names the version it came from, so an update of the package
  // without a new sheet fails here.
  const compiled = readFileSync(join(carbon, 'src/carbon.css'), 'utf8')
  assert.ok(compiled.startsWith(`/*! @carbon/react ${version} `), 'the compiled sheet is of this version')
})

test('no link in an app is followed, for reading or for writing', (context) => {
  // A symbolic link is refused as a link, a hard link because its file then has two names (`nlink`
  // is 2). With `src` the link is a folder on the way to the file.
  const cases: [string, typeof linkSync][] = [
    ['APP.md', symlinkSync],
    ['APP.md', linkSync],
    ['src/theme.css', linkSync],
    ['src', symlinkSync],
  ]
  for (const [path, link] of cases) {
    const app = newApp(context)
    // The content moves outside and is linked back, so it still reads as before and only the link
    // can be the reason for refusal.
    renameSync(join(app.root, path), app.outside)
    link(app.outside, join(app.root, path))
    const file = path === 'src' ? join(app.outside, 'theme.css') : app.outside
    const before = readFileSync(file)
    for (const id of ['theme.mono', 'system.primer'])
      assert.throws(() => app.apply(id), { message: 'Design pack path escaped workspace' }, `${path}, ${id}`)
    assert.deepEqual(readFileSync(file), before)
  }
})

test('APP.md keeps one line about the design', (context) => {
  const app = newApp(context)
  // `$&` in a replacement string would insert the matched text; here it has to arrive as written.
  const note = '- Active design pack: Mono (theme.mono). Be $& strict.'
  // In turn: an empty file gets the whole outline, an old note is replaced in place, an existing
  // heading takes the note and loses a spare blank line, and text without the heading gets one at
  // the end.
  for (const [before, after] of [
    ['', `# APP.md — Quorlin App Instructions\n\n## Design decisions\n\n${note}\n## Avoid\n`],
    ['A\n- Active design pack: Old.\nB\n', `A\n${note}\nB\n`],
    ['## Design decisions\n\n\n- Blue\n', `## Design decisions\n\n${note}\n- Blue\n`],
    ['Just text', `Just text\n## Design decisions\n\n${note}\n`],
  ] as const) {
    app.write('APP.md', before)
    writeAppMdDesignNote(app.root, { id: 'theme.mono', label: 'Mono', brief: 'Be $& strict.' })
    assert.equal(app.read('APP.md'), after)
  }
})

test('a manifest that the agent damaged is reported, an absent one is not', (context) => {
  const app = newApp(context)
  assert.equal(readActiveDesignPack(app.root), null)
  // A migration is recorded in an existing manifest, so without one there is nothing to add it to.
  assert.throws(() => recordDesignMigration(app.root, 'checkpoint-000001', null), {
    message: 'Active design pack is missing',
  })
  app.apply('theme.base')
  const { migration } = recordDesignMigration(app.root, 'checkpoint-000001', null)
  assert.deepEqual(readActiveDesignPack(app.root)?.migration, migration)
  // Each manifest parses as JSON but has the wrong shape, and the message names the part at fault.
  for (const [manifest, fault] of [
    ['[]', 'Invalid design workspace metadata'],
    ['{}', 'Design pack ID is missing'],
    ['{ "id": "theme.base", "label": 1 }', 'Invalid active design pack'],
    ['{ "id": "a", "migration": { "completedAt": 1 } }', 'Invalid design migration metadata'],
    ['{ "id": "a", "migration": { "previousDesignPackId": 1 } }', 'Invalid previous design pack'],
  ] as const) {
    app.write('.quorlin/design-pack.json', manifest)
    assert.throws(() => readActiveDesignPack(app.root), {
      message: `Active design pack manifest is unreadable: ${fault}`,
    })
  }
})

test('a named pipe in the place of a file is refused, not written to', (context) => {
  const app = newApp(context)
  const theme = join(app.root, 'src/theme.css')
  // The pipe takes the place of a file that a Theme writes. It is neither a folder nor a regular
  // file, so the path check refuses it.
  rmSync(theme)
  execFileSync('mkfifo', [theme])
  // With a reader, a write fails this test; without one it would hang it.
  const reader = openSync(theme, constants.O_RDONLY | constants.O_NONBLOCK)
  context.after(() => closeSync(reader))
  assert.throws(() => app.apply('theme.base'), /Design pack path escaped workspace/)
})
