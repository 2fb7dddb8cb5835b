/*
 * Checks how the backend boots, replaces and stops its guest, with a fake sandbox library beneath
 * it. `openBackend` sets up a backend on a temporary folder and records each create, stop and
 * image repair. Its `start` callback is awaited inside `create`, so a test can hold a boot back or
 * make it fail by the number of the attempt. The tests compare these records with the state that
 * the backend reports, and `await using` cleans up even when an assertion fails.
 */
import assert from 'node:assert/strict'
import { mkdirSync, mkdtempDisposableSync, realpathSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import type { CreateSandbox, RunningSandbox, SandboxLibrary } from '../../../platform/sandbox/sandbox.ts'
import type { FolderGrant } from '../folders/folder-grants.ts'
import type { SandboxAssets } from '../sandbox/sandbox-assets.ts'
import { SourceWork } from '../source/source-work.ts'
import { MicrosandboxExecutionBackend } from './execution-backend.ts'

/**
 * The library reports this digest and the backend is told to expect it, so the image counts as the
 * right one unless a start fails.
 */
const DIGEST = `sha256:${'a'.repeat(64)}`

function failure(message: string, code?: string): Error {
  return Object.assign(new Error(message), { code })
}

/** A library whose guests only start and stop, each start as the test wants it. */
async function openBackend(start: (attempt: number) => unknown = () => {}, bootTimeoutMs = 30_000) {
  const folder = mkdtempDisposableSync(join(tmpdir(), 'q-'))
  // The temporary folder can lie behind a symbolic link, as on macOS; the resolved path is the one
  // that mounts are compared with.
  const root = realpathSync(folder.path)
  const source = join(root, 'source')
  mkdirSync(source)
  const starts: CreateSandbox[] = []
  const stopped: RunningSandbox[] = []
  const done = { success: true, exitCode: 0, stdout: '', stderr: '' }
  const library = {
    Image: { inspect: async () => ({ manifestDigest: DIGEST }) },
    Volume: { list: async () => [], create: async (options: object) => ({ ...options }) },
    Snapshot: { list: async () => [] },
    Sandbox: {
      list: async () => ({ sandboxes: [], cursor: null }),
      get: async () => Promise.reject(failure('none', 'sandboxNotFound')),
      create: async (options: CreateSandbox) => {
        // Recorded before the start is awaited, so that failed and hanging attempts count too.
        starts.push(options)
        await start(starts.length)
        const sandbox = {
          fs: { exists: async () => true },
          execWith: async () => done,
          stopWithTimeout: async () => void stopped.push(sandbox),
          detach: async () => {},
        } as unknown as RunningSandbox
        return sandbox
      },
    },
  } as unknown as SandboxLibrary
  const sourceWork = new SourceWork()
  const repairs: number[] = []
  const backend = new MicrosandboxExecutionBackend({
    assets: { addonPath: 'a', helperPath: 'b', firmwarePath: 'c' } as SandboxAssets,
    msbHome: join(root, 'home'),
    controlledRoot: root,
    imageReference: 'image',
    imageManifestDigest: DIGEST,
    sourceWork,
    importSdk: async () => library,
    repairImage: async () => repairs.push(starts.length),
    bootTimeoutMs,
  })
  const prepare = () => backend.prepareProject({ projectId: 'one', workspaceHostPath: source })
  return {
    backend,
    root,
    starts,
    stopped,
    repairs,
    prepare,
    // The backend goes first, while the source work and the folder that it uses still exist.
    async [Symbol.asyncDispose]() {
      await backend.dispose()
      await sourceWork.dispose()
      folder.remove()
    },
  }
}

test('all who need the guest at once share one boot, and a stop overtakes it', async ({ waitFor }) => {
  const boots = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  await using guest = await openBackend((attempt) => boots[attempt - 1]?.promise)
  const { backend, starts, stopped } = guest
  const prepared = guest.prepare()
  // The stop has to arrive while `create` hangs, so the test waits until the first attempt is
  // recorded.
  await waitFor(() => assert.equal(starts.length, 1), { interval: 1, timeout: 60_000 })
  // The rejections are awaited before the boot is released, so neither can go unhandled.
  const overtaken = Promise.all([
    assert.rejects(prepared, /Microsandbox startup was superseded/),
    assert.rejects(backend.ensureSandbox(), /Microsandbox startup was superseded/),
  ])
  const stopping = backend.stopProject()
  boots[0]!.resolve()
  await overtaken
  assert.equal((await stopping).state, 'stopped')
  // The overtaken boot still produced a guest, and that one had to be stopped.
  assert.equal(stopped.length, 1)

  const both = [backend.ensureSandbox(), backend.ensureSandbox()]
  boots[1]!.resolve()
  assert.equal(await both[0], await both[1])
  // Four requests, two boots: `prepare` shared the first with `ensureSandbox`, and the last pair
  // shared the second.
  assert.equal(starts.length, 2)
})

test('a taken port is replaced, a lost image repaired, and any other failure told', async () => {
  // Each attempt uses up one failure. Nine are more than the backend tries, so those rows show
  // where it gives up: at the fourth attempt for a port, and after one repair for an image.
  const cases: [failures: Error[], attempts: number, repairs: number, error: RegExp | null][] = [
    [[failure('listen: Address already in use')], 2, 0, null],
    [Array(9).fill(failure('port 4 is in use')), 4, 0, /port 4 is in use/],
    [[new Error('no start', { cause: failure('image not cached: x', 'image') })], 2, 1, null],
    [Array(9).fill(failure('image not cached: x', 'image')), 2, 1, /image not cached/],
    [[failure('The guest ended while it started: bwrap: execvp /usr/bin/python3')], 2, 1, null],
    [[failure('something else')], 1, 0, /something else/],
  ]
  for (const [failures, attempts, repairs, error] of cases) {
    await using guest = await openBackend(() => {
      // An empty list gives undefined, and that start succeeds.
      const next = failures.shift()
      if (next) throw next
    })
    if (error) await assert.rejects(guest.prepare(), error)
    else await guest.prepare()
    assert.deepEqual([guest.starts.length, guest.repairs.length], [attempts, repairs])
    assert.equal(guest.backend.backendState, error ? 'failed' : 'ready')
    // As many different host ports as attempts: no retry uses an earlier port again, not even
    // after a repair.
    assert.equal(new Set(guest.starts.map(({ port }) => port.hostPort)).size, attempts)
  }
})

test('a guest that comes up too late is stopped', async ({ waitFor }) => {
  const late = Promise.withResolvers<void>()
  await using guest = await openBackend(() => late.promise, 200)
  await assert.rejects(guest.prepare(), { code: 'BOOT_TIMEOUT' })
  // `create` succeeds only after the boot has been given up; its guest must be stopped and never
  // become the backend's sandbox.
  late.resolve()
  await waitFor(() => assert.equal(guest.stopped.length, 1), { interval: 1, timeout: 60_000 })
  assert.equal(guest.backend.sandbox, null)
})

test('a folder that was taken away stays away, also when the change fails', async () => {
  // Attempt 1 is `prepare`, 2 mounts folders a and b, and 3 is the change to b and c. The fourth,
  // after that failure, succeeds.
  await using guest = await openBackend((attempt) => {
    if (attempt === 3) throw failure('no start')
  })
  const { backend, root, starts } = guest
  const grant = (letter: string): FolderGrant => {
    const hostPath = join(root, letter)
    mkdirSync(hostPath, { recursive: true })
    const id = `${letter.repeat(8)}-1111-4111-8111-111111111111`
    return { id, hostPath, guestPath: `/grants/${id.replaceAll('-', '')}`, mode: 'write' }
  }
  await guest.prepare()
  assert.equal((await backend.replaceFolderGrants([grant('a'), grant('b')], () => {})).length, 2)
  // Left unawaited, because the next two checks need the change to be still under way.
  const changing = backend.replaceFolderGrants([grant('b'), grant('c')], () => {})
  assert.throws(() => backend.startCommand(['true']), /cannot start work while/)
  await assert.rejects(backend.files.readGuestFile('x'), /temporarily unavailable/)
  await assert.rejects(changing, /no start/)
  // The last start belongs to the recovery: a is gone as asked, c never arrived with the failed
  // change, and only b, present before and after, is mounted.
  const mounted = starts.at(-1)!.mounts.filter(({ guestPath }) => guestPath.startsWith('/grants/'))
  assert.deepEqual(
    mounted.map((mount) => 'hostPath' in mount && mount.hostPath),
    [join(root, 'b')],
  )
  assert.equal(backend.backendState, 'ready')
})
