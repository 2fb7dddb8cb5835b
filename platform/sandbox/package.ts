/*
 * Turns the TypeScript sources beside it into two npm packages, the library and its Linux platform
 * part, and writes them to a folder. All contents are built in memory first, so their hash can
 * tell whether the folder is already current. Run directly, it writes to `dist/sandbox`; other
 * code can call it with a folder and an architecture.
 */
import { createHash } from 'node:crypto'
import { chmod, mkdir, readdir, readFile, rename, rm, writeFile } from 'node:fs/promises'
import { stripTypeScriptTypes } from 'node:module'
import { basename, dirname, join } from 'node:path'

const SANDBOX_VERSION = '0.7.8'

const SOURCES = import.meta.dirname
const STAMP = '.sources'

/**
 * Writes the library and its platform package into a folder of their own, if they aren't there as they are now.
 *
 * The folder lies outside of every `node_modules`: unrelated packages on npm have these names.
 */
export async function writeSandboxPackages(folder: string, arch: string = process.arch): Promise<void> {
  const files = await packageFiles(arch)
  // The map is spread because `JSON.stringify` turns a Map itself into `{}`. Paths count too, so
  // another architecture gives another stamp.
  const stamp = createHash('sha256')
    .update(JSON.stringify([...files]))
    .digest('hex')
  if ((await readFile(join(folder, STAMP), 'utf8').catch(() => '')) === stamp) return

  // A sibling of the target, so that the final rename stays within one file system. The process id
  // keeps writers that run at once out of each other's way.
  const staged = `${folder}.${process.pid}`
  await rm(staged, { recursive: true, force: true })
  for (const [path, content] of files) {
    const target = join(staged, path)
    await mkdir(dirname(target), { recursive: true })
    await writeFile(target, content)
    if (basename(dirname(path)) === 'bin') await chmod(target, 0o755)
  }
  await writeFile(join(staged, STAMP), stamp)
  await rm(folder, { recursive: true, force: true })
  await rename(staged, folder)
}

async function packageFiles(arch: string): Promise<Map<string, string>> {
  const suffix = `linux-${arch}-gnu`
  const library = 'microsandbox'
  const platform = `${library}-${suffix}`
  const files = new Map<string, string>()
  const add = async (target: string, source: string) => {
    const text = await readFile(join(SOURCES, source), 'utf8')
    files.set(target.replace(/\.ts$/, '.js'), source.endsWith('.ts') ? toJavaScript(text) : text)
  }

  const shared = { version: SANDBOX_VERSION, private: true, type: 'module' }
  const libraryPackage = {
    name: library,
    ...shared,
    main: 'index.js',
    optionalDependencies: { [platform]: SANDBOX_VERSION },
  }
  const platformPackage = { name: platform, ...shared, os: ['linux'], cpu: [arch] }
  files.set(`${library}/package.json`, JSON.stringify(libraryPackage, null, 2))
  files.set(`${platform}/package.json`, JSON.stringify(platformPackage, null, 2))

  for (const name of await readdir(join(SOURCES, 'library'))) {
    if (name.endsWith('.test.ts')) continue
    // The guest link goes to the platform package under the architecture's name, for x64 as
    // `microsandbox.linux-x64-gnu.js`.
    const target = name === 'guest-link.ts' ? `${platform}/${library}.${suffix}.ts` : `${library}/${name}`
    await add(target, `library/${name}`)
  }
  await add(`${platform}/bin/msb`, 'helper/msb')
  for (const name of await readdir(join(SOURCES, 'helper'))) {
    if (name.endsWith('.py')) await add(`${platform}/lib/msb/${name}`, `helper/${name}`)
  }
  // The host expects a virtual machine's firmware under this name. Here it is the agent, pid 1 of every guest.
  await add(`${platform}/lib/libkrunfw.so.5.6.1`, 'guest/agent.py')
  return files
}

function toJavaScript(source: string): string {
  // Imports must follow the renamed files: `from './a.ts'` becomes `from './a.js'`. Only relative
  // paths in single quotes match.
  return stripTypeScriptTypes(source).replace(/(from '\.[^']*)\.ts'/g, "$1.js'")
}

if (import.meta.main) await writeSandboxPackages(join(SOURCES, '../../dist/sandbox'))
