/*
 * Builds what is out of date in `dist/`. Each part lists the files it is made from; their hash is
 * compared with the one stored under `dist/.parts` at its last complete build. The parts that
 * differ are built side by side, together with the guest image, which is asked for on every run.
 * The licences are written once all of that is done. If a part is out of date while the
 * application runs from this folder, nothing is touched.
 */
import { execFile } from 'node:child_process'
import { createHash } from 'node:crypto'
import { copyFile, cp, mkdir, readdir, readFile, rename, rm, stat, writeFile } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { promisify } from 'node:util'
import { build as bundle } from 'rolldown'
import { explainFailure } from '../host/core/environment-fault.ts'
import { IROH_LIBRARY_NAME, installedIrohLibrary } from '../host/mesh/transport/iroh-binding.ts'
import { placeGuestImage } from '../platform/guest-image/build.ts'
import { writeSandboxPackages } from '../platform/sandbox/package.ts'
import { writeLicences } from './licences.ts'
import { GENERATED, SetupFailure } from './setup/programs.mjs'
import { isRunning } from './setup/running-application.mjs'
import { placeStarterPackages } from './starter-packages.ts'

/** Builds the installed application into `dist/`, each part only when something that it is made from has changed. */

const run = promisify(execFile)
const root = dirname(import.meta.dirname)
const dist = join(root, 'dist')

/** Not bundled: it reads its WebAssembly from its own folder. */
const IMAGE_LIBRARY = '@silvia-odwyer/photon-node'
/** The main process reads these as text, and has them run in the guest or in a page. */
const SCRIPT_TEXTS = ['assistant/tools/web/fetch-program.js', 'assistant/preview/page-script.js']

/** What the agent's documentation skill is made from at every start. */
const DOCUMENTATION = ['builtin-skills', 'website/src/content/docs']

/**
 * What a part is made from decides alone whether it is built again: a file that `build` reads but
 * `inputs` leaves out can change unnoticed.
 */
interface Part {
  name: string
  /** Files and folders below the root that it is made from. */
  inputs: string[]
  build: () => Promise<unknown>
}

/**
 * Copies beside the target first, so that a copy that fails halfway leaves the old folder as it
 * was. The process id keeps two builds from sharing a staged folder, and the rename stays within
 * one parent folder.
 */
async function replaceFolder(source: string, target: string, without: string[] = []): Promise<void> {
  const staged = `${target}.${process.pid}`
  await rm(staged, { recursive: true, force: true })
  await cp(source, staged, {
    recursive: true,
    // Compares whole paths, so only entries directly in `source` are left out:
    // `workspace-template/dist` is skipped, `workspace-template/src/dist` would be copied.
    filter: (path) => !without.some((name) => path === join(source, name)),
  })
  await rm(target, { recursive: true, force: true })
  await rename(staged, target)
}

/**
 * An import of this module reads everything that it exports, and two of its getters load Node's whole web client.
 * The application would wait for that at every start. Here stands what it uses.
 */
const plainHttp = {
  name: 'plain-http',
  // The leading `\0` is the bundlers' mark for a module without a file, which keeps other plugins
  // off it. `null` leaves every other id to the usual resolution.
  resolveId: (id: string) => (id === 'node:http' ? '\0node:http' : null),
  load: (id: string) => (id === '\0node:http' ? PLAIN_HTTP : null),
}
/**
 * Fetches the module without an import statement. Something else that the host wants to import by
 * name from `node:http` has to be added to this list.
 */
const PLAIN_HTTP = `const http = process.getBuiltinModule('node:http')
export const { Agent, createServer, get, request } = http
export default http`

/**
 * Several bundles are written to the same folder at the same time, so the chunks carry the
 * bundle's name as well: those of the main one begin with `application-`. A package in `external`
 * stays an import and must be found beside the bundle at run time.
 */
function bundleHost(entry: string, name: string, external: string[] = []): Promise<unknown> {
  return bundle({
    input: join(root, 'host', entry),
    platform: 'node',
    external,
    plugins: [plainHttp],
    output: {
      dir: join(dist, 'host'),
      entryFileNames: `${name}.mjs`,
      format: 'esm',
      // One letter of another alphabet doubles the memory that the whole text takes.
      charset: 'ascii',
      comments: { jsdoc: false },
      chunkFileNames: `${name}-[name].mjs`,
      sourcemap: true,
    },
  })
}

