import { spawnSync } from 'node:child_process'
import { mkdtempDisposableSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { makeOrdinaryUser } from './ordinary-user.ts'

/** Runs the test file once more as a user without rights, when the one who runs it is root. */
export function testAsOrdinaryUser(file: string): void {
  if (process.getuid!() !== 0) return
  test('the same as an ordinary user', () => {
    using folder = mkdtempDisposableSync(join(tmpdir(), 'person-'))
    const { home, prefix } = makeOrdinaryUser(folder.path)
    const [program, ...words] = [...prefix, process.execPath, '--test', file]
    const { status, stdout, stderr } = spawnSync(program!, words, {
      cwd: home,
      env: { PATH: process.env.PATH, HOME: home },
      encoding: 'utf8',
      // The test runner's own time limit can't interrupt a synchronous call.
      timeout: 900_000,
    })
    if (status !== 0) throw new Error(stdout + stderr)
  })
}
