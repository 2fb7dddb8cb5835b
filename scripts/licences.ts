import { glob, readdir, readFile, writeFile } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import { IROH_PACKAGE } from '../host/mesh/transport/iroh-binding.ts'
import { root } from './project-files.ts'

const dist = join(root, 'dist')
const host = join(dist, 'host')
export const LICENCES = join(dist, 'THIRD-PARTY-LICENSES.txt')

const INTRODUCTION = `Quorlin contains these works of others, each under the licence that follows its name.
The Linux system that apps run in and the packages of new apps bring their licences along.
`

/** Works whose licence text lies in no shipped package, by the file that has it. */
const KEPT_TEXTS: Record<string, string[]> = {
  'shell/fonts/LICENSE': ['Inter, the typeface'],
  'scripts/licences/apache-2.0.txt': [
    IROH_PACKAGE,
    'The preset data of tweakcn',
    'The style sheet of @carbon/react, Copyright 2015 IBM Corp.',
  ],
  'scripts/licences/lobehub.txt': ['@lobehub/icons-static-svg'],
  'scripts/licences/shadcn.txt': ['The components of shadcn/ui, which those of a new app follow'],
  // Among the packed packages of new apps, these alone bring no text along.
  'scripts/licences/napi-rs.txt': ['@napi-rs/wasm-runtime'],
  'scripts/licences/wasm-util.txt': ['@tybys/wasm-util'],
  'node_modules/rolldown/LICENSE': [`@rolldown/binding-linux-${process.arch}-gnu`],
  'node_modules/tailwindcss/LICENSE': ['@tailwindcss/oxide-wasm32-wasi'],
  [`node_modules/node-${process.platform}-${process.arch}/LICENSE`]: [
    'Node.js, also in the Linux system that apps run in',
  ],
}

/** What Vite's `build.license` writes of each package. */
interface ShippedPackage {
  name: string
  version: string
  text?: string
}

/** Puts the licences of all that the built application contains of others into one file beside it. */
export async function writeLicences(): Promise<void> {
  const kept = await Promise.all(
    Object.entries(KEPT_TEXTS).map(async ([file, names]) => {
      const text = await readFile(join(root, file), 'utf8')
      return names.map((name) => ({ name, text }))
    }),
  )
  const works = kept.flat()
  const keptNames = new Set(works.map(({ name }) => name))
  for (const { name, version, text } of await shippedPackages()) {
    if (text) works.push({ name: `${name} ${version}`, text })
    else if (!keptNames.has(name))
      throw new Error(`${name} has no licence text. Name one in scripts/licences.ts.`)
  }
  works.sort((one, other) => (one.name < other.name ? -1 : 1))
  const sections = [...Map.groupBy(works, ({ text }) => text.trim())].map(
    ([text, covered]) => `${covered.map(({ name }) => name).join('\n')}\n\n${text}\n`,
  )
  await writeFile(LICENCES, [INTRODUCTION, ...sections].join(`\n${'='.repeat(80)}\n\n`))
}

async function shippedPackages(): Promise<ShippedPackage[]> {
  // Vite lists what the page's scripts import, and not what its style sheet does.
  const others = ['tailwindcss', `node-${process.platform}-${process.arch}`]
  const folders = [...(await packagesOfHost()), ...others.map((name) => join(root, 'node_modules', name))]
  const ofPage = await readFile(join(dist, 'shell', 'dist', '.vite', 'licences.json'), 'utf8')
  return [...JSON.parse(ofPage), ...(await Promise.all(folders.map(readPackage)))]
}

/** The folders of the packages in the main process's bundles, whose source maps name every file, and beside them. */
async function packagesOfHost(): Promise<Set<string>> {
  const folders = new Set<string>()
  for await (const path of glob('node_modules/**/package.json', { cwd: host }))
    folders.add(join(host, dirname(path)))
  for await (const map of glob('*.map', { cwd: host })) {
    const { sources } = JSON.parse(await readFile(join(host, map), 'utf8'))
    for (const source of sources) {
      const folder = /^.*\/node_modules\/(?:@[^/]+\/)?[^/]+/.exec(resolve(host, source))?.[0]
      if (folder) folders.add(folder)
    }
  }
  return folders
}

async function readPackage(folder: string): Promise<ShippedPackage> {
  const { name, version } = JSON.parse(await readFile(join(folder, 'package.json'), 'utf8'))
  const file = (await readdir(folder)).find((entry) => /^(?:licen[cs]e|copying)/i.test(entry))
  return { name, version, text: file && (await readFile(join(folder, file), 'utf8')) }
}
