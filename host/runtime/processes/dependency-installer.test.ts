import assert from 'node:assert/strict'
import { mkdtempDisposableSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import type { ExecutionBackend, GuestFilesystem } from '../contract/execution-contract.ts'
import { DependencyInstaller } from './dependency-installer.ts'
import type { WorkspaceCommands } from './workspace-commands.ts'

test('packages of an install that was cut off are cleared before the next one', async () => {
  using folder = mkdtempDisposableSync(join(tmpdir(), 'quorlin-install-'))
  writeFileSync(join(folder.path, 'package.json'), '{}')
  const files = new Map<string, Buffer>()
  const guest: GuestFilesystem = {
    guestPathExists: async (path) => files.has(path),
    readGuestFile: async (path) => files.get(path)!,
    writeGuestFile: async (path, data) => {
      files.set(path, Buffer.from(data))
      return { path, bytes: data.length }
    },
    listGuestDirectory: async () => [],
    makeGuestDirectory: async (path) => ({ path }),
    statGuestPath: () => assert.fail('not asked for'),
    assertGuestPathAccess: () => assert.fail('not asked for'),
  }
  const ran: string[] = []
  const answers = [{ status: 'cancelled', cancelled: true }]
  const installer = new DependencyInstaller({
    sourceDir: folder.path,
    backend: { kind: 'microsandbox', ...guest } as unknown as ExecutionBackend,
    commands: {
      startWorkspaceCommand: ({ command }: { command: string[] }) => {
        ran.push(command[0]!)
        return { result: Promise.resolve(answers.shift() ?? { status: 'succeeded' }) }
      },
    } as unknown as WorkspaceCommands,
  })
  const ensure = () => installer.ensure(() => {})
  await assert.rejects(ensure())
  await ensure()
  await ensure()
  assert.deepEqual(ran, ['npm', 'find', 'npm'])
})
