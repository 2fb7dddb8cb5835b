import { mkdirSync } from 'node:fs'
import { resolve } from 'node:path'
import { configureMicrosandbox, importMicrosandboxSdk } from '../sandbox/sandbox-library.ts'
import { applicationResourceRoots, type RuntimeLocations, runtimePlaces } from './runtime-places.ts'
import { createRuntimeSetup, type LocalRuntimeSetup } from './runtime-setup.ts'

export interface SetupOptions extends RuntimeLocations {
  arch?: string
  setupRuntime?: typeof createRuntimeSetup
}

export function createSetup(options: SetupOptions): LocalRuntimeSetup {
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

/** What `prepareAhead` has begun, until the first app to open takes it over. Null where it has failed. */
let begunSetup: Promise<LocalRuntimeSetup | null> | null = null

/** Does ahead what the first app to open would wait for. After a failure, that app tries again and tells. */
export function prepareAhead(locations: RuntimeLocations): void {
  begunSetup = prepareSetup(locations).catch(() => null)
}

async function prepareSetup(options: SetupOptions): Promise<LocalRuntimeSetup> {
  const setup = createSetup(options)
  const { msbHome, runtimeRoot } = runtimePlaces(options)
  configureMicrosandbox({ assets: setup.assets, msbHome, controlledRoot: runtimeRoot })
  // The library starts the helper of the first guest. Whoever boots that guest hears of a failure.
  importMicrosandboxSdk().catch(() => {})
  await setup.prepare()
  return setup
}

export function takeBegunSetup(): Promise<LocalRuntimeSetup | null> | null {
  const taken = begunSetup
  begunSetup = null
  return taken
}
