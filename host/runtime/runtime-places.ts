import { dirname, resolve } from 'node:path'
import type { GlobalPaths } from '../workspaces/paths.ts'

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
