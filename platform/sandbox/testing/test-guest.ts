/*
 * Gives tests a working sandbox library in a temporary home, a small image built from scratch, and
 * the description of a sandbox that runs it. `openTestLibrary` writes the packages, points the
 * environment variables at them, loads the library, then builds the image archive and has the
 * helper load it. Disposal undoes this in a fixed order: guests first, then their files, then the
 * home. The variables belong to the whole process, so the home that was set up last is the one
 * they lead to. `loadTestLibrary` alone serves a process that joins a home already prepared.
 */
import { execFile } from 'node:child_process'
import { createHash } from 'node:crypto'
import { globSync, readdirSync, readFileSync } from 'node:fs'
import { lstat, mkdir, mkdtemp, readlink, rm, symlink, writeFile } from 'node:fs/promises'
import { createRequire } from 'node:module'
import { tmpdir } from 'node:os'
import { basename, dirname, join } from 'node:path'
import { promisify } from 'node:util'
import { gzipSync, zstdCompressSync } from 'node:zlib'
import { PATIENCE_MS } from '../../../tests/support/until.ts'
import { writeSandboxPackages } from '../package.ts'
import type { CreateSandbox, Mount, NetworkRule, SandboxLibrary } from '../sandbox.ts'
import { freePort } from './free-port.ts'

/**
 * Rejects when a program exits with an error, so the calls below need no check of the status.
 */
const run = promisify(execFile)

/**
 * `describeSandbox` asks for this tag with the pull policy `never`, so the image must have been
 * loaded into the home before a sandbox is created.
 */
export const IMAGE = 'quorlin/test-guest:1'

/** A library with a home and an image of its own. */
export interface TestLibrary extends AsyncDisposable {
  library: SandboxLibrary
  home: string
  helper: string
}

/**
 * The packages come first, because the helper and the library are both taken from them.
 */
export async function openTestLibrary(): Promise<TestLibrary> {
  const home = await mkdtemp(join(tmpdir(), 'sandbox-'))
  await writeSandboxPackages(join(home, 'packages'))
  const helper = findPackages(home)
  const library = await loadTestLibrary(home)
  await writeTestImage(join(home, 'image'))
  // The helper learns its home from `MSB_HOME`, which it inherits from this process.
  // `findPackages` must therefore have run before.
  await run(helper, ['load', '--input', join(home, 'image/archive.tar'), '--tag', IMAGE, '--quiet'])
  return {
    library,
    home,
    helper,
    async [Symbol.asyncDispose]() {
      // What ended a guest before its time stands here, and nothing in most runs.
      for (const log of globSync(join(home, 'logs/*.log'))) {
        const text = readFileSync(log, 'utf8')
        if (text) console.error(`${basename(log)}: ${text}`)
      }
      // Guests that a test left running still use their files, so they end before the layers go.
      for (const sandbox of (await library.Sandbox.list()).sandboxes)
        await sandbox.killWithTimeout(PATIENCE_MS)
      // Files of other guest users than the app's are not ours to remove.
      const theirs = readdirSync(home).filter((name) => name !== 'packages')
      // `packages` is left out because the helper that does this work lies in there itself. The
      // `rm` below takes it.
      await run(helper, ['layer', 'remove', ...theirs.map((name) => join(home, name))])
      // A helper that starts ahead just now still writes compiled files there.
      await rm(home, { recursive: true, force: true, maxRetries: 5 })
    },
  }
}

/** Sets the variables that lead to the packages in this home; returns the helper's path. */
function findPackages(home: string): string {
  // On an x64 machine this is `packages/microsandbox-linux-x64-gnu`.
  const platform = join(home, 'packages', `microsandbox-linux-${process.arch}-gnu`)
  process.env.MSB_HOME = home
  process.env.MSB_PATH = join(platform, 'bin/msb')
  process.env.MSB_BINDING_PATH = join(platform, `microsandbox.linux-${process.arch}-gnu.js`)
  return process.env.MSB_PATH
}

/**
 * Expects the packages to lie in `home` already, and loads them without building the image.
 */
