import { isAbsolute, join } from 'node:path'

export interface ApplicationResources {
  /** The starter app. */
  readonly templateDir: string
  /** The modules that every guest mounts. */
  readonly appSyncRuntimeDir: string
  readonly guestImageDir: string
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
  })
}
