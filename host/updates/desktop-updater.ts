/*
 * Decides at startup whether this installation can update itself and builds the update service
 * accordingly. `platformUpdater` reads the packaged update config, asks `updateDisabledReason`,
 * and returns either that reason or the working set of installer, provider and download store.
 * `createDesktopUpdater` turns a failure on that path into a disabled updater, so the caller gets
 * a service in both cases.
 */
import { readFileSync } from 'node:fs'
import { release } from 'node:os'
import { join } from 'node:path'
import type { DesktopApplication } from '../../platform/desktop/desktop.ts'
import { UNFIT_INSTALLATION, updateDisabledReason } from './feed/disabled-reason.ts'
import { DownloadStore } from './feed/download-store.ts'
import { SignedUpdateProvider } from './feed/signed-update-provider.ts'
import { DISABLED_UPDATES, UPDATE_CONFIG_FILE, validateUpdateConfig } from './feed/update-config.ts'
import { runningAppImage } from './installers/app-image-updater.ts'
import { chooseInstaller, type NativeInstallers } from './installers/choose-installer.ts'
import { createUpdateService, type UpdateService, type UpdateServiceOptions } from './update-service.ts'

export interface DesktopUpdaterOptions extends Pick<UpdateServiceOptions, 'lifecycle' | 'emit' | 'diagnose'> {
  application: DesktopApplication
  dataRoot: string
  environment: NodeJS.ProcessEnv
  native?: NativeInstallers
}

function platformUpdater({
  application,
  environment,
  native,
}: DesktopUpdaterOptions): UpdateServiceOptions['updater'] {
  const { packaged, platform, paths, version } = application
  // An unpackaged run does not read the config file. In a packaged one, a missing or invalid file
  // throws here and is caught in `createDesktopUpdater`.
  const config = packaged
    ? validateUpdateConfig(JSON.parse(readFileSync(join(paths.resources, UPDATE_CONFIG_FILE), 'utf8')))
    : DISABLED_UPDATES
  const osVersion = release()
  const customRoot = environment.QUORLIN_CUSTOM_DATA_ROOT === '1'
  const disabledReason = updateDisabledReason(config, {
    packaged,
    customRoot,
    platform,
    arch: process.arch,
    osVersion,
    environment,
  })
  // `updateDisabledReason` already gives a reason when the config is disabled; testing `enabled`
  // again narrows the type to the enabled config that the code below needs.
  if (disabledReason || !config.enabled) return { disabledReason: disabledReason ?? UNFIT_INSTALLATION }
  const rolloutDrawPath = join(paths.data, 'update-rollout-draw')
  // `appImage` comes after the spread, so the value found in the environment wins over one passed
  // in `native`.
  return {
    installer: chooseInstaller(config, application, {
      ...native,
      appImage: runningAppImage(platform, environment),
    }),
    provider: new SignedUpdateProvider({ config, currentVersion: version, osVersion, rolloutDrawPath }),
    downloads: new DownloadStore(config, paths.data),
  }
}

/** Never fails: an installation that can't update itself gets a service that says why. */
export function createDesktopUpdater(options: DesktopUpdaterOptions): UpdateService {
  const { application, dataRoot, lifecycle, emit, diagnose } = options
  let updater: UpdateServiceOptions['updater']
  try {
    // `platformUpdater` is synchronous, so this `try` sees everything it throws. Made asynchronous
    // without an `await` here, its errors would slip past.
    updater = platformUpdater(options)
  } catch (error) {
    diagnose(error)
    updater = { disabledReason: UNFIT_INSTALLATION }
  }
  const preferencesPath = join(dataRoot, 'desktop-update-preferences.json')
  return createUpdateService({
    updater,
    currentVersion: application.version,
    preferencesPath,
    lifecycle,
    emit,
    diagnose,
  })
}
