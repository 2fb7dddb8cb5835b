/*
 * Tries the grant service on real folders in a temporary directory, with a real config store and a
 * pretend guest that only notes what it was told to mount. Calling `open` again on the same
 * computer plays a restart of the app, since the new service reads the config file that the
 * earlier one wrote. Crashes, failed mounts and lost drives are played by swapping `applyGrants`,
 * by changing the folders between two opens, or by mocking `lstat`.
 */
import assert from 'node:assert/strict'
import {
  linkSync,
  mkdirSync,
  mkdtempDisposableSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import promises from 'node:fs/promises'
import { syncBuiltinESMExports } from 'node:module'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { test } from 'node:test'
import { CodedError } from '../../core/coded-error.ts'
import { createConfigStore } from '../../workspaces/config-store.ts'
import { createFolderGrantService, type FolderGrantServiceOptions } from './folder-grant-service.ts'
import { scanGrantFolder } from './folder-inspection.ts'

function computer() {
  // The temporary directory is resolved first because it can lie behind a link, as on macOS, and a
  // grant refuses a path that differs from its real path.
  const temporary = mkdtempDisposableSync(join(realpathSync(tmpdir()), 'quorlin-grants-'))
  // Shared by each `open`, so that a later service accepts the records of an earlier one as its
  // own.
  const localWorkspaceId = crypto.randomUUID()
  const path = (name: string) => join(temporary.path, name)
  // `mounted` holds the folder names of the last change applied, and `lose` the callback that came
  // with it.
  const guest = { mounted: [] as string[], lose: (_id: string, _reason: Error) => {} }
  const folder = (name: string) => {
    mkdirSync(path(name), { recursive: true })
    return path(name)
  }
  function open(options: Partial<FolderGrantServiceOptions> = {}) {
    const service = createFolderGrantService({
      localWorkspaceId,
      globalPaths: { globalRoot: path('data') },
      configStore: createConfigStore({ configPath: path('data/config.json') }),
      systemRoots: [],
      async applyGrants(mounts, { onLost }) {
        guest.mounted = mounts.map(({ hostPath }) => basename(hostPath))
        guest.lose = onLost
      },
      ...options,
    })
    return {
      service,
      grant: async (hostPath: string) =>
        (await service.createFromTrustedSelection({ hostPath, confirmed: true })).grant,
      statuses: () => service.list().map(({ label, status }) => `${label} ${status}`),
    }
  }
  // With `using`, the directory is removed when the test ends, also when it fails.
  return { path, folder, guest, open, [Symbol.dispose]: temporary.remove }
}

test('a refused folder says why and leaves nothing behind', async () => {
  using here = computer()
  const { path, folder } = here
  symlinkSync(folder('real/inner'), path('link'))
  // The last part of `way/inner` is a real folder and only its parent is a link, so `lstat` alone
  // would not notice it.
  symlinkSync(path('real'), path('way'))
  // The link and the hard link below lie one level down, which shows that the scan goes into
  // subfolders.
  symlinkSync('/etc', join(folder('linking/deep'), 'etc'))
  writeFileSync(path('file'), '')
  linkSync(path('file'), join(folder('sharing/deep'), 'twin'))
  symlinkSync(folder('elsewhere'), path('linked-data'))
  // The storage root is given as a link to `elsewhere`. Granting `elsewhere` is refused only if
  // the service compares real paths.
  const { service, grant } = here.open({ globalPaths: { globalRoot: path('linked-data') } })
  const refusals = {
    missing: 'Selected folder is unavailable',
    link: 'Selected folder cannot be a symlink or reparse point',
    file: 'Folder grants require a directory',
    'way/inner':
      'Selected folder resolves through an unexpected symlink, alias, reparse point, or non-canonical path',
    linking: 'Selected folder contains a symlink or reparse point',
    sharing: 'Selected folder contains a hard-linked file',
    elsewhere: 'Quorlin global, runtime, or instance storage cannot be granted',
  }
  for (const [name, userMessage] of Object.entries(refusals))
    await assert.rejects(grant(path(name)), { userMessage })
  await assert.rejects(service.createFromTrustedSelection({ hostPath: path('real') }), {
    code: 'INVALID_ARGUMENT',
  })
  assert.deepEqual(service.list(), [])

  // The tree now has two entries, `inner` and `inner/most`: a limit of 2 lets it through and a
  // limit of 1 does not.
  folder('real/inner/most')
  await scanGrantFolder(path('real'), 2)
  await assert.rejects(scanGrantFolder(path('real'), 1), /too large to verify safely/)
})

test('of two overlapping folders only one is granted, also when both come at once, until it is revoked', async () => {
  using here = computer()
  const { service, grant } = here.open()
  const inner = here.folder('photos/2024')
  // Both pass the first overlap check, as nothing is stored yet; the check after the scan decides.
  // Which of them wins is not fixed, hence the sorted statuses.
  const both = await Promise.allSettled([grant(here.path('photos')), grant(inner)])
  assert.deepEqual(both.map(({ status }) => status).sort(), ['fulfilled', 'rejected'])
  await service.revoke(service.list()[0]!.id)
  assert.deepEqual(here.guest.mounted, [])
  const { guestPath } = await grant(inner)
  // The assistant gets the label and the path inside the guest, not the path on the host. A
  // selection without a mode is read-only.
  assert.deepEqual(service.activeForAssistant(), [{ label: '2024', guestPath, mode: 'read-only' }])
  await assert.rejects(service.revoke('other'), { code: 'UNKNOWN_FOLDER_GRANT' })
})

test('the next open finishes what a crash or a failure cut off, and drops folders that changed', async () => {
  using here = computer()
  const sound = here.open()
  const ids: Record<string, string> = {}
  for (const name of ['gone', 'kept', 'linked', 'revoke-failed'])
    ids[name] = (await sound.grant(here.folder(name))).id

  // Works on the same config file, so its failures stay behind as `error` and `revoke-error` for
  // the reopened service to find.
  const failing = here.open({ applyGrants: () => Promise.reject(new Error('No boot')) })
  await assert.rejects(failing.grant(here.folder('mount-failed')), /No boot/)
  await assert.rejects(failing.service.revoke(ids['revoke-failed']!), /No boot/)

  // Resolves when the guest is asked to mount, and by then the record is stored as `applying`. The
  // mount itself never ends, which leaves the same state as a crash in the middle of it.
  const mounting = Promise.withResolvers<void>()
  const hanging = here.open({ applyGrants: () => new Promise(() => mounting.resolve()) })
  void hanging.grant(here.folder('cut-off'))
  await mounting.promise

  rmSync(here.path('gone'), { recursive: true })
  // The folder is still where it was, so only the repeated scan can find this change.
  symlinkSync('/etc', here.path('linked/etc'))
  const reopened = here.open()
  await reopened.service.initialize()
  // `cut-off` was stored as `applying`, so it is mounted now. `mount-failed` is not tried again,
  // and the failed revocation is completed.
  assert.deepEqual(here.guest.mounted, ['cut-off', 'kept'])
  assert.deepEqual(reopened.statuses(), [
    'cut-off granted',
    'gone unavailable',
    'kept granted',
    'linked unavailable',
    'mount-failed error',
    'revoke-failed revoked',
  ])
  // Records of another workspace stop the opening altogether instead of being skipped.
  await assert.rejects(
    here.open({ localWorkspaceId: crypto.randomUUID() }).service.initialize(),
    /ownership is incompatible/,
  )
})

test('a folder that has gone while the app is open does not stand in the way of revoking another', async () => {
  using here = computer()
  const { service, grant, statuses } = here.open()
  await grant(here.folder('gone'))
  const { id } = await grant(here.folder('private'))
  rmSync(here.path('gone'), { recursive: true })
  // The revocation first retires `gone`, so the guest is handed an empty list and not a folder
  // that it can't find.
  await service.revoke(id)
  assert.deepEqual([here.guest.mounted, statuses()], [[], ['gone unavailable', 'private revoked']])
})

test('a folder that a restart of the app no longer finds is not shown as granted, nor told to the assistant', async () => {
  using here = computer()
  const { service, grant, statuses } = here.open()
  const { id } = await grant(here.folder('gone'))
  await grant(here.folder('kept'))
  // The callback came with the mounting of `kept`, yet it works for `gone` too, because it looks
  // the id up among the active grants when it is called.
  here.guest.lose(id, new Error('No such folder'))
  assert.deepEqual(statuses(), ['gone unavailable', 'kept granted'])
  assert.deepEqual(
    service.activeForAssistant().map(({ label }) => label),
    ['kept'],
  )
})

test('a drive that never answers costs its folder, not the opening of the app', async ({ mock }) => {
  using here = computer()
  const { grant } = here.open()
  for (const name of ['far', 'near']) await grant(here.folder(name))
  const { lstat } = promises
  const silent = mock.method(promises, 'lstat', (path: string) => {
    if (path !== here.path('far')) return lstat(path)
    // The deadline is the only timer.
    setImmediate(() => mock.timers.runAll())
    return new Promise(() => {})
  })
  // Named imports of a built-in module see a replaced function only after this call. Without it
  // the inspection would go on using the real `lstat`.
  syncBuiltinESMExports()
  // Enabled after the grants are made, so that only the reopening runs on mocked time and its
  // deadline passes without a real wait.
  mock.timers.enable({ apis: ['setTimeout'] })
  const reopened = here.open()
  await reopened.service.initialize()
  silent.mock.restore()
  syncBuiltinESMExports()
  assert.deepEqual([here.guest.mounted, reopened.statuses()], [['near'], ['far unavailable', 'near granted']])
})

test('a cancelled question of the system stores nothing', async () => {
  using here = computer()
  const confirmAccess = () => Promise.reject(new CodedError('CANCELLED', 'Cancelled'))
  // The question comes before the scan and before anything is stored, so a rejection passes
  // straight through to the caller.
  const { grant, statuses } = here.open({ platform: 'darwin', confirmAccess })
  await assert.rejects(grant(here.folder('Documents')), { code: 'CANCELLED' })
  assert.deepEqual(statuses(), [])
})
