/*
 * Finds the sandbox library and its platform package on disk, and refuses them when place,
 * version, metadata or files do not fit this host. The resolver picks the table row for the
 * platform and processor, then walks the roots in order and settles on the first that holds either
 * package; a fault found there is thrown, and later roots are not tried. Links are followed before
 * a path is judged, so the frozen record it returns holds real paths. The hashing is a separate
 * step that takes this record.
 */
import { existsSync, readFileSync, realpathSync, statSync } from 'node:fs'
import { isAbsolute, join } from 'node:path'
import { CodedError, errorMessage, hasErrorCode } from '../../core/coded-error.ts'
import { fileSha256 } from '../../core/files/file-digest.ts'
import { isInside } from '../../core/files/is-inside.ts'
import { isRecord, plainObject } from '../../core/loose-values.ts'

/**
 * The SDK, the platform package and the SDK's pin on that package must all state exactly this
 * version, so it has to change together with what is packaged.
 */
export const MICROSANDBOX_VERSION = '0.7.8'

/** The folder of an application root that holds the library and its platform package. */
const PACKAGE_FOLDER = 'sandbox'
/**
 * Also begins the names of the platform package and its binding: on `linux-x64`, the folder
 * `microsandbox-linux-x64-gnu` holds `microsandbox.linux-x64-gnu.js`.
 */
const LIBRARY = 'microsandbox'

const linux = { helper: 'bin/msb', firmware: 'lib/libkrunfw.so.5.6.1' }

/**
 * Keyed by Node's platform and processor names with a hyphen between them. The suffix can be
 * longer than the key, as `win32-x64-msvc` is for `win32-x64`. A host without a row is refused as
 * unsupported.
 */
export const MICROSANDBOX_PLATFORM_ASSETS: Readonly<
  Record<string, { suffix: string; helper: string; firmware: string }>
> = {
  'darwin-arm64': { suffix: 'darwin-arm64', helper: 'bin/msb', firmware: 'lib/libkrunfw.5.dylib' },
  'linux-x64': { suffix: 'linux-x64-gnu', ...linux },
  'linux-arm64': { suffix: 'linux-arm64-gnu', ...linux },
  'win32-x64': { suffix: 'win32-x64-msvc', helper: 'bin/msb.exe', firmware: 'lib/libkrunfw.dll' },
}

/**
 * The addon, helper and firmware paths lie inside `platformRoot`, which lies inside `trustedRoot`,
 * as `sdkRoot` does. That was checked on the real paths, after links were followed.
 */
export interface SandboxAssets {
  readonly version: string
  readonly platform: string
  readonly arch: string
  readonly key: string
  readonly trustedRoot: string
  readonly sdkRoot: string
  readonly platformRoot: string
  readonly packageName: string
  readonly addonPath: string
  readonly helperPath: string
  readonly firmwarePath: string
}

const REINSTALL = 'Quorlin needs to be reinstalled.'
const USER_MESSAGES = {
  ASSETS_MISSING: REINSTALL,
  ASSETS_CORRUPT: REINSTALL,
  ASSETS_UNTRUSTED: REINSTALL,
  ASSETS_UNAVAILABLE: REINSTALL,
  PLATFORM_UNSUPPORTED: "Quorlin can't run apps on this computer.",
}

/**
 * The keys of the message table are the permitted codes, so a new code cannot be used before it
 * has a text for the user. `message` holds the technical detail.
 */
export function sandboxAssetError(
  code: keyof typeof USER_MESSAGES,
  message: string,
  cause?: unknown,
): CodedError {
  return new CodedError(code, message, { cause, userMessage: USER_MESSAGES[code] })
}

/** Where the path really leads; null when nothing is there. */
function realPath(path: string, label: string): string | null {
  try {
    return realpathSync(path)
  } catch (error) {
    // Absence alone gives null; ENOTDIR is absence too, since a part of the path is then a file.
    // Other failures, such as a denied permission, must not pass for a missing package.
    if (hasErrorCode(error, 'ENOENT', 'ENOTDIR')) return null
    const message = `Could not resolve ${label}: ${errorMessage(error)}`
    throw sandboxAssetError('ASSETS_UNAVAILABLE', message, error)
  }
}

/**
 * Null means that nothing is there, which the caller judges. Comparing the real path catches a
 * link that lies inside the root but leads out of it.
 */
function trustedDirectory(path: string, root: string, label: string): string | null {
  const real = realPath(path, label)
  if (real === null) return null
  if (!isInside(real, root)) {
    throw sandboxAssetError('ASSETS_UNTRUSTED', `${label} resolves outside the packaged application root`)
  }
  if (!statSync(real).isDirectory()) throw sandboxAssetError('ASSETS_CORRUPT', `${label} is not a directory`)
  return real
}

/**
 * Stricter than the check for folders: absence throws, and the file must lie inside its own
 * package and not merely below the root. An empty file is refused as well, since it would pass for
 * present.
 */
function trustedFile(folder: string, relativePath: string, label: string): string {
  const real = realPath(join(folder, relativePath), label)
  if (real === null) {
    throw sandboxAssetError('ASSETS_MISSING', `${label} is missing from the packaged runtime`)
  }
  if (!isInside(real, folder)) {
    throw sandboxAssetError('ASSETS_UNTRUSTED', `${label} resolves outside its platform package`)
  }
  const file = statSync(real)
  if (!file.isFile() || file.size < 1) {
    throw sandboxAssetError('ASSETS_CORRUPT', `${label} is empty or not a regular file`)
  }
  return real
}

