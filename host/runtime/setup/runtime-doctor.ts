/*
 * Runs a fixed series of checks on the platform, packaged assets, storage, virtualization, helper
 * and guest image, and turns them into one report. A single `Report` goes through the check
 * functions, which add their results to it while its state can only get worse. An unsupported
 * platform or unusable assets end the run early, because what follows depends on them; otherwise
 * it goes on, so that one run can name several problems. The order matters, since the helper check
 * looks at the state that the earlier ones left.
 */
import { constants, type StatsFs } from 'node:fs'
import { access, mkdir, statfs } from 'node:fs/promises'
import { isAbsolute, join } from 'node:path'
import { errorMessage, hasErrorCode } from '../../core/coded-error.ts'
import type { RuntimeDoctorReport } from '../../core/records/runtime-records.ts'
import { runProgram, runReport } from '../../core/run-program.ts'
import {
  hashSandboxAssets,
  MICROSANDBOX_PLATFORM_ASSETS,
  MICROSANDBOX_VERSION,
  resolveMicrosandboxAssets,
  type SandboxAssets,
} from '../sandbox/sandbox-assets.ts'
import { configureMicrosandbox, microsandboxProcessEnv } from '../sandbox/sandbox-library.ts'
import { verifyGuestImage } from './guest-image.ts'
import { type RuntimeFailure, remediationFor } from './runtime-remediation.ts'
import { probeVirtualization } from './virtualization-probe.ts'

/**
 * 2 GiB, used when the caller gives no `minimumDiskBytes`.
 */
export const MINIMUM_DISK_BYTES = 2 * 1024 ** 3
const HELPER_TIMEOUT_MS = 30_000
/**
 * The word boundaries keep a longer number from passing: with 0.7.8 pinned, `0.7.80` does not
 * match. The escaping makes the dots match only dots.
 */
const PINNED_VERSION = new RegExp(`\\b${RegExp.escape(MICROSANDBOX_VERSION)}\\b`)

type ReportState = RuntimeDoctorReport['state']
/** From best to worst. */
const SEVERITY: ReportState[] = ['ready', 'image-missing', 'unavailable', 'corrupt', 'unsupported']

/**
 * A platform without an entry here gets 'virtualization-unavailable' in `runRuntimeDoctor`.
 */
const VIRTUALIZATION_FAILURES: Record<string, RuntimeFailure> = {
  darwin: 'virtualization-macos',
  linux: 'virtualization-linux-kvm',
  win32: 'virtualization-windows-whp',
}

export interface RuntimeDoctorOptions {
  trustedRoots: readonly string[]
  runtimeRoot: string
  /**
   * Without it, `runRuntimeDoctor` uses the folder `microsandbox-home` under `runtimeRoot`.
   */
  msbHome?: string
  imageManifestPath: string
  imageArchivePath?: string
  imageArchiveSha256?: string
  minimumDiskBytes?: number
  platform?: string
  arch?: string
  now?: () => Date
  resolveAssets?: typeof resolveMicrosandboxAssets
  verifyImage?: typeof verifyGuestImage
  configureEnvironment?: typeof configureMicrosandbox
  spawnImpl?: typeof runProgram
  statfsImpl?: (path: string) => Promise<Pick<StatsFs, 'bavail' | 'bfree' | 'bsize'>>
  virtualizationProbe?: typeof probeVirtualization
}

/**
 * Keeps the checks in the order in which they ran, together with the worst state met so far. It
 * starts as 'ready', so a run without a failure needs no further step.
 */
class Report {
  readonly checks: RuntimeDoctorReport['checks'] = []
  state: ReportState = 'ready'

  pass(id: string, summary: string, detail: unknown = null): void {
    this.checks.push({ id, status: 'pass', summary, detail })
  }

  fail(id: string, state: ReportState, failure: RuntimeFailure, summary: string, detail?: unknown): void {
    // The remediation takes only text: a string stays as it is, a missing detail becomes null, and
    // an object such as the disk figures becomes JSON.
    const text = typeof detail === 'string' || !detail ? (detail ?? null) : JSON.stringify(detail)
    this.checks.push({
      id,
      status: 'fail',
      summary,
      detail: text,
      remediation: remediationFor(failure, text as string | null),
    })
    // A milder failure is still listed but leaves the state alone: 'image-missing' after 'corrupt'
    // has index 1 against 3, so the report stays 'corrupt'.
    if (SEVERITY.indexOf(state) > SEVERITY.indexOf(this.state)) this.state = state
  }
}

