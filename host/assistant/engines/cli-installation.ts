import { existsSync } from 'node:fs'
import { mkdir, mkdtemp, readdir, realpath, rename, rm, rmdir } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { hasErrorCode, userError } from '../../core/coded-error.ts'
import { downloadCliPackage, INSTALL_TIMEOUT_MS, unpackCliPackage } from './cli-package.ts'
import type { Engine, EngineCommand, ProviderId } from './engine.ts'
import { ENGINES } from './engine-catalog.ts'
import {
  type Device,
  type EngineDownload,
  engineDownload,
  engineFiles,
  engineTarget,
  thisDevice,
} from './engine-files.ts'
import { cliPathOverride, qualifyCli, resolveNativeExecutable } from './qualify-cli.ts'

const STAGING_PREFIX = '.install-'

export interface CliInstallationOptions {
  device?: Device
  engines?: Readonly<Record<ProviderId, Engine>>
  /** Holds the developer's overrides and npm's settings. */
  hostEnv?: NodeJS.ProcessEnv
}

export interface SetupTask {
  signal: AbortSignal
  onProgress(message: string): void
}

type Environment = EngineCommand['env']

/** Quorlin's own copies of the engines, in `installed-clis/<provider>/<version>/<target>`. */
export class CliInstallation {
  readonly #engineDir: string
  readonly #device: Device
  readonly #engines: Readonly<Record<ProviderId, Engine>>
  readonly #hostEnv: NodeJS.ProcessEnv
  #installing = false

  constructor(
    engineDir: string,
    { device = thisDevice(), engines = ENGINES, hostEnv = process.env }: CliInstallationOptions = {},
  ) {
    this.#engineDir = engineDir
    this.#device = device
    this.#engines = engines
    this.#hostEnv = hostEnv
  }

  has(provider: ProviderId): boolean {
    const { engine, helpers } = this.#layout(provider)
    return this.#overridden(provider) || [engine, ...helpers].every((file) => existsSync(file))
  }

  /** Whether an installation would help against this failure. */
  canRepair(provider: ProviderId, failure: unknown): boolean {
    const { codes } = this.#engines[provider]
    return !this.#overridden(provider) && hasErrorCode(failure, 'CLI_INTEGRITY', ...Object.values(codes))
  }

  async hasEarlierVersion(provider: ProviderId): Promise<boolean> {
    if (this.#overridden(provider)) return false
    const versions = await this.#otherVersions(provider)
    return versions.some((version) => existsSync(this.#layout(provider, version).engine))
  }

  /** The executable to run, once it has shown that it is the pinned release. */
  async resolve(provider: ProviderId, env: Environment, signal?: AbortSignal): Promise<string> {
    const executable =
      (await cliPathOverride(this.#engines[provider], this.#hostEnv)) ?? (await this.#installed(provider))
    await qualifyCli(this.#engines[provider], { executable, cwd: this.#engineDir, env }, signal)
    return executable
  }

  /** As `resolve`, but installs the pinned release when it is missing or damaged. */
  async ensure(provider: ProviderId, env: Environment, task: SetupTask): Promise<string> {
    task.signal.throwIfAborted()
    const engine = this.#engines[provider]
    try {
      return await this.resolve(provider, env, task.signal)
    } catch (error) {
      if (!this.canRepair(provider, error)) throw error
    }
    const download = engineDownload(engine, this.#device)
    if (this.#installing) throw userError('OPERATION_IN_PROGRESS', 'Another CLI installation is in progress.')
    this.#installing = true
    try {
      await this.#install(provider, download, env, task)
      await this.#removeOtherVersions(provider)
    } finally {
      this.#installing = false
    }
    task.onProgress(`${engine.name} installed for Quorlin. Your other CLI installations are unchanged.`)
    return realpath(this.#layout(provider).engine)
  }

  async #install(
    provider: ProviderId,
    release: EngineDownload,
    env: Environment,
    task: SetupTask,
  ): Promise<void> {
    const engine = this.#engines[provider]
    const { folder } = this.#layout(provider)
    const signal = AbortSignal.any([task.signal, AbortSignal.timeout(INSTALL_TIMEOUT_MS)])
    await using staging = await openStaging(folder)
    task.onProgress(`Downloading ${engine.name} ${release.version} for this device…`)
    const tarball = await downloadCliPackage(release, staging.path, { hostEnv: this.#hostEnv, signal })
    task.onProgress(`Verifying ${engine.name}…`)
    await unpackCliPackage(release, tarball, staging.path, signal)
    const executable = join(staging.path, release.engine)
    await qualifyCli(engine, { executable, cwd: this.#engineDir, env }, task.signal)
    // The engine goes last: an installation that is cut off here does not count as one.
    for (const file of [...release.helpers, release.engine]) {
      await rename(join(staging.path, file), join(folder, file))
    }
  }

  async #installed(provider: ProviderId): Promise<string> {
    const { name, codes } = this.#engines[provider]
    const { engine, helpers } = this.#layout(provider)
    if (!existsSync(engine)) throw userError(codes.notFound, `${name} is not installed for Quorlin yet.`)
    const [executable, ...others] = await Promise.all(
      [engine, ...helpers].map((file) => resolveNativeExecutable(file, this.#device.platform)),
    )
    if (executable && others.every(Boolean)) return executable
    throw userError('CLI_INTEGRITY', `Quorlin's ${name} installation is damaged. Install it again.`)
  }

  async #removeOtherVersions(provider: ProviderId): Promise<void> {
    const versions = await this.#otherVersions(provider)
    // What can't be removed only takes up room, and the next installation tries again.
    await Promise.allSettled(
      versions.map((version) =>
        rm(join(this.#providerDir(provider), version), { recursive: true, force: true }),
      ),
    )
  }

  async #otherVersions(provider: ProviderId): Promise<string[]> {
    const folder = this.#providerDir(provider)
    const names = existsSync(folder) ? await readdir(folder) : []
    return names.filter((name) => !name.startsWith('.') && name !== this.#engines[provider].release.version)
  }

  #overridden(provider: ProviderId): boolean {
    return Boolean(this.#hostEnv[this.#engines[provider].pathVariable])
  }

  #providerDir(provider: ProviderId): string {
    return join(this.#engineDir, 'installed-clis', provider)
  }

  #layout(provider: ProviderId, version?: string) {
    const { release } = this.#engines[provider]
    const target = engineTarget(release, this.#device)
    const folder = join(this.#providerDir(provider), version ?? release.version, target)
    const { engine, helpers } = engineFiles(release, this.#device)
    return { folder, engine: join(folder, engine), helpers: helpers.map((name) => join(folder, name)) }
  }
}

/** A temporary folder beside the installed files, so that they can be replaced by renaming. */
async function openStaging(folder: string) {
  const remove = (path: string) => rm(path, { recursive: true, force: true, maxRetries: 3 })
  await mkdir(folder, { recursive: true, mode: 0o700 })
  const abandoned = (await readdir(folder)).filter((name) => name.startsWith(STAGING_PREFIX))
  for (const name of abandoned) await remove(join(folder, name))
  const path = await mkdtemp(join(folder, STAGING_PREFIX))
  return {
    path,
    async [Symbol.asyncDispose]() {
      await remove(path)
      // Both are empty only after a failed first installation; otherwise `rmdir` refuses, as it should.
      for (const parent of [folder, dirname(folder)]) await rmdir(parent).catch(() => {})
    },
  }
}
