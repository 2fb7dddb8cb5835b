/*
 * Rewrites the source of an app so that it uses a chosen design pack, and records that pack as the
 * last step. A Theme restyles the app's own components, after moving an older app onto the shadcn
 * foundation if need be. A known system swaps components, dependencies, Vite config and lock file
 * for those of a curated starter. The two ways share no state but the files under the app's root,
 * so the order of reads, removals and writes carries the meaning.
 */
import { existsSync, readFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { type AppPackage, mergeStarterDependencies, readAppPackage, useNpmInstall } from './app-package.ts'
import {
  appHas,
  copyIntoApp,
  designPackPath,
  removeAppPath,
  requireAppText,
  writeAppJson,
  writeAppText,
} from './app-source.ts'
import { DESIGN_PACKS_DIR, designPackById, type KnownSystemPack, type ThemePack } from './design-catalog.ts'
import { type DesignPackManifest, readActiveDesignPack, recordActivePack } from './design-manifest.ts'
import {
  assertReviewedStarter,
  ensureTailwindPlugin,
  installShadcnFoundation,
  writeThemeFiles,
} from './shadcn-foundation.ts'

export interface ApplyDesignPackOptions {
  /**
   * With false, a known-system pack is refused before anything is written; Themes are not
   * affected.
   */
  allowKnownSystem?: boolean
  /** The app template, which holds the reviewed components that Themes style. */
  starterDir?: string | null
}

/**
 * Writes a pack into an app's source. What was written stays when a later step fails: callers put a checkpoint
 * back or remove the new app.
 */
export function applyDesignPack(
  root: string,
  packId: string | null,
  { allowKnownSystem = true, starterDir = null }: ApplyDesignPackOptions = {},
): DesignPackManifest {
  // A malformed or unknown id throws here, ahead of any write; null stands for the Base Theme.
  const source = resolve(root)
  const pack = designPackById(packId)
  if (pack.kind === 'theme') return applyThemePack(source, pack, starterDir)
  if (!allowKnownSystem) throw new Error('Native Known System changes require full migration confirmation')
  return applyKnownSystemPack(source, pack)
}

export function applyThemePack(root: string, pack: ThemePack, starterDir: string | null): DesignPackManifest {
  const app = readAppPackage(root)
  // Both signs must be there. An app with just one of them takes the migration path, which also
  // needs `starterDir`.
  const onFoundation = '@radix-ui/react-slot' in app.dependencies && appHas(root, 'components.json')
  if (onFoundation) writeThemeFiles(root, pack)
  else moveToFoundation(root, pack, app, starterDir)
  // Recorded after the styles are written, so a throw above does not reach this step.
  return recordActivePack(root, pack)
}

/** The address of a web font may hold semicolons of its own. */
const CSS_IMPORT = /^[^\S\n]*@import(?:"[^"\n]*"|'[^'\n]*'|\([^)\n]*\)|[^@;"'(])*;\s*/gm

/** For an app from before the local components: it gets them, and keeps its own styles and React. */
function moveToFoundation(root: string, pack: ThemePack, app: AppPackage, starterDir: string | null): void {
  // A known-system app lands here because `applyKnownSystemPack` removes its `components.json`. An
  // app without a manifest gives null and may go on.
  if (readActiveDesignPack(root)?.kind === 'known-system')
    throw new Error('This native-system app requires a separately confirmed full migration')
  assertReviewedStarter(starterDir, 'Legacy app needs the reviewed shadcn starter assets for Theme migration')
  const ownStyles = requireAppText(root, 'src/styles.css').replace(CSS_IMPORT, '')
  const starterStyles = readFileSync(join(starterDir, 'src/styles.css'), 'utf8')
  writeAppJson(root, 'package.json', mergeStarterDependencies(app, starterDir, ['react', 'react-dom']))
  installShadcnFoundation(root, pack, starterDir)
  // The app's own rules come second, so they win over the starter's where layer and specificity
  // are equal.
  writeAppText(
    root,
    'src/styles.css',
    `${starterStyles}
/* Pre-Theme app styles retained for composition compatibility. Prefer semantic utilities in future edits. */
${ownStyles}
`,
  )
  ensureTailwindPlugin(root, starterDir)
  // biome-ignore lint/correctness/useHookAtTopLevel: no React hook in spite of its name
  useNpmInstall(root)
}

export function curatedStarterDir(pack: KnownSystemPack): string {
  const starter = designPackPath(DESIGN_PACKS_DIR, join('starters', pack.starter))
  if (!existsSync(starter)) throw new Error('Curated starter is unavailable')
  return starter
}

/**
 * Starter folder, lock file and new package contents are all settled before the first write: an
 * app without `react-dom` is refused with its files untouched.
 */
export function applyKnownSystemPack(root: string, pack: KnownSystemPack): DesignPackManifest {
  const starter = curatedStarterDir(pack)
  const lockFile = readStarterLock(pack)
  writeAppJson(root, 'package.json', knownSystemPackage(readAppPackage(root), pack))
  writeAppText(root, 'vite.config.mjs', PLAIN_VITE_CONFIG)
  // Removal comes before the copy; the other way round, a starter file at one of these paths would
  // be deleted again.
  for (const path of ['src/components', 'src/lib', 'src/theme.css', 'components.json'])
    removeAppPath(root, path)
  copyIntoApp(root, 'src', join(starter, 'src'))
  pointEntryAtStyles(root, pack.starter === 'carbon' ? 'styles.scss' : 'styles.css')
  // No install runs here, unlike in the Theme migration.
  writeAppText(root, 'package-lock.json', lockFile)
  return recordActivePack(root, pack)
}

/**
 * Replaces the whole config, so any other plugin the app had, such as Tailwind's, is dropped.
 */
const PLAIN_VITE_CONFIG = `import { defineConfig } from "vite";
import react from "@vitejs/plugin-react";
export default defineConfig({ plugins: [react()], resolve: { tsconfigPaths: true } });
`

/**
 * The folder check sits outside the `try`, so its own message reaches the caller; a failed read is
 * wrapped with the pack's label and keeps its cause.
 */
export function readStarterLock(pack: KnownSystemPack): Buffer {
  const starter = curatedStarterDir(pack)
  try {
    return readFileSync(join(starter, 'package-lock.json'))
  } catch (error) {
    throw new Error(`Reviewed starter lockfile is unavailable for ${pack.label}`, { cause: error })
  }
}

/**
 * Other package fields stay, but both dependency lists are rebuilt: the app's versions of the four
 * named packages, then the pack's, which win on the same name. Anything else the app depended on
 * is left out.
 */
export function knownSystemPackage(app: AppPackage, pack: KnownSystemPack): AppPackage {
  const kept = (versions: Record<string, string>, names: string[]) =>
    Object.fromEntries(
      names.map((name) => {
        const version = versions[name]
        if (!version) throw new Error(`Required starter dependency is missing: ${name}`)
        return [name, version]
      }),
    )
  return {
    ...app,
    dependencies: { ...kept(app.dependencies, ['react', 'react-dom']), ...pack.dependencies },
    devDependencies: {
      ...kept(app.devDependencies, ['@vitejs/plugin-react', 'vite']),
      ...pack.devDependencies,
    },
  }
}

/** The starter's entry styles take the place of the app's, which nothing would build any more. */
function pointEntryAtStyles(root: string, styles: string): void {
  const entry = requireAppText(root, 'src/main.tsx')
  // For Carbon, `import './styles.css'` becomes `import './styles.scss'` with the same quotes. An
  // entry without such a bare import is written back unchanged.
  writeAppText(root, 'src/main.tsx', entry.replace(/(import\s*(["'])\.\/)styles\.s?css\2/, `$1${styles}$2`))
  // Under the name `styles.css` the file is the one the entry imports, so it must stay.
  if (styles !== 'styles.css') removeAppPath(root, 'src/styles.css')
}