/** Decides whether this computer can run apps. A check that fails is part of the answer, never an error. */
export async function runRuntimeDoctor(options: RuntimeDoctorOptions): Promise<RuntimeDoctorReport> {
  const { platform = process.platform, arch = process.arch, now = () => new Date() } = options
  const key = `${platform}-${arch}`
  const report = new Report()
  // Reads the state at the moment of the call, so it must come after the last check. The early
  // returns pass nothing and get null for `runtime` and `image`.
  const finish = (found: Partial<Pick<RuntimeDoctorReport, 'runtime' | 'image'>> = {}) => ({
    state: report.state,
    ready: report.state === 'ready',
    checkedAt: now().toISOString(),
    platform: { os: platform, arch, key },
    runtime: found.runtime ?? null,
    image: found.image ?? null,
    checks: report.checks,
  })

  if (!Object.hasOwn(MICROSANDBOX_PLATFORM_ASSETS, key)) {
    report.fail('platform', 'unsupported', 'unsupported', `Unsupported secure runtime platform: ${key}`)
    return finish()
  }
  report.pass('platform', `Supported secure runtime platform: ${key}`)

  const found = await checkAssets(report, options)
  // `checkAssets` has already reported why, and without the assets there is no helper path to go
  // on with.
  if (!found) return finish()
  const { assets, assetDigests } = found
  const runtime = { version: assets.version, packageName: assets.packageName, assetDigests }
  if (assets.version === MICROSANDBOX_VERSION) {
    report.pass('runtime-version', `Runtime version ${MICROSANDBOX_VERSION} is pinned`)
  } else {
    const detail = `Expected ${MICROSANDBOX_VERSION}, found ${assets.version}`
    // This does not end the run, but the state 'corrupt' keeps `checkHelper` from starting the
    // native doctor.
    report.fail('runtime-version', 'corrupt', 'runtime-corrupt', 'Packaged runtime version mismatch', detail)
  }

  const msbHome = options.msbHome ?? join(options.runtimeRoot, 'microsandbox-home')
  await checkStorage(report, options, assets, msbHome)
  const virtualizationFailure = VIRTUALIZATION_FAILURES[platform] ?? 'virtualization-unavailable'
  await checkVirtualization(report, options, virtualizationFailure)
  await checkHelper(report, options, assets, msbHome, virtualizationFailure)
  // The argument is evaluated first, so the image check has been counted before `finish` reads the
  // state.
  return finish({ runtime, image: await checkImage(report, options) })
}

/**
 * Finds and hashes the packaged files. It returns null instead of throwing, after adding the
 * failed check itself.
 */
async function checkAssets(report: Report, options: RuntimeDoctorOptions) {
  const { resolveAssets = resolveMicrosandboxAssets, trustedRoots, platform, arch } = options
  try {
    const assets = resolveAssets({ trustedRoots, platform, arch })
    const assetDigests = await hashSandboxAssets(assets)
    const { addon: addonSha256, helper: helperSha256, firmware: firmwareSha256 } = assetDigests
    report.pass('packaged-assets', `Packaged Microsandbox ${assets.version} assets are present`, {
      packageName: assets.packageName,
      addonSha256,
      helperSha256,
      firmwareSha256,
    })
    return { assets, assetDigests }
  } catch (error) {
    const id = 'packaged-assets'
    const detail = errorMessage(error)
    // Files that are there but wrong make the runtime 'corrupt' and call for a replacement; any
    // other error, such as missing files, only makes it 'unavailable'.
    if (hasErrorCode(error, 'ASSETS_CORRUPT', 'ASSETS_UNTRUSTED')) {
      const summary = 'Packaged secure runtime assets failed validation'
      report.fail(id, 'corrupt', 'runtime-corrupt', summary, detail)
    } else {
      const summary = 'Packaged secure runtime assets are unavailable'
      report.fail(id, 'unavailable', 'runtime-missing', summary, detail)
    }
    return null
  }
}

async function checkStorage(
  report: Report,
  options: RuntimeDoctorOptions,
  assets: SandboxAssets,
  msbHome: string,
): Promise<void> {
  const { runtimeRoot, configureEnvironment = configureMicrosandbox, statfsImpl = statfs } = options
  const id = 'runtime-storage'
  try {
    if (!isAbsolute(runtimeRoot)) throw new Error('Runtime root must be an absolute path')
    // The mode applies just to folders created here. One that exists keeps its permissions, which
    // is why access is tested next.
    await mkdir(runtimeRoot, { recursive: true, mode: 0o700 })
    await access(runtimeRoot, constants.R_OK | constants.W_OK | constants.X_OK)
    configureEnvironment({ assets, msbHome, controlledRoot: runtimeRoot })
    // `bavail` counts the blocks that a user without special rights may fill. With 1.5 * 1024 ** 2
    // blocks of 1024 bytes, 1.5 GiB are free, which falls short of the default 2 GiB.
    const { bavail, bfree, bsize } = await statfsImpl(runtimeRoot)
    const space = {
      freeBytes: (bavail ?? bfree) * bsize,
      requiredBytes: options.minimumDiskBytes ?? MINIMUM_DISK_BYTES,
    }
    if (space.freeBytes >= space.requiredBytes) {
      report.pass(id, 'Secure runtime storage is writable', space)
    } else {
      const summary = 'Secure runtime storage does not have enough free space'
      report.fail(id, 'unavailable', 'disk-space', summary, space)
    }
  } catch (error) {
    // Reached for a relative root, a folder that can't be made or used, a refused configuration
    // and an unreadable file system alike; the detail tells them apart.
    const summary = 'Secure runtime storage is unavailable'
    report.fail(id, 'unavailable', 'runtime-path', summary, errorMessage(error))
  }
}