export async function loadTestLibrary(home: string): Promise<SandboxLibrary> {
  const helper = findPackages(home)
  // An ES module has no `require` of its own, so one is made here to load the binding that the
  // variable names.
  createRequire(import.meta.url)(process.env.MSB_BINDING_PATH!)
  const library: SandboxLibrary = await import(join(home, 'packages/microsandbox/index.js'))
  // The helper is `<platform>/bin/msb`, so the path leads to `<platform>/lib/libkrunfw.so.5.6.1`.
  library.setRuntimeLibkrunfwPath(join(dirname(helper), '../lib/libkrunfw.so.5.6.1'))
  library.setDefaultBackend('local')
  return library
}

/**
 * The paths are relative, as they get joined to a layer's folder. `describeSandbox` names its user
 * `quorlin`, who has the id 10001 only through these lines.
 */
export const ACCOUNTS = {
  'etc/passwd': 'root:x:0:0::/root:/bin/sh\nquorlin:x:10001:10001::/home/quorlin:/bin/sh\n',
  'etc/group': 'root:x:0:\nquorlin:x:10001:\n',
}

/** Two layers of small files; the guest's programs are this machine's own, mounted read-only. */
async function writeTestImage(folder: string): Promise<void> {
  const blobs: { mediaType: string; digest: string; size: number }[] = []
  // Stores the content under its own SHA-256, as an image layout wants it, and returns the
  // descriptor by which the next level refers to it: layers and config go into the manifest, the
  // manifest into the index.
  const addBlob = async (content: Buffer, mediaType: string) => {
    const hex = createHash('sha256').update(content).digest('hex')
    await mkdir(join(folder, 'archive/blobs/sha256'), { recursive: true })
    await writeFile(join(folder, 'archive/blobs/sha256', hex), content)
    blobs.push({ mediaType, digest: `sha256:${hex}`, size: content.length })
    return blobs.at(-1)!
  }
  const addLayer = async (
    name: string,
    files: Record<string, string>,
    compress: (data: Buffer) => Buffer,
  ) => {
    for (const [path, content] of Object.entries(files)) {
      await mkdir(dirname(join(folder, name, path)), { recursive: true })
      await writeFile(join(folder, name, path), content)
    }
    // Many systems have `/bin` as a link to `usr/bin`. Such links are copied into the lower layer,
    // while `describeSandbox` mounts those paths that are real folders, so each path is covered by
    // one of the two. A path that the machine lacks is skipped in both.
    for (const path of ['bin', 'sbin', 'lib', 'lib64']) {
      const isLink = (await lstat(`/${path}`).catch(() => null))?.isSymbolicLink()
      if (isLink && name === 'lower') await symlink(await readlink(`/${path}`), join(folder, name, path))
    }
    // Owner and modes are set here, so that the layer doesn't depend on who runs the test or on
    // the umask: a plain file gets 644 and a folder 755.
    const tar = ['--create', '--owner=0', '--group=0', '--mode=u=rwX,go=rX', '-C', join(folder, name), '.']
    // The archive comes through standard output as raw bytes. Above 16 MiB the call would fail.
    const { stdout } = await run('tar', tar, { encoding: 'buffer', maxBuffer: 1 << 24 })
    return addBlob(compress(stdout), 'application/vnd.oci.image.layer.v1.tar')
  }
  // The lowest layer stands first. The upper one uses whiteouts: `.wh.deleted` removes
  // `opt/deleted`, and `.wh..wh..opq` hides all that lower layers have in `opt/old`, so `new`
  // remains there and `file` doesn't. Each layer is compressed in another way, which puts both
  // formats to use.
  const layers = [
    await addLayer('lower', { ...ACCOUNTS, 'opt/old/file': 'old', 'opt/deleted': 'x' }, gzipSync),
    await addLayer(
      'upper',
      { 'opt/.wh.deleted': '', 'opt/old/.wh..wh..opq': '', 'opt/old/new': 'new' },
      zstdCompressSync,
    ),
  ]
  // `describeSandbox` sets another `HOME`, so the value in a guest shows which of the two settings
  // won.
  const settings = { config: { Env: ['LANG=C.UTF-8', 'HOME=/nowhere'] } }
  const config = await addBlob(
    Buffer.from(JSON.stringify(settings)),
    'application/vnd.oci.image.config.v1+json',
  )
  const manifest = await addBlob(
    Buffer.from(JSON.stringify({ schemaVersion: 2, config, layers })),
    'application/vnd.oci.image.manifest.v1+json',
  )
  await writeFile(
    join(folder, 'archive/index.json'),
    JSON.stringify({ schemaVersion: 2, manifests: [manifest] }),
  )
  await run('tar', ['-cf', join(folder, 'archive.tar'), '-C', join(folder, 'archive'), 'index.json', 'blobs'])
}