function packageMetadata(folder: string, label: string): Record<string, unknown> {
  try {
    const value: unknown = JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8'))
    if (isRecord(value)) return value
    // Thrown inside the `try` on purpose: the `catch` below wraps it like an unreadable file or
    // broken JSON, so all three end as ASSETS_CORRUPT.
    throw new Error('it holds no object')
  } catch (error) {
    throw sandboxAssetError('ASSETS_CORRUPT', `Could not read ${label}: ${errorMessage(error)}`, error)
  }
}

/**
 * A value that is no array holds nothing, so metadata without `os` or `cpu` is refused.
 */
function listHolds(list: unknown, value: string): boolean {
  return Array.isArray(list) && list.includes(value)
}

/** Finds the sandbox library below the first root that has it, and proves its files sound. */
export function resolveMicrosandboxAssets({
  trustedRoots,
  platform = process.platform,
  arch = process.arch,
}: {
  trustedRoots: readonly string[]
  platform?: string
  arch?: string
}): SandboxAssets {
  const key = `${platform}-${arch}`
  const table = Object.hasOwn(MICROSANDBOX_PLATFORM_ASSETS, key) ? MICROSANDBOX_PLATFORM_ASSETS[key] : null
  if (!table) throw sandboxAssetError('PLATFORM_UNSUPPORTED', `Microsandbox is not approved for ${key}`)
  if (!Array.isArray(trustedRoots) || trustedRoots.length === 0) {
    throw sandboxAssetError(
      'ASSETS_MISSING',
      'No packaged application root was provided for Microsandbox assets',
    )
  }
  const packageName = `${LIBRARY}-${table.suffix}`
  for (const root of trustedRoots) {
    // A relative root would depend on the working directory. Unusable roots are passed over, and
    // if no root is left, the error after the loop tells of it.
    if (!root || !isAbsolute(root) || !existsSync(root)) continue
    // The folders below are compared by their real paths. If the root itself were reached through
    // a link and left unresolved, they would all seem to lie outside it.
    const trustedRoot = realpathSync(root)
    const packages = join(trustedRoot, PACKAGE_FOLDER)
    const sdkRoot = trustedDirectory(join(packages, LIBRARY), trustedRoot, 'Microsandbox SDK')
    const platformRoot = trustedDirectory(
      join(packages, packageName),
      trustedRoot,
      'Microsandbox platform package',
    )
    // With neither package here, the next root may have them. With just one, the search ends in an
    // error, so that halves from two roots are not combined.
    if (!sdkRoot && !platformRoot) continue
    if (!sdkRoot || !platformRoot) {
      throw sandboxAssetError('ASSETS_MISSING', 'Packaged Microsandbox SDK/platform assets are incomplete')
    }
    checkPackages(sdkRoot, platformRoot, { packageName, platform, arch })
    const addonPath = trustedFile(
      platformRoot,
      `${LIBRARY}.${table.suffix}.js`,
      'Microsandbox native binding',
    )
    const helperPath = trustedFile(platformRoot, table.helper, 'Microsandbox helper')
    const firmwarePath = trustedFile(platformRoot, table.firmware, 'Microsandbox firmware library')
    // One execute bit of owner, group or others is enough: 0o744 leaves 0o100 and passes, 0o644
    // leaves 0 and is refused. Windows is left out because it has no such bits.
    if (platform !== 'win32' && (statSync(helperPath).mode & 0o111) === 0) {
      throw sandboxAssetError('ASSETS_CORRUPT', 'Packaged Microsandbox helper is not executable')
    }
    return Object.freeze({
      version: MICROSANDBOX_VERSION,
      platform,
      arch,
      key,
      trustedRoot,
      sdkRoot,
      platformRoot,
      packageName,
      addonPath,
      helperPath,
      firmwarePath,
    })
  }
  throw sandboxAssetError(
    'ASSETS_MISSING',
    'Packaged Microsandbox runtime assets were not found under the application root',
  )
}

function checkPackages(
  sdkRoot: string,
  platformRoot: string,
  { packageName, platform, arch }: { packageName: string; platform: string; arch: string },
): void {
  const sdk = packageMetadata(sdkRoot, 'Microsandbox SDK package metadata')
  const native = packageMetadata(platformRoot, 'Microsandbox platform package metadata')
  if (sdk.version !== MICROSANDBOX_VERSION || native.version !== MICROSANDBOX_VERSION) {
    throw sandboxAssetError(
      'ASSETS_CORRUPT',
      `Microsandbox package version mismatch; expected ${MICROSANDBOX_VERSION}`,
    )
  }
  // Compares the text and not a range: '^0.7.8' is refused although it would admit this version,
  // and so is a missing entry.
  if (plainObject(sdk.optionalDependencies)[packageName] !== MICROSANDBOX_VERSION) {
    throw sandboxAssetError('ASSETS_CORRUPT', 'Microsandbox SDK does not pin the matching platform package')
  }
  if (!listHolds(native.os, platform) || !listHolds(native.cpu, arch)) {
    throw sandboxAssetError(
      'ASSETS_CORRUPT',
      'Microsandbox platform package metadata does not match this host',
    )
  }
}

/**
 * `Promise.all` keeps the order of the list, which is what ties each digest to its name. If one
 * file cannot be hashed, the whole call fails.
 */
export async function hashSandboxAssets({ addonPath, helperPath, firmwarePath }: SandboxAssets) {
  const [addon, helper, firmware] = await Promise.all([addonPath, helperPath, firmwarePath].map(fileSha256))
  return { addon: addon!, helper: helper!, firmware: firmware! }
}
