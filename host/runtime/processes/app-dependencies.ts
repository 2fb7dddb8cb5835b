import { hash } from 'node:crypto'
import type { AppRuntimeConfig } from '../../core/app-config/app-runtime-config.ts'
import { CodedError, hasErrorCode } from '../../core/coded-error.ts'
import { readUntrustedFile } from '../../core/files/untrusted-file.ts'
import { SHA256_HEX_PATTERN } from '../../core/schema-checks.ts'
import type { GuestFilesystem } from '../contract/execution-contract.ts'
import type { WorkspaceCommandResult } from './workspace-command.ts'

export type PackageManager = AppRuntimeConfig['packageManager']

export interface GuestImageIdentity {
  reference: string
  manifestDigest: string
}

export type MarkerState = 'installing' | 'ready' | 'failed'

interface DependencyMarker {
  version: 1
  state: MarkerState
  fingerprint: string
  packageManager: PackageManager
  guestImage: GuestImageIdentity
  updatedAt: string
}

const MARKER_FOLDER = '/workspace/node_modules'
const MARKER_NAME = '.quorlin-dependencies.json'
const MARKER_PATH = `${MARKER_FOLDER}/${MARKER_NAME}`
/** Keeps the marker file until `node_modules` is empty: this cleanup can be interrupted too. */
export const CLEAR_COMMAND = [
  ...['find', 'node_modules', '-mindepth', '1', '-maxdepth', '1', '!', '-name', MARKER_NAME],
  ...['-exec', 'rm', '-rf', '{}', '+'],
]
export const FLUSH_COMMAND = ['sync', '--file-system', 'node_modules']
const MAX_MARKER_BYTES = 16_384
const MAX_PACKAGE_FILE_BYTES = 64 * 1024 * 1024

/** By themselves both managers wait for 70 seconds between their three tries before they say that there is no network. */
const SHORT_WAITS = ['--fetch-retry-mintimeout=300', '--fetch-retry-maxtimeout=1000']

const managers = {
  npm: {
    lockfiles: ['npm-shrinkwrap.json', 'package-lock.json'],
    install: (mode: string) => [
      'npm',
      mode === 'ci' ? 'ci' : 'install',
      '--no-audit',
      '--no-fund',
      '--prefer-offline',
      ...SHORT_WAITS,
    ],
    verify: ['npm', 'ls', '--depth=0', '--silent'],
  },
  pnpm: {
    lockfiles: ['pnpm-lock.yaml'],
    install: (mode: string) => [
      'pnpm',
      'install',
      ...(mode === 'frozen' ? ['--frozen-lockfile'] : []),
      ...SHORT_WAITS,
    ],
    verify: ['pnpm', 'list', '--depth=0'],
  },
  yarn: {
    lockfiles: ['yarn.lock'],
    install: (mode: string) => ['yarn', 'install', ...(mode === 'frozen' ? ['--frozen-lockfile'] : [])],
    verify: ['yarn', 'check', '--integrity'],
  },
}

function commandsOf({ manager }: PackageManager) {
  if (Object.hasOwn(managers, manager)) return managers[manager]
  throw new CodedError('INVALID_INPUT', `Unsupported package manager: ${manager}`)
}

export function installCommand(packageManager: PackageManager): string[] {
  return commandsOf(packageManager).install(packageManager.install)
}

/** For packages that lie in an archive already. */
export function unpackCommand(archive: string): string[] {
  return ['tar', '--extract', `--file=${archive}`, '--directory=node_modules']
}

export function verifyCommand(packageManager: PackageManager): string[] {
  return commandsOf(packageManager).verify
}

/** Fails with the reason unless the command has succeeded. */
export function requireInstalled(result: WorkspaceCommandResult): void {
  if (result.status === 'succeeded') return
  if (result.cancelled) throw new CodedError('CANCELLED', 'Dependency install was canceled')
  if (result.timedOut) throw new CodedError('TIMEOUT', 'Dependency install timed out')
  throw new Error(
    result.stderr || result.stdout || result.error || `Dependency install exited with ${result.exitCode}`,
  )
}

