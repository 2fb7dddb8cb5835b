import { toast } from 'sonner'
import type { SharingJoinRequest, SharingRepair } from '../../host/core/records/sharing-records.ts'
import type { AsyncAction } from '../bridge/async-action.ts'
import { shellApi } from '../bridge/bridge.ts'
import { unwrapResult } from '../bridge/call-results.ts'
import { useSharingStore } from './sharing-store.ts'
import { deviceTexts, inviteTexts, repairTexts, requestTexts, shareChangesTexts } from './texts.ts'

export const DEVICE_NAME_LIMIT = 60

export interface Invite {
  code: string
  /** In epoch milliseconds. */
  expiresAt: number
  inviteId: string
}

const sharing = useSharingStore.getState

export async function shareChanges({ run }: AsyncAction): Promise<void> {
  if (!confirm(shareChangesTexts.question)) return
  await run(async () => {
    try {
      unwrapResult(await shellApi().shapePublish())
      toast.success(shareChangesTexts.shared)
    } finally {
      await sharing().refreshStatus()
    }
  })
}

export async function copyInviteCode(code: string): Promise<void> {
  try {
    await navigator.clipboard.writeText(code)
    toast.success(inviteTexts.copied)
  } catch {
    toast.error(inviteTexts.copyFailed)
  }
}

/** What the Share dialog can do. */
export function shareActions({ run, busy }: AsyncAction) {
  /** Busy until the refresh has landed, so that a request that is approved already can't be approved again. */
  async function change(calls: () => Promise<unknown>, success?: string): Promise<boolean> {
    const done = await run(async () => {
      await calls()
      if (success) toast.success(success)
      await sharing().refresh()
      return true
    })
    return done === true
  }

  const nameDevice = (deviceId: string, name: string) =>
    shellApi().sharingNameDevice({ deviceId, name }).then(unwrapResult)

  return {
    busy,
    async createInvite(): Promise<Invite | null> {
      const { code, expiresAt, inviteId } = (await run(() => shellApi().sharingCreateInvite())) ?? {}
      return code && expiresAt && inviteId ? { code, expiresAt: Date.parse(expiresAt), inviteId } : null
    },
    approve: ({ key, deviceId }: SharingJoinRequest, name: string) =>
      change(async () => {
        if (name.trim() && deviceId) await nameDevice(deviceId, name)
        unwrapResult(await shellApi().sharingApprove({ requestKey: key }))
      }, requestTexts.approved),
    rename: (deviceId: string, name: string) => change(() => nameDevice(deviceId, name)),
    async resend(deviceId: string) {
      if (await run(() => shellApi().sharingResendShape({ deviceId }))) toast.success(deviceTexts.resent)
    },
    async remove(deviceId: string) {
      if (!confirm(deviceTexts.removeQuestion)) return
      await change(() => shellApi().sharingRemoveMember({ deviceId }).then(unwrapResult))
    },
    async repair({ peerId, consequence }: SharingRepair) {
      if (!confirm(repairTexts.question(consequence))) return
      await change(() => shellApi().sharingConfirmRepair({ peerId }).then(unwrapResult), repairTexts.started)
    },
    setMailboxDelivery: (enabled: boolean) =>
      change(() => shellApi().sharingSetMailboxDelivery({ enabled }).then(unwrapResult)),
  }
}

export type ShareActions = ReturnType<typeof shareActions>
