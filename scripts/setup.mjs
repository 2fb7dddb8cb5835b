// Plain JavaScript for the machine's own Node: it brings the packages, Node 26 among them, that all else needs.
import { spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import {
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { delimiter, dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'

const root = dirname(dirname(fileURLToPath(import.meta.url)))
const goal = process.argv[2] ?? 'start'

/** Debian's packages and the command by which each is recognised, wherever it came from. */
const systemPackages = [
  ['chromium', ['chromium', 'chromium-browser', 'google-chrome-stable']],
  ['libsecret-tools', ['secret-tool']],
  ['zenity', ['zenity']],
  ['xdg-utils', ['xdg-open']],
  ['libglib2.0-bin', ['gdbus']],
  ['python3', ['python3']],
  ['iproute2', ['ip']],
  ['bubblewrap', ['bwrap']],
  ['passt', ['pasta']],
  ['uidmap', ['newuidmap']],
  ['nftables', ['nft']],
  ['fuse2fs', ['fuse2fs']],
  ['e2fsprogs', ['mkfs.ext4']],
  ['mmdebstrap', ['mmdebstrap']],
  ['zstd', ['zstd']],
]

/** What only tests and measurements start: a display, a keyring and a bus of their own. */
const testPackages = [
  ['xvfb', ['Xvfb']],
  ['xdotool', ['xdotool']],
  ['gnome-keyring', ['gnome-keyring-daemon']],
  ['dbus', ['dbus-daemon']],
  ['procps', ['ps']],
  ['imagemagick', ['import']],
]

function fail(message) {
  console.error(message)
  process.exit(1)
}

function onPath(command) {
  const folders = [...(process.env.PATH ?? '').split(delimiter), '/usr/sbin', '/sbin']
  return folders.some((folder) => folder !== '' && existsSync(join(folder, command)))
}

function run(command, args, options = {}) {
  const result = spawnSync(command, args, { cwd: root, stdio: 'inherit', ...options })
  if (result.error) throw result.error
  return result.status === 0
}

function installNodePackages() {
  const lock = createHash('sha256')
    .update(readFileSync(join(root, 'package-lock.json')))
    .digest('hex')
  const stamp = join(root, 'node_modules', '.quorlin-lock')
  if (existsSync(stamp) && readFileSync(stamp, 'utf8') === lock) return
  console.log('Installing the npm packages…')
  if (
    !run('npm', [
      'ci',
      '--include=dev',
      '--include=optional',
      '--no-audit',
      '--no-fund',
      '--no-update-notifier',
    ])
  ) {
    fail('The npm packages could not be installed. The reason stands above.')
  }
  writeFileSync(stamp, lock)
}

/** A fixed place for Node 26, so that a shell can `exec` it and signals reach the application itself. */
function linkNode() {
  const link = join(root, 'dist', 'node')
  const target = `../node_modules/node-${process.platform}-${process.arch}/bin/node`
  if (!existsSync(join(root, 'dist', target))) {
    fail(`Quorlin has no Node for ${process.platform} on ${process.arch}.`)
  }
  if (existsSync(link)) return
  mkdirSync(dirname(link), { recursive: true })
  rmSync(link, { force: true })
  symlinkSync(target, link)
}

function installSystemPackages() {
  const wanted = goal === 'test' || goal === 'bench' ? [...systemPackages, ...testPackages] : systemPackages
  const missing = wanted.filter(([, commands]) => !commands.some(onPath)).map(([name]) => name)
  if (missing.length === 0) return
  if (!onPath('apt-get')) fail(`Quorlin needs these programs, which this system lacks: ${missing.join(', ')}`)
  if (process.getuid?.() !== 0) {
    fail(
      `Quorlin needs a few of the system's packages. Install them, then start again:\n  sudo apt-get install --no-install-recommends ${missing.join(' ')}`,
    )
  }
  console.log(`Installing the system's packages: ${missing.join(', ')}…`)
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' }
  const stdio = ['ignore', 'ignore', 'inherit']
  const install = ['install', '-y', '--no-install-recommends', ...missing]
  if (!run('apt-get', install, { env, stdio: 'ignore' })) {
    run('apt-get', ['update'], { env, stdio })
    if (!run('apt-get', install, { env, stdio })) fail('The system’s packages could not be installed.')
  }
}

/** Changes whenever a source file does: size and time of each, read in a few milliseconds. */
function sourceSignature() {
  const hash = createHash('sha256')
  const visit = (path) => {
    const state = lstatSync(path)
    if (!state.isDirectory()) {
      hash.update(`${path}\0${state.size}\0${state.mtimeMs}\n`)
      return
    }
    for (const name of readdirSync(path).sort()) {
      if (name !== 'node_modules' && name !== 'dist') visit(join(path, name))
    }
  }
  for (const name of [
    'package.json',
    'package-lock.json',
    'host',
    'runtime',
    'platform',
    'shell',
    'scripts',
    'workspace-template',
    'design-packs',
  ]) {
    if (existsSync(join(root, name))) visit(join(root, name))
  }
  return hash.digest('hex')
}

function buildApplication() {
  const stamp = join(root, 'dist', '.built')
  const signature = sourceSignature()
  if (existsSync(stamp) && readFileSync(stamp, 'utf8') === signature) return
  rmSync(stamp, { force: true })
  const build = ['--disable-warning=ExperimentalWarning', join('scripts', 'build.ts')]
  if (!run(join(root, 'dist', 'node'), build)) {
    fail('Quorlin could not be built. The reason stands above.')
  }
  writeFileSync(stamp, signature)
}

function requireDisplay() {
  if (process.platform === 'linux' && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY) {
    fail('Quorlin opens a window, and this session has no display.')
  }
}

try {
  if (goal === 'start' || goal === 'dev') requireDisplay()
  installNodePackages()
  linkNode()
  installSystemPackages()
  buildApplication()
} catch (error) {
  fail(`The set-up failed: ${error instanceof Error ? error.message : error}`)
}
