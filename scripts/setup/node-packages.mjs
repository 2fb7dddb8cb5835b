import { spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { existsSync, mkdirSync, readFileSync, rmSync, symlinkSync } from 'node:fs'
import { delimiter, dirname, join } from 'node:path'
import { npmEnvironment, root, SetupFailure } from './programs.mjs'
import { onceFor } from './stamp.mjs'

const FINISHED = join(root, 'node_modules', '.quorlin-lock')
const FLAGS = ['--include=dev', '--include=optional', '--no-audit', '--no-fund', '--no-update-notifier']
const NO_NETWORK = /ENOTFOUND|EAI_AGAIN|ENETUNREACH|ENETDOWN|EHOSTUNREACH|ECONNREFUSED|TIMEOUT|ETIMEDOUT/
/** A newer npm waits for minutes where packets vanish. */
const PING_MS = 10_000

export function installNodePackages() {
  const lock = createHash('sha256')
    .update(readFileSync(join(root, 'package-lock.json')))
    .digest('hex')
  onceFor(FINISHED, lock, () => {
    console.log('Installing the npm packages…')
    // An install tries each of 400 packages again and again before it says that there is no network.
    const ping = npm({ timeout: PING_MS }, 'ping', '--fetch-retries=0', '--fetch-timeout=5000')
    const offline = ping.status !== 0 && (ping.signal !== null || NO_NETWORK.test(ping.stderr))
    const { status, stderr } = npm({}, 'ci', ...FLAGS, ...(offline ? ['--offline'] : []))
    if (status === 0) return
    if (offline) {
      throw new SetupFailure(
        'There is no network, or npm’s registry can’t be reached. Check your connection, then start again.',
      )
    }
    throw new SetupFailure(`${stderr}\nThe npm packages could not be installed. The reason stands above.`)
  })
  linkNode()
}

function npm(options, ...words) {
  // There lies our own Node, which may lack its library still.
  const folders = process.env.PATH.split(delimiter).filter((folder) => !folder.endsWith('node_modules/.bin'))
  // An interrupted npm goes on for minutes and then clears away what it has installed, and by then also what the next
  // set-up has: it must end with this process.
  const result = spawnSync('setpriv', ['--pdeathsig', 'KILL', 'npm', ...words], {
    cwd: root,
    env: { ...npmEnvironment(), PATH: folders.join(delimiter) },
    stdio: ['inherit', 'inherit', 'pipe'],
    maxBuffer: Number.POSITIVE_INFINITY,
    encoding: 'utf8',
    ...options,
  })
  if (result.error && result.error.code !== 'ETIMEDOUT') throw result.error
  return result
}

/** A fixed place for Node 26, so that a shell can `exec` it and signals reach the application itself. */
function linkNode() {
  const link = join(root, 'dist', 'node')
  const name = `node-${process.platform}-${process.arch}`
  const target = `../node_modules/${name}/bin/node`
  if (!existsSync(join(root, 'dist', target))) {
    // An install succeeds without an optional package that couldn't be fetched. The next start must try again.
    rmSync(FINISHED)
    const { optionalDependencies } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8'))
    throw new SetupFailure(
      name in optionalDependencies
        ? 'Quorlin’s own Node could not be fetched. Check your connection, then start again.'
        : `Quorlin has no Node for ${process.platform} on ${process.arch}.`,
    )
  }
  if (existsSync(link)) return
  mkdirSync(dirname(link), { recursive: true })
  rmSync(link, { force: true })
  symlinkSync(target, link)
}
