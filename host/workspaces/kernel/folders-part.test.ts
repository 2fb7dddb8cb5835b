/*
 * Builds the folders part over a real guest but with a faked dialog and event sink, once with the
 * runtime allowed and once without. The first build waits for an access check that can't finish by
 * itself, and the event handler cancels it. The second shows which codes the folder operations
 * reject with when there is no grant service.
 */
import assert from 'node:assert/strict'
import { mkdtempDisposableSync, realpathSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { openAppInGuest } from '../../runtime/testing/app-in-guest.ts'
import { createConfigStore } from '../config-store.ts'
import { buildFolders } from './folders-part.ts'
import type { KernelContext } from './kernel-context.ts'

test('on macOS the window hears of the system’s question and can cancel it; without access no folder is added', async () => {
  await using app = await openAppInGuest()
  // The temporary folder of macOS lies behind a symbolic link, so its real path is taken before
  // the folder is made.
  using folder = mkdtempDisposableSync(join(realpathSync(tmpdir()), 'quorlin-granted-'))
  const { life, runtime, paths } = app
  const events: unknown[] = []
  const context = {
    record: { localWorkspaceId: paths.localWorkspaceId },
    registry: { paths: { globalRoot: paths.workspaceRoot } },
    dialogs: { chooseFolder: async () => ({ path: folder.path, bookmark: null }) },
    stopIn: () => {},
    sendEvent: (name: string, payload: unknown) => {
      events.push([name, payload])
      // `allowed` is assigned only when the first build has ended, so this handler relies on no
      // event coming before `add`. It cancels on each event, also on the one that says the waiting
      // is over.
      allowed.folderAccess!.cancel()
    },
  } as unknown as KernelContext
  const build = (runtimeAllowed: boolean) => {
    life.sharing = { runtimeAllowed, joining: null, awaitsData: null }
    return buildFolders(
      context,
      {
        runtime,
        config: createConfigStore(paths),
        audit: () => null,
        life,
      },
      // `yes` never ends, like a read that waits for the person's answer.
      { platform: 'darwin', listProgram: 'yes' },
    )
  }

  const allowed = await build(true)
  // The cancelled check comes back as an ordinary answer, not as a rejection.
  assert.deepEqual(await allowed.hostFolders.add('read'), { cancelled: true })
  assert.deepEqual(events, [
    ['host-folder-access', { waiting: true }],
    ['host-folder-access', { waiting: false }],
  ])
  assert.deepEqual(allowed.hostFolders.list(), [])

  // The second build gets null for its grant service, and the dialog is never reached.
  const { hostFolders } = await build(false)
  await assert.rejects(hostFolders.add('read'), { code: 'RUNTIME_UNAVAILABLE' })
  await assert.rejects(hostFolders.revoke('any'), { code: 'SERVICE_UNAVAILABLE' })
})
