import { spawnSync } from 'node:child_process'
import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { requireOwnFiles } from './own-files.mjs'
import { root, runScript, SetupFailure } from './programs.mjs'

const PASSED = join(root, 'dist', '.doctor-passed')
const HELPER = join(root, 'dist', 'sandbox', `microsandbox-linux-${process.arch}-gnu`, 'bin', 'msb')

export const CANNOT_RUN_APPS = "This computer can't run apps yet."

export const doctorHasPassed = () => existsSync(PASSED)

/**
 * Has the sandbox's helper start a trial guest, and fails with the remedy where none can run. It needs no guest image,
 * and what keeps a guest from running mostly keeps the image from being built, too.
 */
export function examineComputer() {
  requireOwnFiles()
  rmSync(PASSED, { force: true })
  if (!runScript('platform/sandbox/package.ts')) {
    throw new SetupFailure('The sandbox could not be put in place. The reason stands above.')
  }
  const home = mkdtempSync(join(tmpdir(), 'quorlin-doctor-'))
  const { status, stderr, error } = spawnSync(HELPER, ['doctor'], {
    env: { ...process.env, MSB_HOME: home },
    encoding: 'utf8',
    timeout: 60_000,
  })
  rmSync(home, { recursive: true, force: true })
  if (status !== 0) throw new SetupFailure(`${CANNOT_RUN_APPS} ${stderr?.trim() || error?.message || ''}`)
  writeFileSync(PASSED, '')
}
