import { spawnSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { fileURLToPath } from 'node:url'

export const root = fileURLToPath(new URL('../..', import.meta.url))

/** Folders, at any depth, that hold nothing a person wrote. */
export const GENERATED = new Set(['.git', '.cache', 'node_modules', 'dist', '__pycache__'])

/** A failure whose message is all that the person needs to read. */
export class SetupFailure extends Error {}

export function findProgram(name) {
  const folders = [...(process.env.PATH ?? '').split(delimiter).filter(Boolean), '/usr/sbin', '/sbin']
  return folders.map((folder) => join(folder, name)).find((path) => existsSync(path))
}

/** Runs a program in the project's folder and tells whether it succeeded. */
export function run(command, args, options = {}) {
  const result = spawnSync(command, args, { cwd: root, stdio: 'inherit', ...options })
  if (result.error) throw result.error
  return result.status === 0
}

/**
 * The environment in which the machine's npm installs packages for our Node, whichever Node it runs on itself. An older
 * one, as in Debian, would leave out the native parts of packages without a word.
 */
export function npmEnvironment(environment = process.env) {
  const asOurNode = fileURLToPath(new URL('as-our-node.cjs', import.meta.url))
  // Quoted, since the project's folder may have a blank in its name.
  const options = `${environment.NODE_OPTIONS ?? ''} --require ${JSON.stringify(asOurNode)}`
  return { ...environment, NODE_OPTIONS: options }
}

/** Runs one of the project's TypeScript files, which the machine's own Node may be too old for. */
export function runScript(file) {
  return run(join(root, 'dist', 'node'), ['--disable-warning=ExperimentalWarning', file])
}
