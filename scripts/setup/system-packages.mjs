import { spawnSync } from 'node:child_process'
import { join } from 'node:path'
import { findProgram, root, run, SetupFailure } from './programs.mjs'

/**
 * Debian's packages, the programs (or a library) by which each is recognised wherever it came from, and the oldest
 * version that works.
 */
export const APPLICATION_PACKAGES = [
  { name: 'libatomic1', programs: ['libatomic.so.1'] },
  { name: 'chromium', programs: ['chromium', 'chromium-browser', 'google-chrome-stable'], oldest: [150, 0] },
  { name: 'libsecret-tools', programs: ['secret-tool'] },
  { name: 'zenity', programs: ['zenity'] },
  { name: 'xdg-utils', programs: ['xdg-open'] },
  { name: 'libglib2.0-bin', programs: ['gdbus'] },
  { name: 'python3', programs: ['python3'] },
  { name: 'iproute2', programs: ['ip'] },
  { name: 'bubblewrap', programs: ['bwrap'], oldest: [0, 8] },
  { name: 'passt', programs: ['pasta'] },
  { name: 'uidmap', programs: ['newuidmap'] },
  { name: 'nftables', programs: ['nft'] },
  { name: 'fuse2fs', programs: ['fuse2fs'] },
  { name: 'e2fsprogs', programs: ['mkfs.ext4'] },
  { name: 'mmdebstrap', programs: ['mmdebstrap'], onlyToBuild: true },
  { name: 'zstd', programs: ['zstd'] },
  // The coding engines come through it.
  { name: 'npm', programs: ['npm'] },
]

/** What our own Node loads, and so every npm command needs. */
export const NODE_PACKAGES = APPLICATION_PACKAGES.filter(({ name }) => name === 'libatomic1')

/** What only tests and measurements start: a display, a keyring and a bus of their own. */
export const TEST_PACKAGES = [
  { name: 'xvfb', programs: ['Xvfb'] },
  { name: 'xdotool', programs: ['xdotool'] },
  { name: 'gnome-keyring', programs: ['gnome-keyring-daemon'] },
  { name: 'dbus', programs: ['dbus-daemon'] },
  { name: 'procps', programs: ['ps'] },
  { name: 'openssl', programs: ['openssl'] },
  { name: 'imagemagick', programs: ['import'] },
]

/** What the measurements compare with. */
export const BENCH_PACKAGES = [{ name: 'restic', programs: ['restic'] }]

/** The shell finds what is missing, since a packaged file must know before it can start Node. */
export const FIND_MISSING = join(root, 'scripts', 'setup', 'missing-packages.sh')

export const packageTable = (packages) =>
  packages
    .map(({ name, programs, oldest }) => [name, oldest?.join('.') ?? '-', ...programs].join(' '))
    .join('\n')

function findMissing(packages) {
  const input = `${packageTable(packages)}\n`
  const { stdout } = spawnSync('/bin/sh', [FIND_MISSING], { input, encoding: 'utf8' })
  const missing = stdout.split('\n').map((line) => line.split(' ')[0])
  return packages.filter(({ name }) => missing.includes(name))
}

const describe = (packages) =>
  packages.map(({ name, oldest }) => (oldest ? `${name} (${oldest.join('.')} or later)` : name)).join(', ')

/** The names follow. */
export const LACKING = 'Quorlin needs these programs, which this system lacks:'
export const INSTALL =
  "Quorlin needs a few of the system's packages. Install them, then start again:\n  sudo apt-get update && sudo apt-get install --no-install-recommends"

/** Installs what is missing or too old. Tells whether there was anything. */
export function installSystemPackages(wanted, isRoot = process.getuid?.() === 0) {
  const missing = findMissing(wanted)
  if (missing.length === 0) return false
  const names = missing.map(({ name }) => name)
  if (!findProgram('apt-get')) {
    throw new SetupFailure(`${LACKING} ${describe(missing)}`)
  }
  if (!isRoot) {
    throw new SetupFailure(`${INSTALL} ${names.join(' ')}`)
  }
  console.log(`Installing the system's packages: ${names.join(', ')}…`)
  const options = {
    env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
    stdio: ['ignore', 'ignore', 'inherit'],
  }
  // Apt fails at once where another run of it reads lists or downloads, as beside a second set-up on a new machine.
  const aptGet = (...words) => run('/usr/bin/flock', ['/var/lib/dpkg', 'apt-get', ...words], options)
  // The lists that a new machine comes with lack the security updates. One dead source fails the update, not the install.
  aptGet('update')
  if (!aptGet('install', '-y', '--no-install-recommends', '-o', 'DPkg::Lock::Timeout=300', ...names))
    throw new SetupFailure('The system’s packages could not be installed.')
  const tooOld = findMissing(missing)
  if (tooOld.length > 0) {
    throw new SetupFailure(`Quorlin needs newer programs than this system offers: ${describe(tooOld)}`)
  }
  return true
}
