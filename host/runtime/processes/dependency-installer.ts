import { existsSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { loadAppRuntimeConfig } from '../../core/app-config/app-runtime-config.ts'
import { untilAborted } from '../../core/async/until-aborted.ts'
import { writeFileAtomic } from '../../core/files/atomic-file.ts'
import type { AppRuntimePhase } from '../../core/records/runtime-records.ts'
import type { DiagnosticJournal } from '../../workspaces/diagnostics/diagnostic-journal.ts'
import { type ExecutionBackend, requireGuestFilesystem } from '../contract/execution-contract.ts'
import { describeFailure, endOfOutput, wrapFailure } from '../runtime-failure.ts'
import {
  CLEAR_COMMAND,
  DependencyMarkerFile,
  dependencyFingerprint,
  FLUSH_COMMAND,
  type GuestImageIdentity,
  installCommand,
  type PackageFiles,
  type PackageManager,
  packageFilesIn,
  requireInstalled,
  unpackCommand,
  verifyCommand,
} from './app-dependencies.ts'
import type { PackageArchives } from './package-archives.ts'
import type { WorkspaceCommandResult } from './workspace-command.ts'
import type { WorkspaceCommands } from './workspace-commands.ts'

const VERIFY_TIMEOUT_MS = 60_000
const INSTALL_TIMEOUT_MS = 20 * 60_000

export interface DependencyInstallerOptions {
  sourceDir: string
  /**
   * A host file that exists from the start of an install until one succeeds. The marker file cannot tell this alone:
   * `npm ci` removes it with the rest of `node_modules`.
   */
  unfinishedInstallPath: string
  backend: ExecutionBackend
  commands: WorkspaceCommands
  archives?: PackageArchives
  journal?: DiagnosticJournal
}

export interface InstallOptions {
  /** Installs whatever the marker file says. */
  force?: boolean
  signal?: AbortSignal
  show?(phase: AppRuntimePhase): void
}

interface Progress {
  signal: AbortSignal | undefined
  /** Throws when the start that needs the packages was called off. */
  show(phase: AppRuntimePhase): void
}

/** Brings an app's packages to what its package files say, and knows when there is nothing to do. */
export class DependencyInstaller {
  readonly #options: DependencyInstallerOptions
  readonly #guestImage: GuestImageIdentity | null
  readonly #files: PackageFiles
  #invalidated = false

  constructor(options: DependencyInstallerOptions) {
    this.#options = options
    this.#files = packageFilesIn(options.sourceDir)
    const { kind, imageReference, imageManifestDigest } = options.backend as ExecutionBackend & {
      imageReference?: string
      imageManifestDigest?: string
    }
    this.#guestImage =
      kind === 'microsandbox'
        ? { reference: imageReference ?? 'unknown', manifestDigest: imageManifestDigest ?? 'unknown' }
        : null
  }

  /** The next start installs, whatever the marker file says. */
  invalidate(): void {
    this.#invalidated = true
  }

  async ensure({ force = false, signal, show }: InstallOptions = {}): Promise<WorkspaceCommandResult | null> {
    signal?.throwIfAborted()
    const progress: Progress = {
      signal,
      show(phase) {
        signal?.throwIfAborted()
        show?.(phase)
      },
    }
    const { sourceDir, unfinishedInstallPath } = this.#options
    if (this.#files('package.json') === null) return null
    const { packageManager } = await loadAppRuntimeConfig(sourceDir)
    progress.show('checking dependencies')
    const fingerprint = this.#fingerprint(packageManager)
    const marker = this.#marker()
    // It may have to wait for the guest to boot, which goes on for the next start.
    const found = (await untilAborted(Promise.resolve(marker?.read()), signal)) ?? 'missing'
    const halfInstalled =
      typeof found === 'object' ? found.state !== 'ready' : existsSync(unfinishedInstallPath)
    if (marker && !force && !this.#invalidated) {
      if (typeof found === 'object' && found.state === 'ready' && found.fingerprint === fingerprint) {
        const isBroken = packageManager.manager === 'npm' && (await marker.lacksNativeBundler())
        if (!isBroken) return null
      }
      if (found === 'missing' && !halfInstalled && (await marker.hasPackages())) {
        const verified = await this.#verify(packageManager, marker, progress)
        if (verified) return verified
      }
    }
    if (halfInstalled) await this.#clearPackages(progress)
    return this.#install(packageManager, fingerprint, marker, progress)
  }

  /** The package manager takes the half-built packages of an interrupted install for complete and would keep them. */
  async #clearPackages(progress: Progress): Promise<void> {
    requireInstalled(await this.#run(CLEAR_COMMAND, VERIFY_TIMEOUT_MS, progress))
  }

  async #verify(packageManager: PackageManager, marker: DependencyMarkerFile, progress: Progress) {
    progress.show('verifying existing dependencies')
    const result = await this.#run(verifyCommand(packageManager), VERIFY_TIMEOUT_MS, progress)
    if (result.status !== 'succeeded') return null
    await marker.write('ready', this.#fingerprint(packageManager), packageManager)
    this.#invalidated = false
    return result
  }

  async #install(
    packageManager: PackageManager,
    fingerprint: string,
    marker: DependencyMarkerFile | null,
    progress: Progress,
  ): Promise<WorkspaceCommandResult> {
    progress.show('installing dependencies')
    const { unfinishedInstallPath } = this.#options
    const command = installCommand(packageManager)
    const { manager, install: mode } = packageManager
    const entry = this.#options.journal?.startOperation({
      subsystem: 'runtime',
      operation: 'dependency-install',
      message: `Install app dependencies with ${command[0]}`,
      detail: { manager, mode },
    })
    let result: WorkspaceCommandResult | null = null
    try {
      if (marker) await writeFileAtomic(unfinishedInstallPath, '')
      await marker?.write('installing', fingerprint, packageManager)
      result = await this.#unpack(fingerprint, progress)
      result ??= await this.#run(command, INSTALL_TIMEOUT_MS, progress)
      requireInstalled(result)
      // Else a power cut can leave empty packages beside a marker file that takes them for ready.
      if (marker) await this.#run(FLUSH_COMMAND, INSTALL_TIMEOUT_MS, progress)
      // The install may have written the lock file.
      await marker?.write('ready', this.#fingerprint(packageManager), packageManager)
      await rm(unfinishedInstallPath, { force: true })
      this.#invalidated = false
      const { exitCode } = result
      entry?.succeed({ message: 'App dependencies installed', detail: { manager, exitCode } })
      return result
    } catch (error) {
      await marker?.write('failed', fingerprint, packageManager).catch(() => {
        // Without the marker file the next start installs again, which is what a failed install needs.
      })
      if (progress.signal?.aborted) {
        entry?.succeed({ message: 'App dependency installation gave way to a newer action' })
        throw error
      }
      entry?.fail({
        message: 'App dependency installation failed',
        detail: {
          manager,
          exitCode: result?.exitCode ?? null,
          cancelled: result?.cancelled ?? false,
          timedOut: result?.timedOut ?? false,
          ...describeFailure(error),
          outputTail: endOfOutput(result?.stderr || result?.stdout || ''),
        },
      })
      throw wrapFailure('DEPENDENCIES_FAILED', error)
    }
  }

  /** Null when there is no archive of these packages, or none that can be used: the package manager needs none. */
  async #unpack(fingerprint: string, progress: Progress): Promise<WorkspaceCommandResult | null> {
    const { archives, journal } = this.#options
    if (!archives) return null
    let isUnpacking = false
    try {
      const archive = await archives.provide(fingerprint, progress.signal)
      if (archive === null) return null
      isUnpacking = true
      await this.#clearPackages(progress)
      const result = await this.#run(unpackCommand(archive), INSTALL_TIMEOUT_MS, progress)
      requireInstalled(result)
      return result
    } catch (error) {
      progress.signal?.throwIfAborted()
      journal?.record({
        subsystem: 'runtime',
        operation: 'dependency-archive',
        outcome: 'failed',
        message: 'No archive of the packages could be used, so the package manager installs them',
        detail: describeFailure(error),
      })
      await archives.forget(fingerprint)
      // Those that are there may be all that the package manager has while there is no network.
      if (isUnpacking) await this.#clearPackages(progress)
      return null
    }
  }

  async #run(command: string[], timeoutMs: number, { signal }: Progress): Promise<WorkspaceCommandResult> {
    const result = await this.#options.commands.startWorkspaceCommand({ command, timeoutMs, signal }).result
    signal?.throwIfAborted()
    return result
  }

  #fingerprint(packageManager: PackageManager): string {
    return dependencyFingerprint(this.#files, packageManager, this.#guestImage)
  }

  #marker(): DependencyMarkerFile | null {
    return (
      this.#guestImage &&
      new DependencyMarkerFile(requireGuestFilesystem(this.#options.backend), this.#guestImage)
    )
  }
}
