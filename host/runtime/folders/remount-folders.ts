/*
 * Builds the function that puts a new set of folder grants into effect. Under a hold on the app's
 * life it stops the app first and then hands the backend the new mounts.
 */
import { userError } from '../../core/coded-error.ts'
import type { AppLife } from '../app-life.ts'
import { MicrosandboxExecutionBackend } from '../backend/execution-backend.ts'
import type { RuntimeService } from '../runtime-service.ts'
import type { ApplyGrants } from './folder-grant-service.ts'

/** Mounts are fixed when a guest boots, so a change of folders restarts it. */
export function createFolderRemount(
  life: Pick<AppLife, 'hold'>,
  { backend }: Pick<RuntimeService, 'backend'>,
): ApplyGrants {
  return async (mounts, { reason, onLost }) => {
    // Checked on each call and before the hold, so an unsuitable backend fails here with the app
    // still untouched.
    if (!(backend instanceof MicrosandboxExecutionBackend)) {
      throw userError('RUNTIME_UNAVAILABLE', 'Folder grants require the secure VM runtime')
    }
    const remount = async (app: { stop(): Promise<void> }) => {
      await app.stop()
      // The list is the whole new set and not a difference, so revoking the last grant passes an
      // empty one.
      await backend.replaceFolderGrants(mounts, onLost)
    }
    await life.hold('folder access', remount, { name: reason })
  }
}
