import { hash } from 'node:crypto'
import {
  accessSync,
  chmodSync,
  constants,
  lstatSync,
  mkdirSync,
  readFileSync,
  readlinkSync,
  realpathSync,
  rmSync,
  symlinkSync,
} from 'node:fs'
import { dirname, isAbsolute, join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { CodedError, hasErrorCode } from '../../core/coded-error.ts'
import { isInside } from '../../core/files/is-inside.ts'
import { writeJsonAtomic } from '../../core/files/json-file.ts'
import { asText, plainObject } from '../../core/loose-values.ts'
import { sandboxAssetError } from './sandbox-assets.ts'

/** Sockets below a longer home would pass the length that the system allows their paths. */
const LONGEST_HOME_BYTES = 40
const HOME_FOLDERS = ['cache', 'volumes', 'snapshots', 'logs', 'secrets']

const removedAtExit = new Set<string>()
process.once('exit', () => {
  for (const alias of removedAtExit) {
    try {
      rmSync(alias, { recursive: true, force: true })
    } catch {
      // The next process makes use of it, and removes it.
    }
  }
})

/** Creates the library's private home and returns its real path, which must stay below `controlledRoot`. */
export function prepareMsbHome(home: string, controlledRoot: string): string {
  if (!isAbsolute(home) || !isAbsolute(controlledRoot)) {
    throw sandboxAssetError('ASSETS_UNTRUSTED', 'MSB_HOME and its controlled root must be absolute paths')
  }
  const [realRoot, realHome] = [controlledRoot, home].map((folder) => {
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    return realpathSync(folder)
  }) as [string, string]
  if (!isInside(realHome, realRoot)) {
    throw sandboxAssetError('ASSETS_UNTRUSTED', "MSB_HOME must stay below Quorlin's controlled runtime root")
  }
  if (process.platform !== 'win32') chmodSync(realHome, 0o700)
  accessSync(realHome, constants.R_OK | constants.W_OK | constants.X_OK)
  return realHome
}

const aliasOf = (home: string) => `/tmp/quorlin-sbx-${hash('sha256', home).slice(0, 12)}`

/**
 * Drops the places that this process's forerunners gave the library when the home had another path. The data folder has
 * been moved or copied since, and the apps' data would be sought, and written, where it was.
 */
export function leaveEarlierHome(home: string): void {
  const path = join(home, 'config.json')
  const { home: link, ...configuration } = readConfiguration(path)
  const { sandboxes: _, ...paths } = plainObject(configuration.paths)
  const earlier = dirname(asText(paths.secrets))
  if (earlier === home || link !== join(aliasOf(earlier), 'home')) return
  const others = Object.entries(paths).filter(([name, folder]) => folder !== join(earlier, name))
  writeJsonAtomic(path, { ...configuration, paths: Object.fromEntries(others) })
}

/**
 * A short private folder that leads to a home with a long path; null when the home's own path is short enough. It goes
 * with this process. Nothing reaches it: this project's own library has no sockets with paths.
 */
export function shortSandboxAlias(
  home: string,
  environment: NodeJS.ProcessEnv,
  platform: NodeJS.Platform = process.platform,
): string | null {
  if (platform !== 'darwin' && platform !== 'linux') return null
  if (Buffer.byteLength(home) <= LONGEST_HOME_BYTES) return null
  const alias = aliasOf(home)
  preparePrivateFolder(alias)
  removedAtExit.add(alias)
  const link = join(alias, 'home')
  linkOnce(home, link)
  environment.MSB_CONFIG_PATH = configureHome(home, link, alias)
  return alias
}

/** Everyone can write to `/tmp`: somebody else may have made the folder first. */
function preparePrivateFolder(path: string): void {
  try {
    mkdirSync(path, { mode: 0o700 })
  } catch (error) {
    if (!hasErrorCode(error, 'EEXIST')) throw error
  }
  const folder = lstatSync(path)
  if (!folder.isDirectory() || (process.getuid && folder.uid !== process.getuid())) {
    throw sandboxAssetError(
      'ASSETS_UNTRUSTED',
      'Short Microsandbox sandbox path is not a private directory owned by this user',
    )
  }
  chmodSync(path, 0o700)
}

function linkOnce(home: string, link: string): void {
  try {
    symlinkSync(home, link)
  } catch (error) {
    if (!hasErrorCode(error, 'EEXIST')) throw error
  }
  if (!lstatSync(link).isSymbolicLink() || readlinkSync(link) !== home) {
    throw sandboxAssetError(
      'ASSETS_UNTRUSTED',
      'Short Microsandbox home alias does not point to its controlled durable home',
    )
  }
}

function configureHome(home: string, link: string, alias: string): string {
  const path = join(home, 'config.json')
  const configuration = readConfiguration(path)
  const folders = Object.fromEntries(HOME_FOLDERS.map((name) => [name, join(home, name)]))
  const paths = { ...folders, ...plainObject(configuration.paths), sandboxes: alias }
  const complete = { ...configuration, home: link, paths }
  // A write waits for the disk, and each start of an app comes by here.
  if (!isDeepStrictEqual(complete, configuration)) writeJsonAtomic(path, complete)
  return path
}

function readConfiguration(path: string): Record<string, unknown> {
  try {
    return plainObject(JSON.parse(readFileSync(path, 'utf8')))
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return {}
    throw new CodedError('RUNTIME_CONFIG_UNREADABLE', `Could not read ${path}`, { cause: error })
  }
}
