import { readdirSync, readFileSync, readlinkSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { root } from './programs.mjs'

const MAIN = join(root, 'dist', 'host', 'main.mjs')

/** Whether this person has started the application that lies in `dist/`. It goes on reading its files there. */
export function isRunning(main = MAIN) {
  return readdirSync('/proc').some((pid) => {
    try {
      const [, script = ''] = readFileSync(`/proc/${Number(pid)}/cmdline`, 'utf8').split('\0')
      return script.endsWith('main.mjs') && resolve(readlinkSync(`/proc/${pid}/cwd`), script) === main
    } catch {
      // No process, or one that has ended or is another person's.
      return false
    }
  })
}
