import { mkdirSync } from 'node:fs'
import { resolve } from 'node:path'
import { configureMicrosandbox, importMicrosandboxSdk } from '../sandbox/sandbox-library.ts'
import { applicationResourceRoots, type RuntimeLocations, runtimePlaces } from './runtime-places.ts'
import { createRuntimeSetup, type LocalRuntimeSetup } from './runtime-setup.ts'

export interface SetupOptions extends RuntimeLocations {
  arch?: string
  setupRuntime?: typeof createRuntimeSetup
}

/** One for the process, as the sandbox library is: whether apps can run here is the same for each of them. */
let localSetup: LocalRuntimeSetup | null = null

export function getLocalSetup(options: SetupOptions): LocalRuntimeSetup {
  localSetup ??= createSetup(options)
  return localSetup
}

function createSetup(options: SetupOptions): LocalRuntimeSetup {
  const { packaged, arch = process.arch, setupRuntime = createRuntimeSetup } = options
  const { msbHome, runtimeRoot, trustedRoots } = runtimePlaces(options)
  mkdirSync(msbHome, { recursive: true, mode: 0o700 })
  const archive = packaged ? undefined : process.env.QUORLIN_GUEST_IMAGE_ARCHIVE
  return setupRuntime({
    packaged,
    trustedRoots,
    guestImageDir: applicationResourceRoots(options).guestImageDir,
    runtimeRoot,
    msbHome,
    platformSlug: arch === 'arm64' ? 'linux-arm64' : 'linux-amd64',
    imageCacheDir: options.paths.imagesDir,
    imageArchivePath: archive ? resolve(archive) : undefined,
  })
}

/** Does ahead what the first app to open would wait for. After a failure, that app tries again and tells. */
export async function prepareAhead(locations: RuntimeLocations): Promise<void> {
  try {
    const setup = getLocalSetup(locations)
    const { msbHome, runtimeRoot } = runtimePlaces(locations)
    configureMicrosandbox({ assets: setup.assets, msbHome, controlledRoot: runtimeRoot })
    // The library starts the helper of the first guest. Whoever boots that guest hears of a failure.
    importMicrosandboxSdk().catch(() => {})
    await setup.becomeReady()
  } catch {
    // The first app tells.
  }
}
