/*
 * Checks that apps start from ready-made package archives, that an archive is rebuilt or dropped
 * when it is lost, incomplete or damaged, and that nothing an install script plants can pass for
 * one. Some tests drive a whole app in a guest; others call provide directly, with a guest that is
 * scripted or must not be asked for. The registry is shared by the tests here, so one that
 * switches it off has to switch it on again.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import {
  linkSync,
  mkdirSync,
  mkdtempDisposableSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { enterClosedWorld } from '../../../tests/support/closed-world.ts'
import { starterPackageFiles } from '../../assistant/design/starter-packages.ts'
import { globalPaths } from '../../workspaces/paths.ts'
import type { ProjectSpec, PublicProject } from '../contract/execution-contract.ts'
import { openAppInGuest, SMALL_APP } from '../testing/app-in-guest.ts'
import { ScriptedBackend } from '../testing/scripted-backend.ts'
import { dependencyFingerprint } from './app-dependencies.ts'
import { PackageArchives } from './package-archives.ts'

const world = await enterClosedWorld()
const { registry } = world
const template = join(import.meta.dirname, '../../../workspace-template')

test('the first app needs no network', async () => {
  await using app = await openAppInGuest({ template: true })
  await app.life.start()
  // npm looks for a newer npm whenever it runs a script.
  assert.deepEqual(
    registry.requests.filter((path) => path !== '/npm'),
    [],
  )
  // The listing goes to stderr, so stdout stays empty and the check lies in the exit code: npm ls
  // fails for a missing package, and a failed command rejects, as the read-only check below shows.
  assert.equal(await app.shell('npm ls --depth=0 --silent >&2'), '')
})

test('an app starts that was made where new ones got no native packages', async () => {
  using data = mkdtempDisposableSync(join(tmpdir(), 'quorlin-starters-'))
  const { packageArchivesDir } = globalPaths(data.path)
  await using app = await openAppInGuest({ dataRoot: data.path, template: true })
  await app.life.start()
  await app.life.stop()
  await app.shell('rm -r node_modules/@rolldown/binding-* node_modules/@tailwindcss/oxide-*')
  const [archive] = readdirSync(packageArchivesDir)
  rmSync(join(packageArchivesDir, archive!))
  // The name that such an archive has, and one without any file.
  writeFileSync(join(packageArchivesDir, `${archive!.slice(0, 64)}.tar`), Buffer.alloc(10_240))
  await app.life.start()
  // With the full name gone, provide first forgets every archive that begins with the fingerprint,
  // so the empty one disappears and the complete one returns under its old name.
  assert.deepEqual(readdirSync(packageArchivesDir), [archive])
})

test('the packages of a starter are installed once, where no app can change them', async () => {
  registry.publish({ name: 'greeting', version: '1.0.0' }, { 'index.js': 'module.exports = "hello"' })
  const packageFile = JSON.stringify({ dependencies: { greeting: '1.0.0' } })
  using data = mkdtempDisposableSync(join(tmpdir(), 'quorlin-starters-'))
  const start = async () => {
    const app = await openAppInGuest({
      dataRoot: data.path,
      files: { ...SMALL_APP, 'package.json': packageFile },
      // The empty package file matches nothing here; the app gets the second starter's archive
      // because both have the same package file and thus the same fingerprint.
      starters: () => [{ 'package.json': Buffer.from('{}') }, { 'package.json': Buffer.from(packageFile) }],
    })
    await app.life.start()
    assert.equal(await app.shell('node -p "require(\'greeting\')"'), 'hello\n')
    return app
  }
  await (await start()).close()
  registry.available = false
  const second = await start()
  await assert.rejects(second.shell('echo > $(ls /opt/quorlin/packages/*)'), /Read-only file system/)
  await second.close()

  registry.available = true
  const { packageArchivesDir } = globalPaths(data.path)
  const [archive, ...others] = readdirSync(packageArchivesDir)
  assert.deepEqual(others, [])
  // Unpacking this fails, yet the app must start: its packages then come from the registry, and
  // the archive is forgotten, which leaves the folder empty.
  writeFileSync(join(packageArchivesDir, archive!), 'damaged')
  await (await start()).close()
  assert.deepEqual(readdirSync(packageArchivesDir), [])
})

const files = { 'package.json': Buffer.from('{}') }
const guestImage = { reference: 'image', manifestDigest: 'digest' }
/**
 * Made from the same manager, install command and image that provide uses for its starters; with
 * another fingerprint it would return null and never reach what these tests look at.
 */
