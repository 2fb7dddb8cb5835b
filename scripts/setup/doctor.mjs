import { spawnSync } from 'node:child_process'
import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { root } from './programs.mjs'

const PASSED = join(root, 'dist', '.doctor-passed')
const HELPER = join(root, 'dist', 'sandbox', `microsandbox-linux-${process.arch}-gnu`, 'bin', 'msb')

export const doctorHasPassed = () => existsSync(PASSED)

/** Has the sandbox's helper start a trial guest. Returns why this computer can't run apps, with the remedy, or null. */
export function runDoctor() {
  rmSync(PASSED, { force: true })
  const home = mkdtempSync(join(tmpdir(), 'quorlin-doctor-'))
  const { status, stderr, error } = spawnSync(HELPER, ['doctor'], {
    env: { ...process.env, MSB_HOME: home, PATH: `${process.env.PATH}:/usr/sbin:/sbin` },
    encoding: 'utf8',
    timeout: 60_000,
  })
  rmSync(home, { recursive: true, force: true })
  if (status !== 0) return `This computer can't run apps. ${stderr?.trim() || error?.message || ''}`
  writeFileSync(PASSED, '')
  return null
}
