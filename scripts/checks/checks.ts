/*
 * Builds the table of checks that `scripts/check.ts` runs. Some start a program from
 * `node_modules/.bin` and pass on its output; the others go through `projectFiles` themselves.
 * Both kinds resolve with a list of findings, so the caller needs no difference between them.
 */
import { readFileSync } from 'node:fs'
import { delimiter, dirname, join } from 'node:path'
import { runProgram } from '../../host/core/run-program.ts'
import { isTest, projectFiles, root } from '../project-files.ts'
import { wrongImports } from './arrows.ts'

const MOST_FILES_IN_A_FOLDER = 25

/** Resolves with its findings; none means that it passed. */
type Check = () => Promise<string[]>

const tool =
  (name: string, ...args: string[]): Check =>
  async () => {
    // The folder of the running Node comes first, so a program that starts through `env node` gets
    // this same Node.
    const env = { ...process.env, PATH: [dirname(process.execPath), process.env.PATH].join(delimiter) }
    const program = join(root, 'node_modules', '.bin', name)
    const { status, stdout, stderr, error } = await runProgram(program, args, {
      cwd: root,
      env,
      timeoutMs: 500_000,
    })
    // The exit status alone decides: output with status 0 is dropped, which is why Biome is told
    // to fail on warnings.
    return status === 0 ? [] : [`${stdout}${stderr}${error ?? ''}`.slice(0, 20_000)]
  }

async function imports(): Promise<string[]> {
  return projectFiles()
    .filter((file) => /\.m?[jt]sx?$/.test(file))
    .flatMap((file) => wrongImports(file, readFileSync(join(root, file), 'utf8')))
}

async function folderSizes(): Promise<string[]> {
  const folders = Map.groupBy(
    projectFiles().filter((file) => !isTest(file)),
    (file) => dirname(file),
  )
  // Only files directly in a folder count towards it, not those in its subfolders. 25 pass, 26 are
  // a finding.
  return [...folders]
    .filter(([, files]) => files.length > MOST_FILES_IN_A_FOLDER)
    .map(([folder, files]) => `${folder} holds ${files.length} files beside its tests: give it rooms`)
}

export const checks: Record<string, Check> = {
  'format and lint': tool('biome', 'ci', '--error-on-warnings', '--colors=off'),
  'types of all that Node runs': tool('tsc', '-p', '.'),
  'types of the page': tool('tsc', '-p', 'shell'),
  'types of the sandbox’s Python': tool('pyright'),
  'imports follow the arrows': imports,
  'every folder can be taken in at a glance': folderSizes,
}
