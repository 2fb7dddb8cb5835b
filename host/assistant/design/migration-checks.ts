/*
 * Finds what still separates an app from a target design by reading its package.json, its Vite
 * config and the text below `src`. designMigrationFindings turns that into sentences for the
 * agent, and designDependencyConflicts looks at package.json alone once the migration is
 * finalized. Both use the same two helpers for foreign and missing packages, so they agree on what
 * belongs. The source is searched as plain text, so a package named in a comment counts as well.
 */
import { readdirSync } from 'node:fs'
import { readAppPackage } from './app-package.ts'
import { appHas, designPackPath, readAppText, readAppTextStart } from './app-source.ts'
import type { DesignPack, KnownSystemPack } from './design-catalog.ts'
import { KNOWN_SYSTEMS } from './known-systems.ts'

const SHADCN_FOUNDATION_PACKAGES = [
  '@radix-ui/react-slot',
  'class-variance-authority',
  'clsx',
  'lucide-react',
  'tailwind-merge',
]
const NATIVE_SYSTEM_PACKAGES = KNOWN_SYSTEMS.flatMap(({ dependencies }) => Object.keys(dependencies))
export const UI_PACKAGES = [...SHADCN_FOUNDATION_PACKAGES, ...NATIVE_SYSTEM_PACKAGES]

/**
 * Takes list.tsx, new.mts and theme.scss, but not data.json or index.html.
 */
const FRONTEND_FILE = /\.(?:[cm]?[jt]sx?|s?css)$/
/**
 * `src` itself is depth 0, so files eight folders below it are still read and those nine below are
 * not.
 */
const MAX_DEPTH = 8
const MAX_FILE_CHARACTERS = 1_000_000
const MAX_FOLDER_CHARACTERS = 4_000_000

const TAILWIND_IMPORT = /@import\s*(["'])tailwindcss\1/
const TAILWIND_DIRECTIVE = /@(?:tailwind|apply|theme|custom-variant)(?![\w/-])/
const TAILWIND_PLUGIN = '@tailwindcss/vite'

/** The UI packages that may not stand beside this design. */
export function foreignUiPackages(pack: DesignPack): string[] {
  if (pack.kind === 'theme') return NATIVE_SYSTEM_PACKAGES
  return UI_PACKAGES.filter((name) => !(name in pack.dependencies))
}

/** The scripts and styles below `src` as one text. */
export function collectFrontendSource(root: string): string {
  return appHas(root, 'src') ? collectFolder(root, 'src', 0) : ''
}

function collectFolder(root: string, folder: string, depth: number): string {
  let text = ''
  for (const entry of readdirSync(designPackPath(root, folder), { withFileTypes: true })) {
    const path = `${folder}/${entry.name}`
    // A symbolic link is neither a directory nor a file to readdir's entries, so links are passed
    // over and cannot lead out of the app or into a loop.
    if (entry.isDirectory() && depth < MAX_DEPTH) text += collectFolder(root, path, depth + 1)
    else if (entry.isFile() && FRONTEND_FILE.test(entry.name))
      text += `\n/* ${path} */\n${readAppTextStart(root, path, MAX_FILE_CHARACTERS) ?? ''}`
    // Tested after an entry is added, so the text may exceed the limit by that last entry.
    if (text.length > MAX_FOLDER_CHARACTERS) break
  }
  return text
}

/** What the agent has yet to do before the app is on this design, in sentences for it. */
export function designMigrationFindings(root: string, pack: DesignPack): string[] {
  const source = collectFrontendSource(root)
  const viteConfig = readAppText(root, 'vite.config.mjs') ?? ''
  const leftovers = foreignUiPackages(pack).filter((name) => source.includes(name))
  const evidence = { source, viteConfig, leftovers }
  return [
    ...missingDependencies(root, pack).map(
      (wanted) => `package.json must retain the reviewed target dependency ${wanted}`,
    ),
    ...(pack.kind === 'theme' ? themeFindings(evidence) : knownSystemFindings(evidence, pack)),
  ]
}

interface Evidence {
  source: string
  viteConfig: string
  /** Packages of other designs that the source names. */
  leftovers: string[]
}

function* knownSystemFindings({ source, viteConfig, leftovers }: Evidence, pack: KnownSystemPack) {
  const own = Object.keys(pack.dependencies)
  // One of its packages is enough: Cloudscape has two, and an app need not name both.
  if (!own.some((name) => source.includes(name)))
    yield `frontend source does not import the target native package (${own.join(' or ')})`
  for (const name of leftovers) yield `frontend source still references the previous UI package ${name}`
  if (TAILWIND_IMPORT.test(source) || TAILWIND_DIRECTIVE.test(source))
    yield 'frontend styles still contain the previous Tailwind/shadcn setup'
  if (viteConfig.includes(TAILWIND_PLUGIN) || /\btailwindcss\s*\(/.test(viteConfig))
    yield 'Vite still loads the previous Tailwind plugin'
}

function* themeFindings({ source, viteConfig, leftovers }: Evidence) {
  for (const name of leftovers)
    yield `frontend source still references the previous native UI package ${name}`
  if (!TAILWIND_IMPORT.test(source)) yield 'Theme target styles do not load the reviewed Tailwind foundation'
  if (!viteConfig.includes(TAILWIND_PLUGIN))
    yield 'Theme target Vite setup does not load the reviewed Tailwind plugin'
}

export function designDependencyConflicts(root: string, pack: DesignPack): string[] {
  // Foreign packages are looked for in `dependencies` only, by name and whatever their version.
  const { dependencies } = readAppPackage(root)
  return [
    ...missingDependencies(root, pack).map((wanted) => `target dependency ${wanted} is missing`),
    ...foreignUiPackages(pack)
      .filter((name) => name in dependencies)
      .map((name) => `conflicting UI dependency ${name} remains installed`),
  ]
}

/** As `name@version`; another version counts as missing. */
function missingDependencies(root: string, pack: DesignPack): string[] {
  const { dependencies } = readAppPackage(root)
  return Object.entries(pack.dependencies)
    .filter(([name, version]) => dependencies[name] !== version)
    .map(([name, version]) => `${name}@${version}`)
}
