import assert from 'node:assert/strict'
import { execFileSync, spawnSync } from 'node:child_process'
import { cpSync, mkdirSync, mkdtempDisposableSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { makeOrdinaryUser } from '../../platform/sandbox/testing/ordinary-user.ts'
import { root } from '../project-files.ts'

const SOURCES = ['scripts', 'package.json', 'package-lock.json', '.npmrc']

/** A new clone, as far as its packages, and the person that it is for. */
function newClone() {
  const folder = mkdtempDisposableSync(join(tmpdir(), 'first-start-'))
  const person = makeOrdinaryUser(folder.path)
  const clone = join(person.home, 'quorlin')
  mkdirSync(clone)
  for (const name of SOURCES) cpSync(join(root, name), join(clone, name), { recursive: true })
  function setUp(...nodeOptions: string[]): string {
    const command = [...person.prefix, process.execPath, ...nodeOptions, 'scripts/setup.mjs', 'tools']
    const { status, stderr } = spawnSync('unshare', ['--net', ...command], {
      cwd: clone,
      env: { PATH: process.env.PATH, HOME: person.home },
      encoding: 'utf8',
    })
    assert.equal(status, 1)
    return stderr
  }
  return { clone, person, setUp, [Symbol.dispose]: () => folder.remove() }
}

test('a first start that can’t succeed says what helps, and nothing else', {
  skip: process.getuid!() !== 0,
}, () => {
  using computer = newClone()
  const { clone, person, setUp } = computer
  const asNode16 = `data:text/javascript,Object.defineProperty(process,'versions',{value:{node:'16.20.2'}})`
  assert.match(setUp(`--import=${asNode16}`), /^Quorlin needs Node 18 or later .* Node 16\.20\.2\. .*\n$/)

  const advice = /^Some of Quorlin's files belong to another account.*\n {2}(sudo chown .*)\n$/
  const command = advice.exec(setUp())?.[1]
  assert.equal(command, `sudo chown -R $(id -u) '${clone}'`)
  execFileSync('chown', ['-R', String(person.id), clone])
  assert.match(setUp(), /^There is no network, .* start again\.\n$/)
})
