/*
 * Runs the current test file a second time inside fresh Linux namespaces and passes on its exit
 * status. The outer process only prepares: it tries whether namespaces can be made, furnishes a
 * temporary folder and fills the caches while it still has a network, then spawns the inner
 * process and waits. An environment variable tells the inner process where it is, and
 * `isInsideWorld` reads it. Where namespaces can't be made, the file is reported as skipped, or
 * fails in CI.
 */
import { type ChildProcess, spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { chmodSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { test } from 'node:test'
import { createAuthority } from './authority.ts'
import { fillPackageCache } from './package-cache.ts'
import { PROJECT_ROOT, PUBLIC_ADDRESS, WORLD_FOLDER } from './places.ts'
import { shareUnpackedImage, unpackImage } from './unpacked-image.ts'

const INSIDE = 'CLOSED_WORLD'
const NAMESPACES = ['--net', '--mount', '--pid', '--fork', '--kill-child', '--mount-proc']
/**
 * Whatever doesn't match stays outside, so results don't depend on the caller's shell. The anchors
 * matter: `TERM` passes, `TERMINFO` doesn't.
 */
const INHERITED = /^(CI|LANG|PATIENCE|TERM|TZ|NO_COLOR|FORCE_COLOR|NODE_OPTIONS|NODE_TEST_.*|QUORLIN_.*)$/

export function isInsideWorld(): boolean {
  return process.env[INSIDE] === '1'
}

/** Runs the main module again in a new world, with this process's output, and exits with its status. */
export async function runThisFileInside(packages: string[]): Promise<never> {
  const obstacle = findObstacle()
  if (obstacle) return skipThisFile(`The closed world can't be made here: ${obstacle}`)

  const folder = mkdtempSync(join(tmpdir(), 'quorlin-world-'))
  // Registered before the folder is furnished, so that a failure there removes it too. Exit
  // handlers can't wait, hence the synchronous removal.
  process.once('exit', () => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }))
  let world: ChildProcess | undefined
  // A signal's default action would skip the `exit` handler and leave the folder behind. Once the
  // world runs, `kill` returns a boolean, so `??` stops there and this process ends through the
  // wait below; before that, it exits at once.
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) {
    process.once(signal, () => world?.kill('SIGKILL') ?? process.exit(1))
  }
  await furnish(folder, packages)

  const setUp = [
    'sh',
    join(import.meta.dirname, 'set-up-namespaces.sh'),
    folder,
    PROJECT_ROOT,
    PUBLIC_ADDRESS,
  ]
  const command = [process.execPath, ...process.execArgv, ...process.argv.slice(1)]
  // `--pdeathsig` ends `unshare` even if this process is killed outright, and `--kill-child`
  // passes that on to the first process of the new PID namespace, with which all others in it end.
  world = spawn('setpriv', ['--pdeathsig', 'KILL', 'unshare', ...NAMESPACES, ...setUp, ...command], {
    env: environmentInside(),
    stdio: 'inherit',
  })
  // The status is null when a signal ended the world; that counts as a failure.
  const [status] = await once(world, 'exit')
  process.exit(status ?? 1)
}

function findObstacle(): string | null {
  const { status, stderr, error } = spawnSync('unshare', [...NAMESPACES, 'true'], { encoding: 'utf8' })
  return status === 0 ? null : (error?.message ?? `${stderr.trim()} (it takes root)`)
}

function skipThisFile(reason: string): Promise<never> {
  if (process.env.CI === 'true') throw new Error(reason)
  test(process.argv[1]!, { skip: reason })
  // The rest of the file must not run. Node would report the top-level `await` that never settles, so the process ends
  // itself once the skipped test is reported.
  process.once('beforeExit', () => setImmediate(() => process.exit(0)))
  return new Promise(() => {})
}

async function furnish(temporaryFolder: string, packages: string[]): Promise<void> {
  // `mkdtemp` lets only the owner in. Inside, this folder serves as /tmp, so it gets the usual
  // mode of one.
  chmodSync(temporaryFolder, 0o1777)
  const folder = join(temporaryFolder, 'world')
  mkdirSync(join(folder, 'home'), { recursive: true })
  writeFileSync(join(folder, 'hosts'), '127.0.0.1 localhost\n::1 localhost\n')
  writeFileSync(join(folder, 'resolv.conf'), `nameserver ${PUBLIC_ADDRESS}\n`)
  createAuthority(folder)
  shareUnpackedImage(join(folder, 'sandboxes', 'home'))
  await Promise.all([fillPackageCache(packages), unpackImage()])
}

function environmentInside(): NodeJS.ProcessEnv {
  const authority = join(WORLD_FOLDER, 'authority.pem')
  const programs = process.env
    .PATH!.split(delimiter)
    .filter((folder) => !folder.endsWith('node_modules/.bin'))
  // The fixed entries follow the inherited ones, so an outer QUORLIN_MSB_HOME, which the pattern
  // lets through, can't replace the world's own.
  return {
    ...Object.fromEntries(Object.entries(process.env).filter(([name]) => INHERITED.test(name))),
    [INSIDE]: '1',
    PATH: [...new Set([...programs, '/usr/sbin', '/sbin'])].join(delimiter),
    HOME: join(WORLD_FOLDER, 'home'),
    // Tests still find what the set-up has put there.
    XDG_CACHE_HOME: process.env.XDG_CACHE_HOME || join(process.env.HOME!, '.cache'),
    NODE_EXTRA_CA_CERTS: authority,
    SSL_CERT_FILE: authority,
    QUORLIN_MSB_HOME: join(WORLD_FOLDER, 'sandboxes', 'home'),
  }
}
