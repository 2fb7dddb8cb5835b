/*
 * Serves the Recovery channels, from status and storage limit to creating, deleting, restoring,
 * exporting and importing points. Status has an answer even when there is no recovery service.
 * Operations on points and archives need the service and an accepted role, and the role is checked
 * before a dialog opens. Setting the limit, creating, deleting and importing a point send
 * recovery-changed after they succeed.
 */
import { assertRecoveryRole } from '../../../runtime/app-sync/protocol/membership.mts'
import { CodedError, errorMessage } from '../../core/coded-error.ts'
import { joinedCalls } from '../../core/ipc/joined-calls.ts'
import type { ValidatedIpc } from '../../core/ipc/validated-ipc.ts'
import type { RecoveryService } from '../../recovery/recovery-service.ts'
import type { KernelContext } from '../kernel/kernel-context.ts'
import type { WorkspaceKernel } from '../kernel/workspace-kernel.ts'

const NO_RECOVERY = 'Complete Recovery requires the secure VM runtime'
/**
 * A dismissed dialog is an ordinary answer, not an error.
 */
const CANCELLED = { cancelled: true } as const

export function registerRecoveryChannels(
  ipc: ValidatedIpc,
  { recovery, collaboration, audit }: WorkspaceKernel,
  { dialogs, sendEvent }: KernelContext,
): void {
  const joined = joinedCalls(ipc)

  function requireRecovery(): RecoveryService {
    if (recovery) return recovery
    throw new CodedError('RECOVERY_UNAVAILABLE', 'no recovery service', { userMessage: NO_RECOVERY })
  }

  // Reads the certificate at each call, so a role that changes while the app is open counts from
  // the next request.
  function requireOwner(action: string): void {
    assertRecoveryRole(collaboration.membershipCertificate, action)
  }

  // The service is checked before the role, so without a service the caller gets
  // RECOVERY_UNAVAILABLE whatever its role.
  function ownersRecovery(action: string): RecoveryService {
    const service = requireRecovery()
    requireOwner(action)
    return service
  }

  ipc.handle('recovery-status', async () => {
    if (!recovery) return { available: false, error: NO_RECOVERY }
    try {
      return await recovery.status()
    } catch (cause) {
      const message = 'Recovery status could not be read'
      // The audit entry keeps at most 1000 characters of the error message, so one of 1500 loses
      // its last 500. The thrown error carries the whole cause.
      audit('recovery', 'status_failed', message, {
        error: errorMessage(cause).slice(0, 1000),
        outcome: 'failed',
      })
      throw new CodedError('RECOVERY_STATUS_FAILED', message, {
        userMessage: "Recovery history couldn't be read.",
        cause,
      })
    }
  })

  ipc.handle('recovery-limit-set', async (_event, { limitBytes }) => {
    const status = await requireRecovery().setStorageLimit(limitBytes)
    sendEvent('recovery-changed', { reason: 'limit' })
    return status
  })

  joined.handle('recovery-create', async () => {
    const point = await ownersRecovery('create named Recovery points').capture()
    sendEvent('recovery-changed', { reason: 'created', id: point.id })
    return { point: { ...point } }
  })

  joined.handle('recovery-delete', async (_event, { id }) => {
    const answer = await ownersRecovery('delete Recovery points').delete(id)
    sendEvent('recovery-changed', { reason: 'deleted', id })
    return answer
  })

  joined.handle('recovery-restore', async (_event, { id }) => {
    const service = ownersRecovery('restore Recovery points')
    // The dialog is told whether the service is shared, and nothing is restored until the user
    // confirms.
    if (!(await dialogs.confirmRecoveryRestore({ shared: service.isShared }))) return CANCELLED
    return { ...(await service.restore(id)) }
  })

  joined.handle('recovery-export', async (_event, { id, password }) => {
    const service = ownersRecovery('export Recovery points')
    const destination = await dialogs.chooseRecoveryExport(id)
    if (!destination) return CANCELLED
    await service.export(id, destination, password, {
      onProgress: (progress) => sendEvent('recovery-progress', { operation: 'export', id, ...progress }),
    })
    return { exported: true }
  })

  joined.handle('recovery-import', async (_event, { password }) => {
    const service = ownersRecovery('import Recovery archives')
    const archive = await dialogs.chooseRecoveryImport()
    if (!archive) return CANCELLED
    const imported = await service.import(archive, password, {
      onProgress: (progress) => sendEvent('recovery-progress', { operation: 'import', ...progress }),
    })
    // An import ends in one of two shapes. A private copy returns here without an event. Otherwise
    // the result is a point: one with id 'p1' sends reason 'imported' with 'p1' and is returned
    // under point.
    if ('privateCopy' in imported) return { privateCopy: { ...imported.privateCopy } }
    sendEvent('recovery-changed', { reason: 'imported', id: imported.id })
    return { point: { ...imported } }
  })

  joined.handle('recovery-open-private-copy', async (_event, { id }) => {
    requireOwner('open private Recovery copies')
    if (!(await dialogs.confirmRecoveryPrivateCopy())) return CANCELLED
    // The service is required only after confirmation, so declining gives the cancelled answer
    // even when there is none.
    return { ...(await requireRecovery().openAsPrivateCopy(id)) }
  })
}
