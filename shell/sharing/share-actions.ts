/*
 * Turns the buttons of the sharing dialogs into calls to the host, with their questions, toasts
 * and refreshes. All of them go through the `run` of one AsyncAction, under a key made of a verb
 * and, mostly, the target, such as `rename` and a device id. That key is what `doing` and
 * `isRepairing` compare with to find the row concerned. Actions that alter members or requests go
 * through `change`, which adds the refresh.
 */
import { toast } from 'sonner'
import type { SharingJoinRequest, SharingRepair } from '../../host/core/records/sharing-records.ts'
import { type AsyncAction, doingText } from '../bridge/async-action.ts'
import { shellApi } from '../bridge/bridge.ts'
import { unwrapResult } from '../bridge/call-results.ts'
import { useSharingStore } from './sharing-store.ts'
import {
  deviceTexts,
  doingTexts,
  inviteTexts,
  repairTexts,
  requestTexts,
  shareChangesTexts,
} from './texts.ts'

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
      // Also done when publishing failed, so the shown status is brought up to date either way;
      // the error still goes on to `run`.
      await sharing().refreshStatus()
    }
  })
}

export async function copyInviteCode(code: string): Promise<void> {
  // Browsers can refuse access to the clipboard, and the rejected promise then ends in the toast
  // below.
  try {
    await navigator.clipboard.writeText(code)
    toast.success(inviteTexts.copied)
  } catch {
    toast.error(inviteTexts.copyFailed)
  }
}

/** What the Share dialog can do. */
export function shareActions({ run, busy, pending }: AsyncAction) {
  /** Busy until the refresh has landed, so that a request that is approved already can't be approved again. */
  async function change(key: string, calls: () => Promise<unknown>, success?: string): Promise<boolean> {
    const done = await run(async () => {
      await calls()
      if (success) toast.success(success)
      await sharing().refresh()
      return true
    }, key)
    // A run that doesn't get to its end yields something other than true, so callers such as the
    // rename form can rely on a plain yes or no.
    return done === true
  }

  // Used both to start a repair and to recognize it, so the two can't drift apart.
  const repairKey = (peerId: string) => `repair ${peerId}`
  const nameDevice = (deviceId: string, name: string) =>
    shellApi().sharingNameDevice({ deviceId, name }).then(unwrapResult)

  return {
    busy,
    /** What is happening to this request or device, or else to the invitation. */
    doing: (target?: string) => doingText(pending, doingTexts, target),
    async createInvite(): Promise<Invite | null> {
      const { code, expiresAt, inviteId } =
        (await run(() => shellApi().sharingCreateInvite(), 'invite')) ?? {}
      // The host gives the expiry as text, while the countdown needs a number:
      // '1970-01-01T00:01:00Z' becomes 60 000. An answer that lacks a part counts as no invite.
      return code && expiresAt && inviteId ? { code, expiresAt: Date.parse(expiresAt), inviteId } : null
    },
    approve: ({ key, deviceId }: SharingJoinRequest, name: string) =>
      change(
        `approve ${key}`,
        async () => {
          // The name goes first: if that call fails, the approval isn't sent and the request stays
          // open for another try.
          if (name.trim() && deviceId) await nameDevice(deviceId, name)
          unwrapResult(await shellApi().sharingApprove({ requestKey: key }))
        },
        requestTexts.approved,
      ),
    rename: (deviceId: string, name: string) =>
      change(`rename ${deviceId}`, () => nameDevice(deviceId, name)),
    async resend(deviceId: string) {
      // Goes through `run` directly, as nothing in the lists has to be read again; the toast
      // depends on a result.
      if (await run(() => shellApi().sharingResendShape({ deviceId }), `resend ${deviceId}`))
        toast.success(deviceTexts.resent)
    },
    async remove(deviceId: string) {
      if (!confirm(deviceTexts.removeQuestion)) return
      await change(`remove ${deviceId}`, () =>
        shellApi().sharingRemoveMember({ deviceId }).then(unwrapResult),
      )
    },
    isRepairing: (peerId: string) => pending === repairKey(peerId),
    async repair({ peerId, consequence }: SharingRepair) {
      if (!confirm(repairTexts.question(consequence))) return
      await change(
        repairKey(peerId),
        () => {
          // The call is under way before the refresh begins and is awaited only after that, so the
          // refresh doesn't wait for the repair. `change` refreshes once more at the end.
          const started = shellApi().sharingConfirmRepair({ peerId })
          // A dialog that is opened anew meanwhile begins with what was heard last.
          void sharing().refreshStatus()
          return started.then(unwrapResult)
        },
        repairTexts.started,
      )
    },
    setMailboxDelivery: (enabled: boolean) =>
      change('mailbox options', () => shellApi().sharingSetMailboxDelivery({ enabled }).then(unwrapResult)),
  }
}

/**
 * Derived from the function, so an action added there reaches the components without a second
 * declaration.
 */
export type ShareActions = ReturnType<typeof shareActions>
