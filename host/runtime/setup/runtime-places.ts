import { dirname, isAbsolute, join, resolve } from 'node:path'
import type { GlobalPaths } from '../../workspaces/paths.ts'

/** Where the application and its sandboxes lie on this computer. */
export interface RuntimeLocations {
  packaged: boolean
  paths: GlobalPaths
  projectRoot: string
  /** What was built on this computer, for a run from the sources. */
  compiledRoot: string
  resourcesPath: string
}

export function runtimePlaces({ packaged, paths, compiledRoot, resourcesPath }: RuntimeLocations) {
  const chosen = packaged ? undefined : process.env.QUORLIN_MSB_HOME
  const msbHome = chosen ? resolve(chosen) : paths.microsandboxHome
  return {
    msbHome,
    runtimeRoot: chosen ? dirname(msbHome) : paths.runtimeDir,
    trustedRoots: [packaged ? resourcesPath : compiledRoot],
  }
}

export interface ApplicationResources {
  /** The starter app. */
  readonly templateDir: string
  /** The modules that every guest mounts. */
  readonly appSyncRuntimeDir: string
  readonly guestImageDir: string
  /** The starter app's installed packages. */
  readonly starterPackages: string
}

export function applicationResourceRoots({
  projectRoot,
  resourcesPath,
  packaged = false,
  compiledRoot = join(projectRoot, 'dist', 'compiled'),
}: {
  projectRoot: string
  resourcesPath: string
  packaged?: boolean
  compiledRoot?: string
}): ApplicationResources {
  const base = packaged ? resourcesPath : projectRoot
  if (!isAbsolute(base)) throw new Error('Application resource root must be absolute')
  // Both are built on this computer, also for a run from the sources.
  const built = packaged ? base : compiledRoot
  return Object.freeze({
    templateDir: packaged ? join(base, 'workspace-template') : join(base, 'dist', 'starter'),
    appSyncRuntimeDir: join(built, 'runtime', 'app-sync'),
    guestImageDir: join(built, 'runtime', 'guest-image'),
    starterPackages: join(built, 'runtime', 'starter-packages.tar.zst'),
  })
}
