import { spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { requireOwnFiles } from './own-files.mjs'
import { root, runScript, SetupFailure } from './programs.mjs'
import { isRunning } from './running-application.mjs'

const PASSED = join(root, 'dist', '.doctor-passed')
const HELPER = join(root, 'dist', 'sandbox', `microsandbox-linux-${process.arch}-gnu`, 'bin', 'msb')

export const CANNOT_RUN_APPS = "This computer can't run apps yet."

export const doctorHasPassed = () => existsSync(PASSED)

/** Where the application called `name` keeps its guests: a trial that passes there also counts for its window. */
export function guestsOf(name) {
  const { QUORLIN_DATA_DIR, QUORLIN_GLOBAL_ROOT, XDG_CONFIG_HOME } = process.env
  const usual = join(XDG_CONFIG_HOME || join(homedir(), '.config'), name)
  const data = QUORLIN_DATA_DIR?.trim() || QUORLIN_GLOBAL_ROOT?.trim() || usual
  return join(resolve(data), 'runtime', 'microsandbox-home')
}

/** Examines the computer for work that opens no person's apps. The trial guest lies among the temporary files. */
export function examineInPassing() {
  const home = mkdtempSync(join(tmpdir(), 'quorlin-doctor-'))
  try {
    examineComputer(home)
  } finally {
    rmSync(home, { recursive: true, force: true })
  }
}

/**
 * Has the sandbox's helper start a trial guest in `home`, and fails with the remedy where none can run. It needs no
 * guest image, and what keeps a guest from running mostly keeps the image from being built, too.
 */
export function examineComputer(home) {
  requireOwnFiles()
  rmSync(PASSED, { force: true })
  // A running application starts its guests with the sandbox that is there.
  if (!isRunning() && !runScript('platform/sandbox/package.ts')) {
    throw new SetupFailure('The sandbox could not be put in place. The reason stands above.')
  }
  try {
    mkdirSync(home, { recursive: true, mode: 0o700 })
  } catch {
    throw new SetupFailure(
      `Quorlin can't write to ${home}. The disk may be full or read-only, or the folder another account's.`,
    )
  }
  const { status, stderr, error } = spawnSync(HELPER, ['doctor'], {
    env: { ...process.env, MSB_HOME: home },
    encoding: 'utf8',
    timeout: 60_000,
  })
  if (status !== 0) throw new SetupFailure(`${CANNOT_RUN_APPS} ${stderr?.trim() || error?.message || ''}`)
  writeFileSync(PASSED, '')
}
