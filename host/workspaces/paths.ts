/*
 * Works out where everything lies on disk, and makes the folders. The data root becomes a frozen
 * set of paths, that set and an app's id become the paths of the app, and the `ensure` functions
 * create folders from such sets and hand the sets back. Working out a path touches no disk, so a
 * set may name what doesn't exist yet. A new folder needs a line in a layout, and one in the
 * matching `ensure` function if it is to be made up front.
 */
import { mkdirSync } from 'node:fs'
import { isAbsolute, join, resolve } from 'node:path'
import { CodedError } from '../core/coded-error.ts'
import { asText } from '../core/loose-values.ts'

/**
 * Knows lower case only. Both ends are anchored, so no slash, dot or trailing newline gets into a
 * folder name.
 */
export const UUID_PATTERN = /^[0-9a-f]{8}-[0-9a-f]{4}-[1-8][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/

/** Where each file and folder lies below the data root. */
const GLOBAL_LAYOUT = {
  registryPath: 'workspace-registry.json',
  deviceIdentityPath: 'device-identity.secret.json',
  connectPath: 'connect.secret.json',
  connectConfigPath: 'connect-settings.json',
  brokerInstallationPath: 'oauth-broker-installation.secret.json',
  connectionsDbPath: 'connections.sqlite',
  appPortsPath: 'app-ports.json',
  reservedRoomPath: 'reserved-room',
  runtimeDir: 'runtime',
  microsandboxHome: 'runtime/microsandbox-home',
  imagesDir: 'runtime/images',
  packageArchivesDir: 'runtime/packages',
  workspacesDir: 'workspaces',
  trashDir: 'trash',
} as const

/** Where each file and folder of one app lies below its workspace root. */
const WORKSPACE_LAYOUT = {
  metadataPath: 'workspace.json',
  sourceDir: 'source',
  configPath: 'config.json',
  systemPackagesPath: 'system-packages.json',
  checkpointsDir: 'checkpoints',
  publishedShapesDir: 'shapes/published',
  stateBackupsDir: 'backups',
  recoverySettingsPath: 'recovery-settings.json',
  meshDbPath: 'mesh.sqlite',
  /** Who belongs to the app, on every device that shares it. */
  meshAuthorityPath: 'mesh-owner.secret.json',
  syncTransportSecretPath: 'sync-transport.secret.json',
  meshStateDir: 'mesh-state',
  syncBootstrapPath: 'mesh-state/bootstrap.json',
  receivedShapesDir: 'mesh-state/shapes',
  agentSessionsDir: 'agent-sessions',
  recoveryDir: 'recovery',
  runtimeCacheDir: 'runtime-cache',
  diagnosticsDbPath: 'runtime-cache/diagnostics.sqlite',
} as const

export type GlobalPaths = Readonly<Record<'globalRoot' | keyof typeof GLOBAL_LAYOUT, string>>

export type WorkspacePaths = Readonly<
  Record<'localWorkspaceId' | 'workspaceRoot' | keyof typeof WORKSPACE_LAYOUT, string>
>

/**
 * With the root `/data`, the location `runtime/images` becomes `/data/runtime/images`, under the
 * same key as in the layout.
 */
function layOut<K extends string>(root: string, layout: Record<K, string>): Record<K, string> {
  const entries = Object.entries<string>(layout).map(([name, location]) => [name, join(root, location)])
  return Object.fromEntries(entries) as Record<K, string>
}

export function globalPaths(root: string): GlobalPaths {
  if (!isAbsolute(root)) throw new CodedError('INVALID_ARGUMENT', 'globalRoot must be absolute')
  // Drops a trailing slash, so `/data/` and `/data` give equal paths.
  const globalRoot = resolve(root)
  return Object.freeze({ globalRoot, ...layOut(globalRoot, GLOBAL_LAYOUT) })
}

export function workspacePaths(
  paths: GlobalPaths,
  localWorkspaceId: string,
  { lifecycle = 'active' }: { lifecycle?: 'active' | 'trash' } = {},
): WorkspacePaths {
  const id = assertUuid(localWorkspaceId, 'local workspace ID')
  const folders = { active: paths.workspacesDir, trash: paths.trashDir }
  // The type doesn't bind a value that comes from a file or a cast, and an inherited key such as
  // `constructor` would otherwise pass.
  if (!Object.hasOwn(folders, lifecycle)) {
    throw new CodedError('INVALID_ARGUMENT', 'workspace lifecycle must be active or trash')
  }
  const workspaceRoot = join(folders[lifecycle], id)
  return Object.freeze({ localWorkspaceId: id, workspaceRoot, ...layOut(workspaceRoot, WORKSPACE_LAYOUT) })
}

function makeFolders(folders: string[]): void {
  // A folder that exists already is no error and keeps its mode. The mode also goes to parents
  // that are made on the way.
  for (const folder of folders) mkdirSync(folder, { recursive: true, mode: 0o700 })
}

export function ensureGlobalDirectories(paths: GlobalPaths): GlobalPaths {
  makeFolders([
    paths.globalRoot,
    paths.runtimeDir,
    paths.microsandboxHome,
    paths.imagesDir,
    paths.workspacesDir,
    paths.trashDir,
  ])
  return paths
}

export function ensureWorkspaceDirectories(paths: WorkspacePaths): WorkspacePaths {
  makeFolders([
    paths.workspaceRoot,
    paths.sourceDir,
    paths.checkpointsDir,
    paths.publishedShapesDir,
    paths.stateBackupsDir,
    paths.meshStateDir,
    paths.receivedShapesDir,
    paths.agentSessionsDir,
    paths.recoveryDir,
    paths.runtimeCacheDir,
  ])
  return paths
}

/** The id in lower case; ids become folder names, so anything else is refused. */
export function assertUuid(value: unknown, label = 'workspace ID'): string {
  // Lower case comes before the check, so an id in capitals is accepted and leads to the same
  // folder.
  const id = asText(value).toLowerCase()
  if (!UUID_PATTERN.test(id)) throw new CodedError('INVALID_INPUT', `${label} must be an opaque UUID`)
  return id
}
