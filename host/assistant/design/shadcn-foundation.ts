/*
 * Puts the starter's shadcn components into an app, gives them a Theme's look, and edits the Vite
 * config as text to add or remove Tailwind. An installation checks the starter, copies from it,
 * and then writes the theme and pins classes in the copied files, so that order matters. The
 * plugin is added when a change to a Theme is finalized and removed when the target is another
 * kind of pack. All state lies in the files under the given root.
 */
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { appHas, copyIntoApp, readAppJson, readAppText, writeAppJson, writeAppText } from './app-source.ts'
import type { ThemePack } from './design-catalog.ts'
import { renderThemeCss } from './theme-css.ts'

/** Classes of the starter's components that every Theme relies on. */
const REVIEWED_COMPONENT_PINS = [
  {
    file: 'src/components/ui/button.tsx',
    pattern: /default:\s*(["'])h-[^"']*\1/,
    pinned: 'default: "h-9 px-4 py-2"',
  },
  {
    file: 'src/components/ui/card.tsx',
    pattern: /rounded-(?:sm|md|lg|xl|2xl) border bg-card/,
    pinned: 'rounded-xl border bg-card',
  },
]

/**
 * Runs before an installation writes anything. If a starter's classes no longer fit the patterns,
 * the later pinning would replace nothing and give no sign of it, so this throws instead. Callers
 * may use the folder as a plain string afterwards.
 */
export function assertReviewedStarter(
  starterDir: string | null,
  unavailable = 'Reviewed shadcn starter is unavailable',
): asserts starterDir is string {
  if (starterDir === null || !existsSync(join(starterDir, 'components.json'))) throw new Error(unavailable)
  for (const { file, pattern } of REVIEWED_COMPONENT_PINS) {
    const path = join(starterDir, file)
    if (!existsSync(path) || !pattern.test(readFileSync(path, 'utf8')))
      throw new Error(`Reviewed shadcn starter file ${file} no longer matches ${pattern}`)
  }
}

/**
 * Turns `default: "h-10 px-4"` into `default: "h-9 px-4 py-2"`, and passes over a `default:` whose
 * classes don't begin with `h-`. The pinned texts match their own patterns, so a second run
 * changes nothing.
 */
function pinReviewedComponents(root: string, componentStyle: string): void {
  for (const { file, pattern, pinned } of REVIEWED_COMPONENT_PINS) {
    const text = readAppText(root, file)
    if (text !== null) writeAppText(root, file, text.replace(pattern, pinned))
  }
  if (appHas(root, 'components.json'))
    writeAppJson(root, 'components.json', { ...readAppJson(root, 'components.json'), style: componentStyle })
}

export function writeThemeFiles(root: string, pack: ThemePack): void {
  writeAppText(root, 'src/theme.css', renderThemeCss(pack))
  pinReviewedComponents(root, pack.componentStyle)
}

/** With `keepExisting` an app keeps its own components and modules where it has some. */
export function installShadcnFoundation(
  root: string,
  pack: ThemePack,
  starterDir: string | null,
  { keepExisting = false } = {},
): void {
  assertReviewedStarter(starterDir)
  for (const folder of ['src/components', 'src/lib']) {
    // Decided for a whole folder: with `keepExisting`, an app that has src/lib but no
    // src/components gets only the components.
    if (!keepExisting || !appHas(root, folder)) copyIntoApp(root, folder, join(starterDir, folder))
  }
  // Must precede writeThemeFiles, which sets the Theme's style in this file.
  copyIntoApp(root, 'components.json', join(starterDir, 'components.json'))
  writeThemeFiles(root, pack)
}

/** Also makes the development server find "@/…", which the foundation's components import. */
export function ensureTailwindPlugin(root: string, starterDir: string): void {
  const file = 'vite.config.mjs'
  let text = readAppText(root, file) ?? readFileSync(join(starterDir, file), 'utf8')
  if (!text.includes('tsconfigPaths')) {
    // `resolve: { alias: x }` becomes `resolve: { tsconfigPaths: true, alias: x }`. A second
    // `resolve` key would override the first, so a new one is put before `plugins` only where none
    // exists.
    text = /\bresolve:\s*\{/.test(text)
      ? text.replace(/\bresolve:\s*\{/, '$& tsconfigPaths: true,')
      : text.replace(/\bplugins:\s*\[/, 'resolve: { tsconfigPaths: true }, $&')
  }
  if (!text.includes('@tailwindcss/vite')) {
    text = text
      .replace(/^import react.*$/m, '$&\nimport tailwindcss from "@tailwindcss/vite";')
      .replace(/plugins:\s*\[react\(\)\]/, 'plugins: [react(), tailwindcss()]')
  }
  writeAppText(root, file, text)
}

const TAILWIND_PLUGIN_IMPORT =
  /^[ \t]*import\s+([\w$]+)\s+from\s*(["'])@tailwindcss\/vite\2;?[ \t]*(?:\r?\n|$)/m

/** The template has Vite bundle them ahead; without them, each start would warn of it. */
const FOUNDATION_BUNDLING =
  /(?:^[ \t]*\/\/ Bundled[^\n]*\n)?^[ \t]*optimizeDeps:\s*\{\s*include:\s*\[(["'])@radix-ui\/react-slot\1,\s*\1class-variance-authority\1\]\s*\},?[ \t]*(?:\r?\n|$)/m

export function removeTailwindPlugin(root: string): void {
  const file = 'vite.config.mjs'
  // A missing config counts as empty text, which has no import to find, so none is created.
  const text = (readAppText(root, file) ?? '').replace(FOUNDATION_BUNDLING, '')
  const binding = TAILWIND_PLUGIN_IMPORT.exec(text)?.[1]
  if (!binding) return
  // The name comes from the import, so `tw()` goes if the plugin was imported as `tw`, while
  // `mytw()` and `x.tw()` stay.
  const call = String.raw`(?<![\w$.])${RegExp.escape(binding)}\(\s*\)`
  // One neighbouring comma goes with the call: `[react(), tw()]` and `[tw(), react()]` both become
  // `[react()]`.
  const without = text
    .replace(TAILWIND_PLUGIN_IMPORT, '')
    .replace(new RegExp(String.raw`,\s*${call}|${call}\s*,\s*|${call}`, 'g'), '')
    .replace(/\n{3,}/g, '\n\n')
  writeAppText(root, file, without)
}