const fingerprint = dependencyFingerprint(
  (name) => (name === 'package.json' ? files[name] : null),
  { manager: 'npm', install: 'install' },
  guestImage,
)

test('an archive that the application has lost is only missed, and a killed installation leaves nothing', async () => {
  using folder = mkdtempDisposableSync(join(tmpdir(), 'quorlin-starters-'))
  mkdirSync(join(folder.path, 'unfinished/node_modules'), { recursive: true })
  const archives = new PackageArchives({
    folder: folder.path,
    starters: () => [{ files, archive: join(folder.path, 'lost') }],
    guestImage,
    // A starter that names an archive is unpacked, never installed, so no guest may be requested.
    emptyGuest: () => assert.fail('not asked for'),
  })
  await assert.rejects(archives.provide(fingerprint), { code: 'ENOENT' })
  assert.deepEqual(readdirSync(folder.path), [])
})

test('what an install script leaves in place of the packed packages is no archive', async () => {
  using folder = mkdtempDisposableSync(join(tmpdir(), 'quorlin-starters-'))
  const secret = join(folder.path, 'secret')
  writeFileSync(secret, 'of the person')
  const leftovers: Record<string, (path: string) => unknown> = {
    // The link fails on opening with ELOOP. The second name brings the file's link count to 2 and
    // the pipe is no regular file, so both end in the packing error.
    link: (path) => symlinkSync(secret, path),
    'second name': (path) => linkSync(secret, path),
    pipe: (path) => execFileSync('mkfifo', [path]),
  }
  for (const [name, leave] of Object.entries(leftovers)) {
    class Guest extends ScriptedBackend {
      override async prepareProject({ workspaceHostPath }: ProjectSpec): Promise<PublicProject> {
        leave(join(workspaceHostPath, 'packages.tar'))
        return { projectId: '', guestWorkspacePath: '', guestStatePath: '' }
      }
      /**
       * Install and pack both report success at once, so the check of the packed file alone
       * decides.
       */
      override startCommand() {
        const handle = this.startShell('')
        handle.end('succeeded')
        return handle
      }
      override async dispose(): Promise<never> {
        return undefined as never
      }
    }
    const archives = new PackageArchives({
      folder: folder.path,
      starters: () => [{ files }],
      guestImage,
      emptyGuest: async () => new Guest(),
    })
    await assert.rejects(archives.provide(fingerprint), /ELOOP|were not packed/, name)
    assert.deepEqual(readdirSync(folder.path), ['secret'])
  }
})

test('npm leaves the package files of every starter as they are', async () => {
  await using app = await openAppInGuest()
  for (const [index, files] of starterPackageFiles(template).entries()) {
    const folder = `starter-${index}`
    app.write(
      Object.fromEntries(
        Object.entries(files).map(([name, content]) => [`${folder}/${name}`, String(content)]),
      ),
    )
    // Offline, npm has to manage with the lock file as it is. Fingerprints are made from these
    // files, so a rewrite by npm could part an app from its archive.
    await app.shell(`cd ${folder} && npm install --package-lock-only --offline --no-audit --no-fund`)
    for (const [name, content] of Object.entries(files))
      assert.equal(readFileSync(join(app.paths.sourceDir, folder, name), 'utf8'), String(content))
  }
})
