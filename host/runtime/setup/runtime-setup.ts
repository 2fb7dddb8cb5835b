import { EventEmitter } from 'node:events'
import { existsSync } from 'node:fs'
import { basename, join } from 'node:path'
import { SerialQueue } from '../../core/async/serial-queue.ts'
import { CodedError, errorCode, errorMessage } from '../../core/coded-error.ts'
import { nonEmptyString, plainObject } from '../../core/loose-values.ts'
import { preflightNativeAddon } from '../../core/native-addon.ts'
import type {
  RuntimeDoctorReport,
  RuntimeRemediation,
  RuntimeSetupStatus,
} from '../../core/records/runtime-records.ts'
import { type ProgramRun, type RunProgram, runProgram, runReport } from '../../core/run-program.ts'
import { askingOnce, EXAMINATIONS, probeByTrialGuest } from '../sandbox/helper-examination.ts'
import { resolveMicrosandboxAssets, type SandboxAssets } from '../sandbox/sandbox-assets.ts'
import { configureMicrosandbox, microsandboxProcessEnv } from '../sandbox/sandbox-library.ts'
import { cacheDevelopmentImage } from './development-image.ts'
import { type RuntimeDoctorOptions, runRuntimeDoctor } from './runtime-doctor.ts'
import {
  archiveStillMatchesRelease,
  type RuntimeReleaseRecord,
  verifyRuntimeRelease,
} from './runtime-release.ts'

const LOAD_TIMEOUT_MS = 180_000
const HELPER_TIMEOUT_MS = 30_000
const CLEAN_UP_AFTER_MS = 10_000
const CANNOT_RUN_APPS = "Quorlin can't run apps right now."

export type PlatformSlug = 'linux-arm64' | 'linux-amd64'

export interface RuntimeSetupOptions {
  packaged: boolean
  trustedRoots: readonly string[]
  guestImageDir: string
  runtimeRoot: string
  msbHome: string
  platformSlug: PlatformSlug
  /** Required for a run from the sources. */
  imageCacheDir?: string
  imageArchivePath?: string
  spawnImpl?: RunProgram
  doctor?: (options: RuntimeDoctorOptions) => Promise<RuntimeDoctorReport>
}

type StatusListener = (status: RuntimeSetupStatus) => void

/** Every path that runs generated code asks this first; it throws while this computer can't run any. */
export interface ReadinessGate {
  assertReady(label: string): true
}

/** What a workspace knows of this computer's readiness, whether apps can run here or not. */
export interface RuntimeSetup extends ReadinessGate {
  status(): RuntimeSetupStatus
  prepare(options?: { signal?: AbortSignal }): Promise<RuntimeSetupStatus>
  on(event: 'status', listener: StatusListener): unknown
  off(event: 'status', listener: StatusListener): unknown
}

function requireRunning(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw new DOMException('Secure runtime setup was paused', 'AbortError')
}

function releaseFiles(guestImageDir: string, slug: PlatformSlug) {
  return {
    manifest: join(guestImageDir, 'manifests', `${slug}.json`),
    release: join(guestImageDir, 'manifests', `${slug}.release.json`),
    publicKey: join(guestImageDir, 'signing', 'release-public-key.pem'),
    archive: join(guestImageDir, '.artifacts', `guest-node24-1-${slug}.oci.tar`),
  }
}

/**
 * Proves that apps can run here: the signed image is loaded, and the doctor finds nothing. Its status is the one
 * answer for the whole process. Once it is `ready`, only a person who asks for it has the computer examined again; a
 * library that has lost the image says so at the next boot.
 */