/**
 * A probe that throws counts as much as one that finds nothing: both give 'unavailable' with the
 * same remediation, and only the summary differs.
 */
async function checkVirtualization(
  report: Report,
  { virtualizationProbe = probeVirtualization, platform, arch, spawnImpl }: RuntimeDoctorOptions,
  failure: RuntimeFailure,
): Promise<void> {
  const id = 'virtualization'
  try {
    const { available, detail } = await virtualizationProbe({ platform, arch, spawnImpl })
    if (available) report.pass(id, 'Hardware virtualization is available', detail)
    else report.fail(id, 'unavailable', failure, 'Hardware virtualization is unavailable', detail)
  } catch (error) {
    const summary = 'Could not verify hardware virtualization'
    report.fail(id, 'unavailable', failure, summary, errorMessage(error))
  }
}

/**
 * Asks the packaged helper for its version and then lets it examine the host. `spawnImpl` has to
 * hand back a failed start in `error`, because a rejection is not caught here.
 */
async function checkHelper(
  report: Report,
  { spawnImpl = runProgram }: RuntimeDoctorOptions,
  assets: SandboxAssets,
  msbHome: string,
  failure: RuntimeFailure,
): Promise<void> {
  const run = (word: string) =>
    spawnImpl(assets.helperPath, [word], {
      timeoutMs: HELPER_TIMEOUT_MS,
      env: microsandboxProcessEnv({ assets, msbHome }),
    })

  const version = await run('--version')
  // Both streams are searched, so it does not matter on which one the helper prints its version.
  const said = `${version.stdout}\n${version.stderr}`
  if (!version.error && version.status === 0 && PINNED_VERSION.test(said)) {
    report.pass('helper-version', `Packaged helper reports version ${MICROSANDBOX_VERSION}`)
  } else {
    const summary = 'Packaged secure runtime helper failed its version check'
    report.fail('helper-version', 'corrupt', 'runtime-corrupt', summary, runReport(version))
  }

  // Looks at the whole report, not just at the check above: a package version that differs from
  // the pinned one also ends here. A helper that failed validation is not asked to start anything.
  if (report.state === 'corrupt') return
  const examination = await run('doctor')
  if (!examination.error && examination.status === 0) {
    const summary = 'The packaged runtime native doctor passed'
    report.pass('native-doctor', summary, examination.stdout.trim() || null)
  } else {
    const summary = 'The packaged runtime could not initialize on this host'
    // A helper of the right version that can't start points to the host, hence the virtualization
    // failure of this platform and not 'runtime-corrupt'.
    report.fail('native-doctor', 'unavailable', failure, summary, runReport(examination))
  }
}

async function checkImage(
  report: Report,
  options: RuntimeDoctorOptions,
): Promise<RuntimeDoctorReport['image']> {
  const { verifyImage = verifyGuestImage, arch = process.arch } = options
  const id = 'guest-image'
  try {
    const { platform, reference, manifestDigest, archiveSha256, archiveBytes } = await verifyImage({
      manifestPath: options.imageManifestPath,
      archivePath: options.imageArchivePath,
      archiveSha256: options.imageArchiveSha256,
      expectedPlatform: `linux/${arch === 'x64' ? 'amd64' : arch}`,
    })
    const pinned = { reference, manifestDigest, archiveSha256, archiveBytes }
    report.pass(id, 'Pinned guest image passed digest verification', pinned)
    return { platform, ...pinned }
  } catch (error) {
    const detail = errorMessage(error)
    // Only a missing image can be cured by installing it. Whatever else goes wrong, an unreadable
    // manifest included, counts as 'corrupt'.
    if (hasErrorCode(error, 'IMAGE_MISSING')) {
      report.fail(id, 'image-missing', 'image-missing', 'Pinned guest image is not installed', detail)
    } else {
      report.fail(id, 'corrupt', 'image-corrupt', 'Pinned guest image failed verification', detail)
    }
    return null
  }
}
