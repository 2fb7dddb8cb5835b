import { relative, resolve } from 'node:path'
import { run } from 'node:test'
import { spec } from 'node:test/reporters'
import { parseArgs } from 'node:util'
import { isTest, projectFiles, root, within } from './project-files.ts'

/** Runs every test of the project, or those in the files and folders that are named. */

/** These take minutes. They start first, in this order, so that the run doesn't end with one of them alone. */
const SLOW = ['tests/journey', 'tests', 'shell/page.test.ts', 'host/workspaces/kernel', 'host/runtime/disks']
const turnOf = (file: string) => [...SLOW.map((path) => within(file, path)), true].indexOf(true)

const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: { 'test-name-pattern': { type: 'string', multiple: true } },
})
const wanted = positionals
  .map((path) => relative(root, resolve(process.env.INIT_CWD ?? '', path)))
  .filter(Boolean)

const tests = projectFiles().filter(isTest)
const empty = wanted.find((path) => !tests.some((file) => within(file, path)))
if (empty) {
  console.error(`There is no test in ${empty}.`)
  process.exit(1)
}
const files = tests
  .filter((file) => wanted.length === 0 || wanted.some((path) => within(file, path)))
  .sort((one, other) => turnOf(one) - turnOf(other))

// Only the run's own summary can make it a success.
process.exitCode = 1
run({
  cwd: root,
  files,
  concurrency: true,
  // Also counts the wait for room for an installation, which a second run beside this one makes long.
  timeout: 30 * 60_000,
  // A file that leaves a server open never ends, whatever its tests' limit. This ends it and names it.
  signal: AbortSignal.timeout(60 * 60_000),
  execArgv: ['--disable-warning=ExperimentalWarning'],
  testNamePatterns: values['test-name-pattern'],
})
  // The report comes file by file and has the reasons at its end. A run that is cut short would never tell them.
  .on('test:complete', ({ name, file, details: { error } }) => {
    if (error) console.error(`Failed in ${relative(root, file ?? '')}: ${name}\n`, error.cause ?? error)
  })
  .on('test:summary', ({ file, success }) => {
    if (file === undefined && success) process.exitCode = 0
  })
  .compose(spec)
  .pipe(process.stdout)