const everyone = { kind: 'any' } as const
const anyPort: NetworkRule['ports'] = []

/** What the host asks for: its own services but name look-ups are closed, the rest is open. */
const RULES: NetworkRule[] = [
  {
    direction: 'egress',
    destination: { kind: 'group', group: 'host' },
    protocols: ['udp', 'tcp'],
    ports: [{ start: 53, end: 53 }],
    action: 'allow',
  },
  {
    direction: 'egress',
    destination: everyone,
    protocols: ['udp', 'tcp'],
    ports: [53, 853, 5353, 5355, 137].map((port) => ({ start: port, end: port })),
    action: 'deny',
  },
  ...(['metadata', 'host'] as const).map((group) => ({
    direction: 'egress' as const,
    destination: { kind: 'group' as const, group },
    protocols: [],
    ports: anyPort,
    action: 'deny' as const,
  })),
  ...(['loopback', 'private', 'link-local', 'multicast', 'public'] as const).map((group) => ({
    direction: 'egress' as const,
    destination: { kind: 'group' as const, group },
    protocols: ['tcp', 'udp', 'icmpv4', 'icmpv6'] as const,
    ports: anyPort,
    action: 'allow' as const,
  })),
  {
    direction: 'ingress',
    destination: everyone,
    protocols: ['tcp'],
    ports: [{ start: 3000, end: 3000 }],
    action: 'allow',
  },
]

const PROGRAMS = ['/usr', '/bin', '/sbin', '/lib', '/lib64']

/** A sandbox as the host would start it, with the source folder and the four volumes that every app has. */
export async function describeSandbox(
  library: SandboxLibrary,
  home: string,
  name: string,
): Promise<CreateSandbox> {
  // A second call with the same name finds the folder and its files again.
  const source = join(home, 'source', name)
  await mkdir(source, { recursive: true })
  // Put on each mount: set-user-id bits have no effect there, and device files don't open.
  const limits = { nosuid: true, nodev: true }
  const mounts: Mount[] = [
    { kind: 'bind', guestPath: '/workspace', hostPath: source, ...limits },
    { kind: 'volume', guestPath: '/workspace/node_modules', volume: `${name}-deps`, ...limits },
    { kind: 'volume', guestPath: '/state', volume: `${name}-state`, ...limits },
    { kind: 'tmpfs', guestPath: '/tmp', sizeMib: 64, ...limits },
  ]
  for (const path of PROGRAMS) {
    // `lstat` doesn't follow links, so a linked `/bin` isn't mounted. The image has the link
    // itself.
    const status = await lstat(path).catch(() => null)
    if (status?.isDirectory()) {
      mounts.push({ kind: 'bind', guestPath: path, hostPath: path, readonly: true, ...limits })
    }
  }
  // The state volume is created last, so where it exists the other does too. Later calls with this
  // name keep both volumes and what was written to them.
  const volumes = (await library.Volume.list()).map((volume) => volume.name)
  if (!volumes.includes(`${name}-state`)) {
    const labels = { owner: name }
    await library.Volume.create({ name: `${name}-deps`, kind: 'directory', quotaMib: 64, labels })
    await library.Volume.create({ name: `${name}-state`, kind: 'disk', sizeMib: 64, labels })
  }
  // The guest's port 3000 is the one that the ingress rule opens. Each call draws a new host port,
  // also for a name used before.
  return {
    name,
    image: IMAGE,
    pullPolicy: 'never',
    cpus: 1,
    maxCpus: 1,
    memoryMib: 512,
    maxMemoryMib: 512,
    workdir: '/workspace',
    shell: '/bin/sh',
    user: 'quorlin',
    security: 'restricted',
    labels: { owner: name },
    env: { HOME: '/workspace', PATH: '/usr/bin:/bin', GREETING: 'hello' },
    network: {
      policy: { defaultEgress: 'deny', defaultIngress: 'deny', rules: RULES },
      maxConnections: 8,
      dns: { rebindProtection: true, queryTimeoutMs: PATIENCE_MS },
    },
    mounts,
    port: { hostAddress: '127.0.0.1', hostPort: await freePort(), guestPort: 3000 },
    replaceWithinMs: PATIENCE_MS,
  }
}