export class LocalRuntimeSetup
  extends EventEmitter<{ status: [RuntimeSetupStatus] }>
  implements RuntimeSetup
{
  readonly assets: SandboxAssets
  readonly release: RuntimeReleaseRecord
  readonly #options: RuntimeSetupOptions
  readonly #files: ReturnType<typeof releaseFiles>
  /** Two preparations never overlap. */
  readonly #queue = new SerialQueue()
  #status: RuntimeSetupStatus

  constructor(options: RuntimeSetupOptions) {
    super()
    const { packaged, platformSlug, trustedRoots } = options
    const files = releaseFiles(options.guestImageDir, platformSlug)
    const required = [files.manifest, files.release, files.publicKey, ...(packaged ? [files.archive] : [])]
    const missing = required.find((path) => !existsSync(path))
    if (missing) {
      throw new CodedError('RELEASE_CORRUPT', `Bundled runtime asset is missing: ${basename(missing)}`)
    }
    if (!packaged && !options.imageCacheDir) {
      throw new CodedError('RUNTIME_PATH', 'Development runtime setup needs an image cache')
    }
    this.release = verifyRuntimeRelease({ releasePath: files.release, publicKeyPath: files.publicKey })
    if (this.release.platform !== platformSlug.replace('-', '/')) {
      const message = `Signed guest platform ${this.release.platform} does not match ${platformSlug}`
      throw new CodedError('RELEASE_CORRUPT', message)
    }
    this.assets = resolveMicrosandboxAssets({ trustedRoots })
    void preflightNativeAddon(this.assets.addonPath)
    this.#options = options
    this.#files = files
    this.#status = {
      state: 'idle',
      executionAllowed: false,
      error: null,
      developmentMode: !packaged,
      updatedAt: new Date().toISOString(),
    }
  }

  status(): RuntimeSetupStatus {
    return structuredClone(this.#status)
  }

  assertReady(label = 'Secure runtime'): true {
    if (this.#status.executionAllowed) return true
    throw new CodedError('RUNTIME_UNAVAILABLE', `${label} is unavailable`, { userMessage: CANNOT_RUN_APPS })
  }

  prepare({ signal }: { signal?: AbortSignal } = {}): Promise<RuntimeSetupStatus> {
    return this.#queue.run(() => this.#prepare(signal))
  }

  /** For each app that opens: waits for a preparation that runs, and begins one only when none has succeeded. */
  becomeReady(): Promise<void> {
    return this.#queue.run(async () => {
      if (!this.#status.executionAllowed) await this.#prepare()
    })
  }

  /** Loads the image again, for a sandbox library that has lost it or some of its files. */
  repairImage({ signal }: { signal?: AbortSignal } = {}) {
    return this.#queue.run(async () => this.#loadImage(await this.#imageArchive(), signal, ['--repair']))
  }

  #change(fields: Partial<RuntimeSetupStatus>): void {
    this.#status = { ...this.#status, ...fields, updatedAt: new Date().toISOString() }
    this.emit('status', this.#status)
  }

  async #prepare(signal?: AbortSignal): Promise<RuntimeSetupStatus> {
    this.#change({ state: 'verifying', executionAllowed: false, remediation: null })
    let remediation: RuntimeRemediation | null = null
    try {
      const { msbHome, runtimeRoot, spawnImpl = runProgram } = this.#options
      configureMicrosandbox({ assets: this.assets, msbHome, controlledRoot: runtimeRoot })
      const ask = askingOnce(spawnImpl)
      // The answers are there by the time that the image is.
      for (const question of EXAMINATIONS) void this.#msb([question], HELPER_TIMEOUT_MS, ask)
      const archivePath = await this.#ensureImage(signal)
      requireRunning(signal)
      const doctor = await this.#examine(archivePath, ask)
      if (!doctor.ready) {
        const failed = doctor.checks.find(({ status }) => status === 'fail')
        remediation = failed?.remediation ?? null
        const message = [failed?.summary, failed?.detail].filter(Boolean).join(': ')
        throw new CodedError('DOCTOR_FAILED', message || 'Microsandbox doctor failed', {
          userMessage: CANNOT_RUN_APPS,
        })
      }
      this.#change({ state: 'ready', executionAllowed: true, doctor, error: null })
      return this.status()
    } catch (error) {
      const paused = error instanceof Error && error.name === 'AbortError'
      if (!paused) {
        const code = errorCode(error) ?? 'RUNTIME_UNAVAILABLE'
        const failure = { code, message: errorMessage(error) }
        this.#change({ state: 'degraded', executionAllowed: false, error: failure, remediation })
      }
      throw error
    }
  }

  async #imageArchive(): Promise<string> {
    const { packaged, imageCacheDir, imageArchivePath, msbHome } = this.#options
    const { archive } = this.#files
    if (!packaged) return cacheDevelopmentImage(imageCacheDir!, imageArchivePath ?? archive, this.release)
    if (await archiveStillMatchesRelease(archive, this.release, join(msbHome, 'verified-archive')))
      return archive
    const message = 'Bundled guest image digest does not match its signed release metadata'
    throw new CodedError('RELEASE_CORRUPT', message)
  }

  async #ensureImage(signal: AbortSignal | undefined): Promise<string> {
    const holdsImage = this.#holdsImage()
    const archivePath = await this.#imageArchive()
    if (await holdsImage) {
      // A load now only removes images that no app starts from any more. In the queue, the next app to open would wait
      // for it; the helper's own lock keeps two loads apart. A failure is tried again at the next start.
      setTimeout(() => this.#loadImage(archivePath).catch(() => {}), CLEAN_UP_AFTER_MS).unref()
    } else {
      await this.#loadImage(archivePath, signal)
    }
    return archivePath
  }

  /** Whether an earlier start has loaded this very image. */
  async #holdsImage(): Promise<boolean> {
    const inspect = ['image', 'inspect', this.release.imageReference, '--format', 'json']
    const { error, status, stdout } = await this.#msb(inspect, HELPER_TIMEOUT_MS)
    return !error && status === 0 && reportedDigest(stdout) === this.release.manifestDigest
  }

  async #loadImage(archivePath: string, signal?: AbortSignal, options: string[] = []) {
    const { imageReference, manifestDigest } = this.release
    requireRunning(signal)
    const load = ['load', '--input', archivePath, '--tag', imageReference, '--quiet', ...options]
    const loaded = await this.#msb(load, LOAD_TIMEOUT_MS)
    if (loaded.error || loaded.status !== 0) {
      const reason = runReport(loaded, `msb load exited ${loaded.status}`)
      throw new CodedError('IMAGE_INSTALL_FAILED', reason)
    }
    requireRunning(signal)
    if (!(await this.#holdsImage())) {
      const message = 'Installed Microsandbox image did not report the signed manifest digest'
      throw new CodedError('IMAGE_INSTALL_FAILED', message)
    }
    return { installed: true, reconciled: true, manifestDigest, archivePath }
  }

  #msb(args: string[], timeoutMs: number, run = this.#options.spawnImpl ?? runProgram): Promise<ProgramRun> {
    const env = microsandboxProcessEnv({ assets: this.assets, msbHome: this.#options.msbHome })
    return run(this.assets.helperPath, args, { timeoutMs, env })
  }

  #examine(imageArchivePath: string, ask: RunProgram): Promise<RuntimeDoctorReport> {
    const { trustedRoots, runtimeRoot, msbHome, doctor = runRuntimeDoctor } = this.#options
    return doctor({
      trustedRoots,
      runtimeRoot,
      msbHome,
      imageManifestPath: this.#files.manifest,
      imageArchivePath,
      imageArchiveSha256: this.release.archiveSha256,
      spawnImpl: ask,
      virtualizationProbe:
        process.platform === 'linux'
          ? () => probeByTrialGuest(() => this.#msb(['doctor'], HELPER_TIMEOUT_MS, ask))
          : undefined,
    })
  }
}

/** The digest that the helper says the loaded image has. */
function reportedDigest(output: string): string | null {
  try {
    return nonEmptyString(plainObject(JSON.parse(output)).digest) || null
  } catch {
    return null
  }
}

export function createRuntimeSetup(options: RuntimeSetupOptions): LocalRuntimeSetup {
  return new LocalRuntimeSetup(options)
}
