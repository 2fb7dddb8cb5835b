/*
 * Works out whether an installation may update itself and, if not, which sentence to show. The
 * checks run from the general to the particular and the first that applies wins, so their order
 * decides what a person reads when several apply.
 */
import coerce from 'semver/functions/coerce.js'
import lt from 'semver/functions/lt.js'
import { DOWNLOAD_SITE } from '../../core/maker-addresses.ts'
import type { UpdateConfiguration } from './update-config.ts'
import { WINDOWS_11 } from './update-targets.ts'

const DOWNLOAD_INSTEAD = `Download the latest version from ${DOWNLOAD_SITE}.`

export const UNFIT_INSTALLATION = `Automatic updates are unavailable for this installation. ${DOWNLOAD_INSTEAD}`

export interface RunningSystem {
  packaged: boolean
  customRoot: boolean
  platform: string
  arch: string
  osVersion: string
  environment: NodeJS.ProcessEnv
}

/** Why this installation does not update itself, for the person; null when it does. */
export function updateDisabledReason(config: UpdateConfiguration, system: RunningSystem): string | null {
  const { platform, environment } = system
  if (!system.packaged) return `Automatic updates are available in installed builds. ${DOWNLOAD_INSTEAD}`
  if (!config.enabled) return `Automatic updates are not enabled for this build. ${DOWNLOAD_INSTEAD}`
  if (config.platform !== platform || config.arch !== system.arch)
    return 'This build does not support automatic updates on this device.'
  // A version that `coerce` can't read becomes 0.0.0 and so counts as too old.
  if (platform === 'win32' && lt(coerce(system.osVersion) ?? '0.0.0', WINDOWS_11))
    return `Automatic updates need Windows 11. ${DOWNLOAD_INSTEAD}`
  if (system.customRoot) return 'Automatic updates are disabled for a custom data folder.'
  // Either variable marks a portable run, even if the config names another distribution.
  if (
    config.distribution === 'portable' ||
    environment.PORTABLE_EXECUTABLE_FILE ||
    environment.PORTABLE_EXECUTABLE_DIR
  ) {
    return `Portable Windows builds update manually. Download a new EXE from ${DOWNLOAD_SITE}.`
  }
  // On Linux only a running AppImage passes, and a Snap or Flatpak variable rules it out even when
  // `APPIMAGE` is set.
  if (platform === 'linux' && (!environment.APPIMAGE || environment.SNAP || environment.FLATPAK_ID)) {
    return `This installation requires a manual update from ${DOWNLOAD_SITE}.`
  }
  return null
}
