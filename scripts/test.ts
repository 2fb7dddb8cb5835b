import { relative, resolve } from 'node:path'
import { isTest, projectFiles, root, within } from './project-files.ts'

/** Runs every test of the project, or those in the files and folders that are named. Flags go to Node's runner. */

const words = process.argv.slice(2)
const flags = words.filter((word) => word.startsWith('--'))
const wanted = words
  .filter((word) => !flags.includes(word))
  .map((path) => relative(root, resolve(process.env.INIT_CWD ?? '', path)))
  .filter(Boolean)

const tests = projectFiles().filter(isTest)
const empty = wanted.find((path) => !tests.some((file) => within(file, path)))
if (empty) {
  console.error(`There is no test in ${empty}.`)
  process.exit(1)
}
const files = tests.filter((file) => wanted.length === 0 || wanted.some((path) => within(file, path)))

process.chdir(root)
const runner = ['--disable-warning=ExperimentalWarning', '--test', '--test-timeout=600000']
process.execve?.(process.execPath, [process.execPath, ...runner, ...flags, ...files], process.env)
