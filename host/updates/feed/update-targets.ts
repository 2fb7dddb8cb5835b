/**
 * Holds the facts that differ by platform in one table: what a configuration may name, which file
 * gets installed and what the feed is called. The functions below only read it.
 */
export const UPDATE_CHANNELS = ['stable', 'beta'] as const
export const WINDOWS_11 = '10.0.22000'

/** Of a release's files, the one with the first extension is installed. */
export const UPDATE_TARGETS = {
  darwin: {
    architectures: ['arm64'],
    distributions: ['mac'],
    extensions: ['.zip', '.dmg'],
    feedSuffix: '-mac',
  },
  win32: {
    architectures: ['x64'],
    distributions: ['nsis', 'portable'],
    extensions: ['.exe'],
    feedSuffix: '',
  },
  linux: {
    architectures: ['x64', 'arm64'],
    distributions: ['appimage'],
    extensions: ['.AppImage'],
    feedSuffix: '-linux',
  },
} as const

export interface UpdateTarget {
  platform: keyof typeof UPDATE_TARGETS
  arch: 'x64' | 'arm64'
  channel: (typeof UPDATE_CHANNELS)[number]
}

export function installationExtension({ platform }: UpdateTarget): string {
  return UPDATE_TARGETS[platform].extensions[0]
}

/**
 * Stable on darwin gives latest-mac, and beta on Linux arm64 gives beta-linux-arm64. Builds
 * already installed keep asking for the name they compute, so a changed name cuts them off.
 */
export function updateFeedName({ platform, arch, channel }: UpdateTarget): string {
  const stem = (channel === 'stable' ? 'latest' : 'beta') + UPDATE_TARGETS[platform].feedSuffix
  return platform === 'linux' && arch === 'arm64' ? `${stem}-arm64` : stem
}

export const updateFeedFile = (target: UpdateTarget) => `${updateFeedName(target)}.signed.json`