/**
 * The names also serve as file names for the stamps ('the page' becomes `the-page`), so they must
 * differ. All outdated parts build at once: none may count on what another writes.
 */
const parts: Part[] = [
  {
    name: 'the shared data modules',
    inputs: ['runtime', 'tsconfig.json'],
    build: async () => {
      const target = join(dist, 'runtime', 'app-sync')
      // The compiler does not remove the output of a source that is gone. Only this subfolder is
      // emptied, because other parts keep their results beside it in `dist/runtime`.
      await rm(target, { recursive: true, force: true })
      await run(join(root, 'node_modules', '.bin', 'tsc'), ['-p', join(root, 'runtime', 'app-sync')])
      await cp(join(root, 'runtime', 'app-sync', 'package.json'), join(target, 'package.json'))
    },
  },
  {
    name: 'the app template',
    inputs: ['workspace-template'],
    build: async () => {
      const template = join(root, 'workspace-template')
      await replaceFolder(template, join(dist, 'starter'), ['node_modules', 'dist'])
      await replaceFolder(template, join(dist, 'workspace-template'), ['node_modules', 'dist'])
    },
  },
  {
    name: 'the packages of a new app',
    inputs: [
      'workspace-template/package.json',
      'workspace-template/package-lock.json',
      'scripts/starter-packages.ts',
    ],
    build: () =>
      placeStarterPackages(
        join(root, 'workspace-template'),
        join(dist, 'runtime', 'starter-packages.tar.zst'),
      ),
  },
  {
    name: 'the design packs',
    inputs: ['design-packs'],
    build: () => replaceFolder(join(root, 'design-packs'), join(dist, 'design-packs')),
  },
  {
    name: 'the documentation',
    inputs: DOCUMENTATION,
    build: () =>
      Promise.all(DOCUMENTATION.map((folder) => replaceFolder(join(root, folder), join(dist, folder)))),
  },
  {
    name: 'the identity',
    inputs: ['scripts/build.ts'],
    // Not the product's own id: a build from the sources may be pointed at other services.
    build: async () => {
      // No other part is sure to have made the folder by now.
      await mkdir(dist, { recursive: true })
      await writeFile(join(dist, 'quorlin-identity.json'), '{ "appId": "tech.vesk.quorlin.source" }\n')
      await writeFile(join(dist, 'quorlin-update.json'), '{ "schema": 1, "enabled": false }\n')
    },
  },
  {
    name: 'the page',
    inputs: [
      'shell',
      'host/core/environment-fault.ts',
      'host/core/ipc/channels.ts',
      'host/core/records',
      'runtime/app-sync/protocol/invite-code.mts',
      'package-lock.json',
    ],
    // Runs on the Node in `dist/`, which has to be there already. Vite does not empty a folder
    // outside its own root unless told to, hence `--emptyOutDir`.
    build: () =>
      run(
        join(dist, 'node'),
        [
          join(root, 'node_modules', 'vite', 'bin', 'vite.js'),
          'build',
          '--logLevel',
          'warn',
          '--emptyOutDir',
          // Another build may write to another folder meanwhile.
          '--bypass-lock',
          '--outDir',
          join(dist, 'shell', 'dist'),
        ],
        { cwd: join(root, 'shell') },
      ),
  },
  {
    name: 'the sandbox',
    inputs: ['library', 'helper', 'guest', 'package.ts'].map((name) => `platform/sandbox/${name}`),
    build: () => writeSandboxPackages(join(dist, 'sandbox')),
  },
  {
    name: 'the main process',
    inputs: ['host', 'platform/desktop', 'runtime', 'package.json', 'package-lock.json', 'scripts/build.ts'],
    build: async () => {
      const target = join(dist, 'host')
      await rm(target, { recursive: true, force: true })
      await mkdir(target, { recursive: true })
      // The folder is emptied first, and then everything is written into it side by side. The
      // image library is left out of its worker's bundle and copied to `node_modules` here, where
      // the import finds it. The script texts lose their folders on the way, so their file names
      // must differ.
      await Promise.all([
        copyFile(join(root, 'host', 'app', 'installed.mjs'), join(target, 'main.mjs')),
        bundleHost('app/main.ts', 'application'),
        bundleHost('app/watchdog/main-watchdog.ts', 'main-watchdog'),
        bundleHost('core/files/tree-worker.ts', 'tree-worker'),
        bundleHost('runtime/source/source-worker.ts', 'source-worker'),
        bundleHost('connections/bridge/frame-worker.ts', 'frame-worker'),
        bundleHost('collaboration/shapes/shape-worker.ts', 'shape-worker'),
        bundleHost('recovery/backups/chunk-worker.ts', 'chunk-worker'),
        bundleHost('assistant/conversations/conversation-worker.ts', 'conversation-worker'),
        bundleHost('assistant/tools/images/image-worker.ts', 'image-worker', [IMAGE_LIBRARY]),
        cp(join(root, 'node_modules', IMAGE_LIBRARY), join(target, 'node_modules', IMAGE_LIBRARY), {
          recursive: true,
        }),
        ...installedIrohLibrary().map((path) => copyFile(path, join(target, IROH_LIBRARY_NAME))),
        ...SCRIPT_TEXTS.map((path) => copyFile(join(root, 'host', path), join(target, basename(path)))),
        bundleHost('assistant/engines/claude/claude-sdk-entry.ts', 'claude-sdk'),
      ])
    },
  },
]

