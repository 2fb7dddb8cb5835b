/*
 * Runs the installer against a guest kept in memory and compares the commands it issues, in order.
 * What one `ensure` leaves for the next is the marker file in the map and the unfinished-install
 * file in a real temporary folder. The tests cut an install off, wipe the marker or change
 * `package.json`, and then look at what the next call does.
 */
import assert from 'node:assert/strict'
import { mkdtempDisposableSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import type { ExecutionBackend, GuestFilesystem } from '../contract/execution-contract.ts'
import { DependencyInstaller } from './dependency-installer.ts'
import type { PackageArchives } from './package-archives.ts'
import type { WorkspaceCommands } from './workspace-commands.ts'

/** A guest whose `node_modules` holds packages, and whose commands succeed unless `answer` says otherwise. */
function installing() {
  const folder = mkdtempDisposableSync(join(tmpdir(), 'quorlin-install-'))
  writeFileSync(join(folder.path, 'package.json'), '{}')
  const files = new Map<string, Buffer>()
  const guest: GuestFilesystem = {
    // Only written files exist, so the check for Vite's bundler finds nothing amiss and a ready
    // marker counts.
    guestPathExists: async (path) => files.has(path),
    readGuestFile: async (path) => files.get(path)!,
    writeGuestFile: async (path, data) => {
      files.set(path, Buffer.from(data))
      return { path, bytes: data.length }
    },
    // Names a package even after a clear, so a missing marker leads to verification unless an
    // install was unfinished.
    listGuestDirectory: async () => [{ name: 'left-pad' } as never],
    makeGuestDirectory: async (path) => ({ path }),
    statGuestPath: () => assert.fail('not asked for'),
    assertGuestPathAccess: () => assert.fail('not asked for'),
  }
  const ran: string[] = []
  /** Each call stands for a new main process. */
  const ensure = (
    answer: () => object = () => ({ status: 'succeeded' }),
    options: Partial<ConstructorParameters<typeof DependencyInstaller>[0]> = {},
  ) =>
    new DependencyInstaller({
      sourceDir: folder.path,
      unfinishedInstallPath: join(folder.path, 'unfinished-install'),
      backend: { kind: 'microsandbox', files: guest } as unknown as ExecutionBackend,
      commands: {
        startWorkspaceCommand: ({ command }: { command: string[] }) => {
          // Recorded before `answer` is called, so an answer can tell its own command by the last
          // entry.
          ran.push(command.slice(0, 2).join(' '))
          return { result: Promise.resolve(answer()) }
        },
      } as unknown as WorkspaceCommands,
      ...options,
    }).ensure()
  return { folder: folder.path, files, ran, ensure, [Symbol.dispose]: () => folder.remove() }
}

test('packages of an install that was cut off are cleared before the next one', async () => {
  using app = installing()
  await assert.rejects(app.ensure(() => ({ status: 'cancelled', cancelled: true })))
  app.ran.length = 0
  await app.ensure()
  await app.ensure()
  // The cancelled install left a `failed` marker, hence the clearing. The third call adds nothing:
  // the marker is ready and its fingerprint still matches.
  assert.deepEqual(app.ran, ['find node_modules', 'npm install', 'sync --file-system'])
})

test('packages without a marker are verified, unless the process was killed while it installed them', async () => {
  using app = installing()
  const killed = Promise.withResolvers<void>()
  void app.ensure(() => {
    if (app.ran.at(-1) === 'npm ls') return { status: 'failed' }
    // Like `npm ci`, which empties `node_modules` first.
    app.files.clear()
    // The install hangs from here on, with its marker gone and only the host file left to tell of
    // it.
    killed.resolve()
    return new Promise(() => {})
  })
  await killed.promise
  app.ran.length = 0
  await app.ensure()
  app.files.clear()
  await app.ensure()
  // The first three come from the host file, which the successful install then removes. With the
  // marker wiped again but no such file, `npm ls` is enough.
  assert.deepEqual(app.ran, ['find node_modules', 'npm install', 'sync --file-system', 'npm ls'])
})

test('packages stay where they are when no archive of new ones can be made', async () => {
  using app = installing()
  await app.ensure()
  writeFileSync(join(app.folder, 'package.json'), '{"name":"changed"}')
  app.ran.length = 0
  const provide = () => Promise.reject(new Error('No network'))
  const archives = { provide, forget: async () => {} } as unknown as PackageArchives
  await app.ensure(undefined, { archives })
  // No `find` here: `provide` failed before unpacking began, so the old packages stay for npm to
  // work with.
  assert.deepEqual(app.ran, ['npm install', 'sync --file-system'])
})
