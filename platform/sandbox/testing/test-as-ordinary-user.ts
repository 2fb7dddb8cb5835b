import { execFileSync, spawnSync } from 'node:child_process'
import { chmodSync } from 'node:fs'
import { test } from 'node:test'

/** Runs the test file once more as a user without rights, when the one who runs it is root. */
export function testAsOrdinaryUser(file: string): void {
  if (process.getuid!() !== 0) return
  test('the same as an ordinary user', () => {
    using user = makeUser()
    // Node's test runner tells its children by this variable that they report to it.
    const { NODE_TEST_CONTEXT: _, ...env } = process.env
    const { status, stdout } = spawnSync(process.execPath, ['--test', file], {
      uid: user.uid,
      gid: user.gid,
      cwd: user.home,
      env: { PATH: env.PATH, HOME: user.home },
      encoding: 'utf8',
    })
    if (status !== 0) throw new Error(stdout)
  })
}

interface TestUser extends Disposable {
  uid: number
  gid: number
  home: string
}

function makeUser(): TestUser {
  // What udev gives to everybody on a person's computer.
  for (const device of ['/dev/fuse', '/dev/net/tun']) chmodSync(device, 0o666)
  const name = `sandbox-${process.pid}`
  execFileSync('useradd', ['--create-home', name])
  const id = (flag: string) => Number(execFileSync('id', [flag, name]))
  return {
    uid: id('-u'),
    gid: id('-g'),
    home: `/home/${name}`,
    [Symbol.dispose]: () => execFileSync('userdel', ['--force', '--remove', name], { stdio: 'ignore' }),
  }
}
