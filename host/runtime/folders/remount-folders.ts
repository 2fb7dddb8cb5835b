import { userError } from '../../core/coded-error.ts'
import type { AppRuntimeState } from '../../core/records/runtime-records.ts'
import { MicrosandboxExecutionBackend } from '../backend/execution-backend.ts'
import type { RuntimeService } from '../runtime-service.ts'
import type { ApplyGrants } from './folder-grant-service.ts'

const RUNNING_STATES: AppRuntimeState[] = ['live', 'starting', 'restarting']

/** Changes a guest's folders in turn with the app's starts and stops. That ends the app, so one that ran starts again. */
export function createFolderRemount(runtime: RuntimeService, startApp: () => Promise<unknown>): ApplyGrants {
  /** The intent under which a change has stopped the app. Any later one, such as the person's Stop, cancels the start. */
  let stoppedUnder: number | null = null

  return async (mounts, { reason }) => {
    const { backend } = runtime
    if (!(backend instanceof MicrosandboxExecutionBackend)) {
      throw userError('RUNTIME_UNAVAILABLE', 'Folder grants require the secure VM runtime')
    }
    const ran = RUNNING_STATES.includes(runtime.status().state) || stoppedUnder === runtime.intent
    // A revocation doesn't wait behind a long install that can still read the folder.
    if (reason === 'grant-revoked') runtime.nextIntent()
    const { intent } = runtime
    if (ran) stoppedUnder = intent
    try {
      await runtime.serialize(() => backend.replaceFolderGrants(mounts))
    } finally {
      if (ran && intent === runtime.intent) {
        startApp().catch(() => {
          // The app's status and the journal tell of a failed start; the change of folders stands.
        })
      }
    }
  }
}