/** The content of a package file by its name; null when there is none. */
export type PackageFiles = (name: string) => Buffer | null

export function packageFilesIn(sourceDir: string): PackageFiles {
  return (name) =>
    readUntrustedFile(sourceDir, name, {
      maxBytes: MAX_PACKAGE_FILE_BYTES,
      refusal: `${name} must be an ordinary file of at most 64 MiB`,
    })
}

/** Changes whenever an install could bring other packages: package files, manager or guest image. */
export function dependencyFingerprint(
  files: PackageFiles,
  packageManager: PackageManager,
  guestImage: GuestImageIdentity | null,
): string {
  const describe = (name: string) => {
    const content = files(name)
    return {
      name,
      present: content !== null,
      bytes: content?.length ?? 0,
      sha256: content && hash('sha256', content),
    }
  }
  const { manager, install } = packageManager
  const record = {
    version: 1,
    packageManager: { manager, install },
    package: describe('package.json'),
    lockfiles: commandsOf(packageManager).lockfiles.map(describe),
    guestImage,
  }
  return hash('sha256', JSON.stringify(record))
}

/** The marker file in `node_modules`, which tells what the packages were installed from. */
export class DependencyMarkerFile {
  readonly #files: GuestFilesystem
  readonly #guestImage: GuestImageIdentity

  constructor(files: GuestFilesystem, guestImage: GuestImageIdentity) {
    this.#files = files
    this.#guestImage = guestImage
  }

  async read(): Promise<{ state: MarkerState; fingerprint: string } | 'missing' | 'malformed'> {
    try {
      if (!(await this.#files.guestPathExists(MARKER_PATH))) return 'missing'
      const bytes = await this.#files.readGuestFile(MARKER_PATH, { maxBytes: MAX_MARKER_BYTES })
      const marker = JSON.parse(Buffer.from(bytes).toString('utf8')) as Partial<DependencyMarker> | null
      const valid =
        marker?.version === 1 &&
        ['installing', 'ready', 'failed'].includes(marker.state ?? '') &&
        SHA256_HEX_PATTERN.test(marker.fingerprint ?? '')
      return valid ? { state: marker.state!, fingerprint: marker.fingerprint! } : 'malformed'
    } catch (error) {
      return hasErrorCode(error, 'GUEST_PATH_MISSING') ? 'missing' : 'malformed'
    }
  }

  async write(state: MarkerState, fingerprint: string, packageManager: PackageManager): Promise<void> {
    const { manager, install } = packageManager
    const marker: DependencyMarker = {
      version: 1,
      state,
      fingerprint,
      packageManager: { manager, install },
      guestImage: this.#guestImage,
      updatedAt: new Date().toISOString(),
    }
    await this.#files.writeGuestFile(MARKER_PATH, `${JSON.stringify(marker)}\n`, {
      maxBytes: MAX_MARKER_BYTES,
    })
  }

  /**
   * Whether npm's packages have Vite's bundler without its native part, so that the app can't start. An earlier version
   * gave such packages to new apps where it had been built beside an old Node.
   */
  async lacksNativeBundler(): Promise<boolean> {
    const has = (name: string) => this.#files.guestPathExists(`${MARKER_FOLDER}/${name}`)
    return (await has('rolldown')) && !(await has(`@rolldown/binding-linux-${process.arch}-gnu`))
  }

  /** Whether `node_modules` holds anything but the marker file. */
  async hasPackages(): Promise<boolean> {
    try {
      const entries = await this.#files.listGuestDirectory(MARKER_FOLDER, { maxEntries: 4096 })
      return entries.some(({ name }) => name !== MARKER_NAME)
    } catch {
      return false
    }
  }
}
