import { spawnSync } from 'node:child_process'
import { findProgram, run, SetupFailure } from './programs.mjs'

/** Debian's packages, the programs by which each is recognised wherever it came from, and the oldest version that works. */
export const APPLICATION_PACKAGES = [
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

function isAtLeast(program, [major, minor]) {
  const { stdout } = spawnSync(program, ['--version'], { encoding: 'utf8', timeout: 30_000 })
  const found = /(\d+)\.(\d+)/.exec(stdout ?? '')
  return found !== null && (found[1] - major || found[2] - minor) >= 0
}

function isUsable({ programs, oldest }) {
  const program = programs.map(findProgram).find(Boolean)
  return program !== undefined && (!oldest || isAtLeast(program, oldest))
}

const describe = (packages) =>
  packages.map(({ name, oldest }) => (oldest ? `${name} (${oldest.join('.')} or later)` : name)).join(', ')

export const installAdvice = (names) =>
  `Quorlin needs a few of the system's packages. Install them, then start again:\n  sudo apt-get update && sudo apt-get install --no-install-recommends ${names.join(' ')}`

/** Installs what is missing or too old. Tells whether there was anything. */
export function installSystemPackages(wanted, isRoot = process.getuid?.() === 0) {
  const missing = wanted.filter((one) => !isUsable(one))
  if (missing.length === 0) return false
  const names = missing.map(({ name }) => name)
  if (!findProgram('apt-get')) {
    throw new SetupFailure(`Quorlin needs these programs, which this system lacks: ${describe(missing)}`)
  }
  if (!isRoot) {
    throw new SetupFailure(installAdvice(names))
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
  const tooOld = missing.filter((one) => !isUsable(one))
  if (tooOld.length > 0) {
    throw new SetupFailure(`Quorlin needs newer programs than this system offers: ${describe(tooOld)}`)
  }
  return true
}
