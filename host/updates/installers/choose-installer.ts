/*
 * Picks the installer for the configured platform, after the installation has been compared with
 * the configuration. Every refusal is a throw, so a caller that gets an installer back has passed
 * all of the checks here. The native parts come in from outside, and a platform whose part is
 * absent is refused.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { parse } from 'yaml'
import type { DesktopApplication } from '../../../platform/desktop/desktop.ts'
import { check, requireUpdateRecord } from '../feed/update-checks.ts'
import type { EnabledUpdates } from '../feed/update-config.ts'
import { VerifiedAppImageUpdater } from './app-image-updater.ts'
import type { Installer } from './installer.ts'
import { installMacUpdate, type NativeUpdater } from './mac-updater.ts'
import { VerifiedNsisUpdater, type WindowsInstallation } from './nsis-updater.ts'

export const PACKAGED_UPDATER_FILE = 'app-update.yml'

/** What the other systems contribute. No desktop layer has these yet, so a build for them says that it can't update. */
export interface NativeInstallers {
  windows?: WindowsInstallation
  mac?: NativeUpdater
}

/** The installation must prove that it is the build which its configuration describes. */
function checkInstallation(config: EnabledUpdates, { name, paths }: DesktopApplication): void {
  const resource = (file: string) => readFileSync(join(paths.resources, file), 'utf8')
  const isWindows = config.platform === 'win32'
  check(
    !isWindows || resource('quorlin-installed') === config.appId,
    'Only installed NSIS builds support automatic updates',
  )
  check(name === config.productName, 'Packaged update identity mismatch')
  const { publisherName } = requireUpdateRecord(
    parse(resource(PACKAGED_UPDATER_FILE)),
    'Invalid packaged updater configuration',
  )
  check(
    !isWindows || isDeepStrictEqual(publisherName, config.publisherNames),
    'Windows publisher verification is missing or inconsistent',
  )
}

/** Throws when this installation can't be updated in place. */
export function chooseInstaller(
  config: EnabledUpdates,
  application: DesktopApplication,
  { appImage, windows, mac }: NativeInstallers & { appImage: string | null },
): Installer {
  checkInstallation(config, application)
  switch (config.platform) {
    case 'linux': {
      check(appImage, 'AppImage path is unavailable')
      const updater = new VerifiedAppImageUpdater(appImage, application)
      // Running this now makes an unsuitable image fail at the choice. The update service calls it
      // again before each restart, since conditions may have changed by then.
      updater.preflight()
      return updater
    }
    case 'win32':
      check(windows, 'Updater is unavailable')
      return new VerifiedNsisUpdater(windows, config.publisherNames ?? [], () => application.quit())
    case 'darwin':
      check(mac, 'Updater is unavailable')
      // Has neither `cleanUp` nor `preflight`, which are optional for the service.
      return { install: (candidate) => installMacUpdate(mac, candidate) }
  }
}
