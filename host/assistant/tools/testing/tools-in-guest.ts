/*
 * Opens an app in a guest, puts a preview on it, builds the tool services from both and returns
 * the callers of `toolCalls` over the approved tools. Whoever opens it must dispose of the
 * returned object, which closes preview and app.
 */
import type { WorkspaceRecord } from '../../../core/records/app-records.ts'
import { type AppInGuestOptions, openAppInGuest } from '../../../runtime/testing/app-in-guest.ts'
import { createToolServices } from '../../../workspaces/kernel/tool-services.ts'
import { openPreview } from '../../preview/testing/open-preview.ts'
import { approvedGuestTools } from '../approved-tools.ts'
import { createConnectionApprovals } from '../connection-approvals.ts'
import { toolCalls } from './tool-calls.ts'

/** All thirteen tools over one app in a real guest and a real offscreen window. */
export async function openToolsInGuest(options?: AppInGuestOptions) {
  // If a later step throws, this closes what is already open, last first. `move` below empties it
  // on success, so that returning closes nothing.
  await using owned = new AsyncDisposableStack()
  const app = owned.use(await openAppInGuest(options))
  const { life, runtime, project, paths } = app
  const { preview, around, diagnostics } = owned.use(openPreview(() => life.url ?? ''))
  const services = createToolServices(
    { paths, record: {} as WorkspaceRecord },
    {
      ...{ life, runtime, project, preview, diagnostics, connections: null, folderGrants: null },
      approvals: createConnectionApprovals(() => {}),
    },
  )
  const tools = approvedGuestTools({ ...services, conversationId: () => 'chat' }, paths.workspaceRoot, [])
  const kept = owned.move()
  return { ...toolCalls(tools), app, around, [Symbol.asyncDispose]: () => kept.disposeAsync() }
}
