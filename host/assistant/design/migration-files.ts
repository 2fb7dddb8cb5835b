// biome-ignore-all lint/correctness/useHookAtTopLevel: `useNpmInstall` is no React hook in spite of its name
import { mkdirSync, readdirSync } from 'node:fs'
import { join, relative } from 'node:path'
import {
  type AppPackage,
  installsFromLockFile,
  mergePackDependencies,
  mergeStarterDependencies,
  readAppPackage,
  useNpmInstall,
  withoutPackages,
} from './app-package.ts'
import {
  copyIntoApp,
  designPackPath,
  readAppText,
  removeAppPath,
  writeAppJson,
  writeAppText,
} from './app-source.ts'
import { curatedStarterDir } from './apply-design-pack.ts'
import type { DesignPack } from './design-catalog.ts'
import { type DesignPackManifest, designPackManifest, recordActivePack } from './design-manifest.ts'
import { foreignUiPackages, UI_PACKAGES } from './migration-checks.ts'
import {
  assertReviewedStarter,
  ensureTailwindPlugin,
  installShadcnFoundation,
  removeTailwindPlugin,
} from './shadcn-foundation.ts'

/** Exists only during a change. */
export const DESIGN_MIGRATION_TARGET_PATH = '.quorlin/design-migration-target'

const TARGET_README =
  'Reviewed target setup example. Preserve the existing product; do not replace it with this reference.\n'
const STYLING_BUILD_PACKAGES = ['@tailwindcss/vite', 'tailwindcss', 'sass']

/** Puts a small app in the target design where the agent can read it, and answers that folder. */
export function writeMigrationTarget(root: string, pack: DesignPack, starterDir: string): string {
  if (pack.kind === 'theme') assertReviewedStarter(starterDir)
  const [reference, paths] =
    pack.kind === 'theme'
      ? [starterDir, ['package.json', 'vite.config.mjs', 'src/styles.css']]
      : [curatedStarterDir(pack), ['src', 'package.json']]
  removeAppPath(root, DESIGN_MIGRATION_TARGET_PATH)
  const folder = designPackPath(root, DESIGN_MIGRATION_TARGET_PATH)
  mkdirSync(folder, { recursive: true })
  for (const path of paths) copyIntoApp(folder, path, join(reference, path))
  if (pack.kind === 'theme') installShadcnFoundation(folder, pack, starterDir)
  writeAppJson(folder, 'design-pack.json', designPackManifest(pack))
  writeAppText(folder, 'README.md', TARGET_README)
  return folder
}

/** The staged files of a Theme that the app lacks or has otherwise, by their places in the app. */
export function stagedDifferences(root: string): string[] {
  const staged = designPackPath(root, DESIGN_MIGRATION_TARGET_PATH)
  const files = readdirSync(staged, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => relative(staged, join(parentPath, name)))
    .filter((path) => path !== 'README.md' && path !== 'design-pack.json')
  return files.filter((path) => !appHasStaged(root, staged, path)).sort()
}

function appHasStaged(root: string, staged: string, path: string): boolean {
  try {
    if (path !== 'package.json') return readAppText(root, path) === readAppText(staged, path)
    const [app, wanted] = [readAppPackage(root), readAppPackage(staged)]
    return (['dependencies', 'devDependencies'] as const).every((kind) =>
      Object.entries(wanted[kind]).every(([name, version]) => app[kind][name] === version),
    )
  } catch {
    // A link, which is never followed, or a damaged package.json.
    return false
  }
}

/** Leaves the app's own code alone and gives it the packages of both designs, so it runs while it is rewritten. */
export function prepareDesignPackTransition(
  root: string,
  pack: DesignPack,
  starterDir: string,
): DesignPackManifest {
  const app = readAppPackage(root)
  writeMigrationTarget(root, pack, starterDir)
  const both =
    pack.kind === 'theme' ? mergeStarterDependencies(app, starterDir) : mergePackDependencies(app, pack)
  writeAppJson(root, 'package.json', both)
  removeAppPath(root, 'package-lock.json')
  useNpmInstall(root)
  return recordActivePack(root, pack)
}

/** After the rewrite: takes the packages and set-up files of the previous design away. */
export function finalizeDesignPackTransition(root: string, pack: DesignPack, starterDir: string): AppPackage {
  let app = readAppPackage(root)
  if (pack.kind === 'theme') {
    assertReviewedStarter(starterDir)
    app = mergeStarterDependencies(withoutPackages(app, UI_PACKAGES, STYLING_BUILD_PACKAGES), starterDir)
    installShadcnFoundation(root, pack, starterDir, { keepExisting: true })
    ensureTailwindPlugin(root, starterDir)
  } else {
    app = withoutPackages(app, foreignUiPackages(pack), STYLING_BUILD_PACKAGES)
    Object.assign(app.devDependencies, pack.devDependencies)
    removeTailwindPlugin(root)
    for (const path of ['components.json', 'src/components/ui', 'src/theme.css']) removeAppPath(root, path)
  }
  writeAppJson(root, 'package.json', app)
  removeAppPath(root, DESIGN_MIGRATION_TARGET_PATH)
  removeAppPath(root, 'package-lock.json')
  if (installsFromLockFile(root)) useNpmInstall(root)
  return app
}