async function describe(path: string, hash: ReturnType<typeof createHash>): Promise<void> {
  const state = await stat(path)
  if (!state.isDirectory()) {
    // The zero byte separates the path from the content. The path is absolute, so moving the whole
    // repository makes every part out of date.
    hash.update(`${path}\0`).update(await readFile(path))
    return
  }
  // Sorted and awaited one by one: the hash depends on the order, and the file system promises
  // none.
  for (const name of (await readdir(path)).sort()) {
    // Tests and generated entries do not count, so a change to them builds nothing anew.
    if (!GENERATED.has(name) && !name.includes('.test.')) await describe(join(path, name), hash)
  }
}

async function signatureOf({ inputs }: Part): Promise<string> {
  const hash = createHash('sha256')
  for (const input of inputs) await describe(join(root, input), hash)
  return hash.digest('hex')
}

interface OutdatedPart extends Part {
  stamp: string
  signature: string
}

async function findOutdated(): Promise<OutdatedPart[]> {
  const found = await Promise.all(
    parts.map(async (part) => {
      const stamp = join(dist, '.parts', part.name.replaceAll(' ', '-'))
      const signature = await signatureOf(part)
      // A missing stamp reads as an empty text, which equals no hash, so the part is built.
      const isBuilt = (await readFile(stamp, 'utf8').catch(() => '')) === signature
      return isBuilt ? [] : [{ ...part, stamp, signature }]
    }),
  )
  return found.flat()
}

async function bringUpToDate({ name, build, stamp, signature }: OutdatedPart): Promise<void> {
  console.log(`Building ${name}…`)
  // The stamp goes before the build and comes back after it, so a build that fails or is
  // interrupted is done again next time. The signature dates from before the build: a source
  // edited meanwhile no longer matches it and is built on the next run.
  await rm(stamp, { force: true })
  await build()
  await mkdir(dirname(stamp), { recursive: true })
  await writeFile(stamp, signature)
}

const outdated = await findOutdated()
if (outdated.length > 0 && isRunning()) {
  // It goes on reading its page, its workers and the sandbox's parts there.
  console.error('Quorlin is running from this folder. Quit it, then try again.')
  process.exit(1)
}
try {
  // The first failure ends the wait for all. Parts cut short by the exit below have no stamp yet;
  // those that had finished keep theirs.
  await Promise.all([
    ...outdated.map(bringUpToDate),
    placeGuestImage(join(dist, 'runtime', 'guest-image'), (line) => console.log(line)),
  ])
  await writeLicences()
} catch (error) {
  // A full disk or a lost network needs no stack trace.
  const advice = error instanceof SetupFailure ? error.message : explainFailure(error, null)
  // A failure that nobody can explain keeps its stack trace.
  if (!advice) throw error
  console.error(advice)
  process.exit(1)
}
