import { dirname, extname, join } from 'node:path'
import type { RuntimeLocations } from '../../runtime/setup/runtime-places.ts'
import { globalPaths } from '../../workspaces/paths.ts'

/** Where the parts of the application lie. */
export interface Locations {
  packaged: boolean
  projectRoot: string
  /** The folder of what was built. */
  compiledRoot: string
  /** What the application ships beside its code. */
  resources: string
  shellSource: string
  /** The built page. */
  pageFolder: string
  workspaceTemplate: string
  watchdogModule: string
}

export function runtimeLocations(locations: Locations, dataRoot: string): RuntimeLocations {
  const { packaged, projectRoot, compiledRoot, resources } = locations
  return { packaged, projectRoot, compiledRoot, resourcesPath: resources, paths: globalPaths(dataRoot) }
}

/** An installed application begins with `<root>/host/main.mjs`; a development run starts from the source. */
export function locate(mainModule: string): Locations {
  const folder = dirname(mainModule)
  const packaged = extname(mainModule) !== '.ts'
  const projectRoot = packaged ? dirname(folder) : join(folder, '..', '..')
  const compiledRoot = packaged ? projectRoot : join(projectRoot, 'dist')
  return {
    packaged,
    projectRoot,
    compiledRoot,
    resources: compiledRoot,
    shellSource: join(projectRoot, 'shell'),
    pageFolder: join(compiledRoot, 'shell', 'dist'),
    workspaceTemplate: join(compiledRoot, packaged ? 'workspace-template' : 'starter'),
    watchdogModule: packaged
      ? join(folder, 'main-watchdog.mjs')
      : join(folder, 'watchdog', 'main-watchdog.ts'),
  }
}
