/*
 * Defines the situations from which the sharing tests start. A scene holds a path, the host's
 * scripted answers and the steps that bring the page to the wanted view. Scenes that show the
 * sharing dialog come from one builder, which opens it before the scene's own steps run.
 */
import type { Page } from 'playwright-core'
import type { SharingStatus } from '../../../host/core/records/sharing-records.ts'
import type { Scene } from '../../testing/scenes.ts'
import { sampleMember, sampleOwner, sampleSharing, sampleSync } from './sample-sharing.ts'

/**
 * Chosen to differ in what a row has to show: this device with a device name, one online, one
 * without a device name that waits for the app, and one with a very long name that is not online.
 */
const members = [
  { ...sampleOwner, deviceName: 'Kitchen computer' },
  sampleMember('1', { deviceName: 'Mira’s laptop', online: true }),
  sampleMember('2', { online: true, waitingForApp: true }),
  sampleMember('3', { deviceName: 'The old computer in the attic, which nobody ever switches on' }),
]

/**
 * Approval is sent with this key and not with the device id, so the two are kept different.
 */
export const sampleRequest = { ...sampleMember('4'), key: 'request-1', inviteId: 'invite-1' }

/**
 * This state together with a null `confirmedAt` is what makes the card offer its repair button.
 */
export const sampleRepair = {
  peerId: sampleOwner.deviceId,
  state: 'reset-required',
  confirmedAt: null,
  consequence: 'This device is missing history no longer retained before sequence 120.',
  retainedFloor: 120,
  recordCount: 48,
  chunks: 2,
}

/**
 * Playwright matches part of a name by default, so `exact` keeps a longer label that contains this
 * one from matching too.
 */
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click()

export async function chooseInSwitcher(page: Page, item: string): Promise<void> {
  await button(page, 'Recipe box')
  await page.getByRole('menuitem', { name: item }).click()
  // Returns only when the dialog is there, so the steps that follow can act on it at once.
  await page.getByRole('dialog').waitFor()
}

/**
 * With null no status answer is added, while an empty object gives the plain sample status.
 */
export function shareDialog(status: Partial<SharingStatus> | null, steps?: Scene['steps']): Scene {
  // Counted from when the scene is built. For the scenes in the table below that is when the
  // module loads, not when they are played.
  const expiresAt = new Date(Date.now() + 15 * 60_000).toISOString()
  return {
    app: '/',
    answers: {
      ...(status && { sharingStatus: { value: sampleSharing(status) } }),
      sharingCreateInvite: { value: { code: '7K4QD-M9XW2', inviteId: 'invite-1', expiresAt } },
    },
    async steps(page) {
      await chooseInSwitcher(page, 'Share app…')
      await steps?.(page)
    },
  }
}

/**
 * `satisfies` checks the scenes but keeps their exact names, so a misspelt one is a type error. In
 * the troubles of a member, the peers have digits 1, 3 and 5 with protocols 5, 3 and null: the
 * newer one is the listed owner, and the other two are not among the members, so they are named by
 * their short ids.
 */
export const sharingScenes = {
  'sharing without Connect': shareDialog(null),
  'sharing invitation': shareDialog({}, (page) => button(page, 'Invite someone')),
  'sharing devices': shareDialog(
    {
      members,
      pending: [sampleRequest],
      unpublishedChanges: true,
      sync: sampleSync({ files: { pending: 3, waiting: 1, pendingBytes: 2048 } }),
    },
    async (page) => {
      // The menu is opened last and left open, and the rename test goes on from there.
      await button(page, 'Options')
      await button(page, 'More for Mira’s laptop')
    },
  ),
  'sharing troubles of a member': shareDialog({
    role: 'member',
    members: [sampleMember('1', { role: 'owner' }), sampleMember('2', { name: 'This device', online: true })],
    repairs: [sampleRepair],
    sync: sampleSync({
      state: 'offline—saved locally',
      peers: [5, 3, null].map((syncProtocol, index) => ({
        deviceId: sampleMember(`${2 * index + 1}`).deviceId,
        syncProtocol,
      })),
    }),
  }),
  'sharing a version of a member’s own': shareDialog({
    role: 'member',
    members: [sampleMember('1', { role: 'owner' }), sampleMember('2', { name: 'This device', online: true })],
    changedByMember: true,
    error:
      'This computer’s clock is wrong by more than five minutes, so other devices refuse what it sends. Set the clock, and syncing goes on.',
  }),
  'sharing changes': {
    app: '/',
    answers: { sharingStatus: { value: sampleSharing({ members, unpublishedChanges: true }) } },
    // Hovering brings up the tooltip, so the scene shows it together with the button.
    steps: (page) => page.getByRole('button', { name: 'Share changes' }).hover(),
  },
  'sharing join': {
    app: '/',
    answers: {
      sharingJoinRequests: { value: [{ requestId: 'request-1', createdAt: new Date().toISOString() }] },
      sharingJoinStatus: { value: { status: 'pending' } },
    },
    steps: (page) => chooseInSwitcher(page, 'Join a shared app…'),
  },
} satisfies Record<string, Scene>
