/*
 * Lets a person grant the app folders of the host and take them back. `buildFolders` makes the
 * grant service, with an access check on macOS, and wraps it in the operations that the window
 * calls. These turn a dialog's choice into a grant and answer with the new list. Without a usable
 * runtime the same operations exist over no service: listing gives nothing, while adding and
 * revoking throw.
 */
import { basename, resolve } from 'node:path'
import { CodedError, hasErrorCode, userError } from '../../core/coded-error.ts'
import type { FolderGrantAnswer } from '../../core/records/source-records.ts'
import type { AppLife } from '../../runtime/app-life.ts'
import { createFolderAccessCheck } from '../../runtime/folders/folder-access-check.ts'
import {
  createFolderGrantService,
  type FolderGrantService,
} from '../../runtime/folders/folder-grant-service.ts'
import type { GrantMode } from '../../runtime/folders/grant-record.ts'
import { createFolderRemount } from '../../runtime/folders/remount-folders.ts'
import type { RuntimeService } from '../../runtime/runtime-service.ts'
import type { WorkspaceConfigStore } from '../config-store.ts'
import type { Audit } from '../diagnostics/audit.ts'
import type { KernelContext, WorkspaceDialogs } from './kernel-context.ts'

interface Needs {
  config: WorkspaceConfigStore
  runtime: RuntimeService
  audit: Audit
  life: AppLife
}

/**
 * Node's `process` fits this shape and is the default; a test passes its own platform and program.
 */
interface HostSystem {
  platform: NodeJS.Platform
  listProgram?: string
}

function createHostFolders(folderGrants: FolderGrantService | null, dialogs: WorkspaceDialogs) {
  return {
    // Null and a service without grants look alike to a caller that only lists.
    list: () => folderGrants?.list() ?? [],

    async add(mode: GrantMode): Promise<FolderGrantAnswer> {
      // Checked before the dialog opens, so that nobody picks a folder in vain.
      if (!folderGrants)
        throw userError('RUNTIME_UNAVAILABLE', 'Folder access requires the secure VM runtime')
      const chosen = await dialogs.chooseFolder(mode)
      if (!chosen) return { cancelled: true }
      // The path is made absolute and loses a trailing slash before its last part becomes the
      // label: `/data/reports/` gives the path `/data/reports` and the label `reports`.
      const hostPath = resolve(chosen.path)
      const selection = { hostPath, mode, label: basename(hostPath), platformAccessRef: chosen.bookmark }
      try {
        await folderGrants.createFromTrustedSelection({ ...selection, confirmed: true })
      } catch (error) {
        // Giving up during the grant answers just like closing the dialog. Other errors go on to
        // the caller.
        if (hasErrorCode(error, 'CANCELLED')) return { cancelled: true }
        throw error
      }
      return { folders: folderGrants.list() }
    },

    async revoke(id: string): Promise<FolderGrantAnswer> {
      if (!folderGrants) throw new CodedError('SERVICE_UNAVAILABLE', 'Workspace service is unavailable')
      // The list is read after the revocation has ended, so the answer already reflects it.
      await folderGrants.revoke(id)
      return { folders: folderGrants.list() }
    },
  }
}

/** Comes before the project is prepared, so that the first boot has the folders. */
export async function buildFolders(
  context: KernelContext,
  needs: Needs,
  { platform, listProgram }: HostSystem = process,
) {
  const { record, registry, dialogs, sendEvent, stopIn } = context
  const { config, runtime, audit, life } = needs
  // Returns before anything is registered for shutdown or read from the settings. The caller gets
  // the same three keys either way, with null for both services.
  if (runtime.backendKind !== 'microsandbox' || !life.runtimeAllowed) {
    return { folderGrants: null, folderAccess: null, hostFolders: createHostFolders(null, dialogs) }
  }
  const folderAccess =
    platform === 'darwin'
      ? createFolderAccessCheck({
          listProgram,
          onWaiting: (waiting) => sendEvent('host-folder-access', { waiting }),
        })
      : null
  // A check may be waiting for the person's answer when the app closes, and cancelling ends that
  // wait. On other platforms there is no check and this does nothing.
  stopIn('pause-schedules', () => folderAccess?.cancel())
  const folderGrants = createFolderGrantService({
    localWorkspaceId: record.localWorkspaceId,
    globalPaths: { globalRoot: registry.paths.globalRoot },
    configStore: config,
    applyGrants: createFolderRemount(life, runtime),
    confirmAccess: folderAccess?.confirm,
    platform,
    // The operation's name serves twice, as the audit's operation and within its message.
    audit: (operation, detail) => audit('folder-grants', operation, `Folder grant: ${operation}`, detail),
  })
  // Awaited before the service is handed out, so a failure here rejects the whole build.
  await folderGrants.initialize()
  return { folderGrants, folderAccess, hostFolders: createHostFolders(folderGrants, dialogs) }
}
