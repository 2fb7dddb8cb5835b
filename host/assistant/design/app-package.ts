/*
 * Reads an app's package.json and computes changed versions of it, and reads or sets the way its
 * packages are installed. The functions that merge or remove packages return a new object and
 * leave writing it to the caller. Only `useNpmInstall` writes to the app here.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { hasErrorCode } from '../../core/coded-error.ts'
import { appHas, readAppJson, writeAppJson } from './app-source.ts'
import type { KnownSystemPack } from './design-catalog.ts'
import { requireRecord, requireText } from './record-checks.ts'

type Versions = Record<string, string>

/** A package.json; members that are not named here are carried along. */
export interface AppPackage {
  dependencies: Versions
  devDependencies: Versions
  [member: string]: unknown
}

const INVALID_METADATA = 'Invalid design workspace metadata'

export function readAppPackage(root: string): AppPackage {
  return parsePackage(readAppJson(root, 'package.json'))
}

export function readStarterPackage(starterDir: string | null): AppPackage {
  const missing = new Error('Reviewed shadcn starter is unavailable')
  if (starterDir === null) throw missing
  try {
    return parsePackage(JSON.parse(readFileSync(join(starterDir, 'package.json'), 'utf8')))
  } catch (error) {
    // Only a missing file is reported as an unavailable starter; bad JSON or a bad version keeps
    // its own error.
    throw hasErrorCode(error, 'ENOENT') ? missing : error
  }
}

function parsePackage(value: unknown): AppPackage {
  const content = requireRecord(value, INVALID_METADATA)
  return {
    ...content,
    dependencies: versions(content.dependencies),
    devDependencies: versions(content.devDependencies),
  }
}

function versions(value: unknown): Versions {
  // A missing member counts as no packages, so both maps are present after parsing.
  const entries = Object.entries(requireRecord(value ?? {}, INVALID_METADATA))
  return Object.fromEntries(
    entries.map(([name, version]) => [name, requireText(version, 'Invalid package dependency version')]),
  )
}

/** The app's package with the starter's packages, whose versions win, except those that `exclude` names. */
export function mergeStarterDependencies(
  app: AppPackage,
  starterDir: string | null,
  exclude: readonly string[] = [],
): AppPackage {
  const starter = readStarterPackage(starterDir)
  // `exclude` holds back runtime packages only. With react excluded, an app on react 18.3.1 keeps
  // it, while the starter's other packages are added or replaced.
  const added = Object.entries(starter.dependencies).filter(([name]) => !exclude.includes(name))
  return {
    ...app,
    dependencies: { ...app.dependencies, ...Object.fromEntries(added) },
    devDependencies: { ...app.devDependencies, ...starter.devDependencies },
  }
}

/**
 * On a name in both, the pack's version wins, as it is spread last.
 */
export function mergePackDependencies(app: AppPackage, pack: KnownSystemPack): AppPackage {
  return {
    ...app,
    dependencies: { ...app.dependencies, ...pack.dependencies },
    devDependencies: { ...app.devDependencies, ...pack.devDependencies },
  }
}

/**
 * Each list of names applies to its own map only; names that the app doesn't have are ignored.
 */
export function withoutPackages(
  app: AppPackage,
  dependencies: string[],
  devDependencies: string[],
): AppPackage {
  const without = (all: Versions, names: string[]) =>
    Object.fromEntries(Object.entries(all).filter(([name]) => !names.includes(name)))
  return {
    ...app,
    dependencies: without(app.dependencies, dependencies),
    devDependencies: without(app.devDependencies, devDependencies),
  }
}

/** `npm ci` refuses to run without a lock file. */
export function installsFromLockFile(root: string): boolean {
  // Checked first because `readAppJson` throws when the file is absent.
  if (!appHas(root, 'quorlin.json')) return false
  const { packageManager } = readAppJson(root, 'quorlin.json')
  return requireRecord(packageManager ?? {}, INVALID_METADATA).install === 'ci'
}

/** The lock file no longer fits the changed package.json, so the next installation may not insist on it. */
export function useNpmInstall(root: string): void {
  const config = readAppJson(root, 'quorlin.json')
  // Replaces `packageManager` as a whole and keeps the other members of the file.
  writeAppJson(root, 'quorlin.json', { ...config, packageManager: { manager: 'npm', install: 'install' } })
}
