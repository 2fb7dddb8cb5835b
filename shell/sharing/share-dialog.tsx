/*
 * Builds the dialog in which an app is shared and its devices are managed. The outer component
 * reads the app's name and the sharing status from shared stores, asks for the status again while
 * it is mounted, and renders the body once there is a status. The body creates one set of share
 * actions and passes it down to the sections that change something. Ownership decides whether
 * members can be managed and whether the delivery option is shown at all.
 */
import { Switch } from 'radix-ui'
import { useEffect, useId, useState } from 'react'
import type { SharingStatus } from '../../host/core/records/sharing-records.ts'
import { untitledApp } from '../apps/texts.ts'
import { useWorkspaceStore } from '../apps/workspace-store.ts'
import { createAsyncAction } from '../bridge/async-action.ts'
import { Alert } from '../controls/alert.tsx'
import { Dialog, DialogDescription, DialogTitle } from '../controls/dialog.tsx'
import { DisclosureToggle } from '../controls/disclosure.tsx'
import { DoingLine } from '../controls/doing-line.tsx'
import { useOwnStore } from '../controls/use-own-store.ts'
import { type SettingsTab, useShellUiStore } from '../ui-state/shell-ui-store.ts'
import { InviteSection } from './invite-section.tsx'
import { MemberRow } from './member-row.tsx'
import { type ShareActions, shareActions } from './share-actions.ts'
import { useSharingStore, watchSharingStatus } from './sharing-store.ts'
import { fileSyncProgressText, filesWithoutRoomText, sharingStatusSubtitle } from './sharing-wording.ts'
import { OwnVersionNotice, RepairCard, SyncCompatibilityNotice } from './sync-notices.tsx'
import { deviceTexts, shareTexts } from './texts.ts'

/**
 * The switch shows the value from the status and keeps no copy, so a change becomes visible only
 * when a new status carries it. Whether the section is unfolded is local state and starts as
 * closed on each mount.
 */
function SharingOptions({ mailboxDelivery, actions }: { mailboxDelivery: boolean; actions: ShareActions }) {
  const [open, setOpen] = useState(false)
  // One generated id ties the label to the switch, and the same id with a suffix ties the help
  // text to it, so neither can clash with another element on the page.
  const id = useId()
  return (
    <section>
      <DisclosureToggle label={shareTexts.options} open={open} onToggle={() => setOpen(!open)} />
      {open && (
        <div className="grid grid-cols-[1fr_auto] gap-x-6 gap-y-1 pt-2">
          <label htmlFor={id} className="font-medium">
            {shareTexts.mailbox}
          </label>
          <Switch.Root
            id={id}
            aria-describedby={`${id}-help`}
            checked={mailboxDelivery}
            disabled={actions.busy}
            onCheckedChange={actions.setMailboxDelivery}
            className="h-5 w-9 rounded-full bg-soft/50 p-0.5 transition-colors disabled:opacity-45 data-[state=checked]:bg-ink"
          >
            <Switch.Thumb className="block size-4 rounded-full bg-reverse transition-transform data-[state=checked]:translate-x-4" />
          </Switch.Root>
          <p id={`${id}-help`} className="text-[13px] text-soft">
            {shareTexts.mailboxHelp}
          </p>
          <DoingLine text={actions.doing('options')} />
        </div>
      )}
    </section>
  )
}

function SharingBody({ status, onClose }: { status: SharingStatus; onClose(): void }) {
  // Repairs, invitations, members and options get this same object, so a step begun in one section
  // can disable the controls of the others through its busy flag.
  const actions = shareActions(useOwnStore(createAsyncAction))
  const { pending, members, repairs, mailboxDelivery } = status
  // Undefined when there is no sync record, and possibly null when there is one, so the lines
  // below guard against both.
  const files = status.sync?.files
  const isOwner = status.role === 'owner'
  // Returns a handler for the given tab, hence the two arrows. The dialog is closed before the
  // settings open. The store is read with `getState` because the handler needs only its method,
  // not a subscription.
  const openSettings = (tab: SettingsTab) => () => {
    onClose()
    useShellUiStore.getState().openSettings(tab)
  }
  return (
    <>
      <Alert text={status.error ?? null} />
      {files && files.pending !== 0 && <p className="text-soft">{fileSyncProgressText(files)}</p>}
      {files?.withoutRoom !== undefined && (
        <p className="text-soft">{filesWithoutRoomText(files.withoutRoom)}</p>
      )}
      <SyncCompatibilityNotice status={status} onUpdate={openSettings('updates')} />
      {status.changedByMember && <OwnVersionNotice onShowCheckpoints={openSettings('shapes')} />}
      {repairs?.map((repair) => (
        <RepairCard key={repair.peerId} repair={repair} actions={actions} />
      ))}
      <InviteSection pending={pending} isOwner={isOwner} actions={actions} />
      {members.length > 0 && (
        <section>
          <h3 className="text-[13px] font-medium text-soft">{deviceTexts.heading}</h3>
          <ul className="divide-y divide-line">
            {members.map((member) => (
              <MemberRow key={member.key} member={member} manageable={isOwner} actions={actions} />
            ))}
          </ul>
        </section>
      )}
      {isOwner && mailboxDelivery !== undefined && (
        <SharingOptions mailboxDelivery={mailboxDelivery} actions={actions} />
      )}
    </>
  )
}

/** Mounted only while it is open: a code that it has shown is forgotten when it closes. */
export function ShareAppDialog({ onClose }: { onClose(): void }) {
  // `||` rather than `??`, so that an empty name also falls back to the text for an untitled app.
  const name = useWorkspaceStore(({ identity }) => identity?.name || untitledApp)
  const { status, statusError } = useSharingStore()
  // Null means that there is nothing to add to the body. The dialog is then marked as not
  // described and the description element is left out, so the two must follow the same value.
  const subtitle = sharingStatusSubtitle(status, statusError !== null)
  // The call returns its own stop function, which React runs as the cleanup, so asking ends when
  // the dialog closes. The empty dependency list keeps it to one loop per mount instead of a new
  // one on each render.
  useEffect(watchSharingStatus, [])
  return (
    <Dialog open onOpenChange={onClose} described={subtitle !== null} className="max-w-lg">
      <header className="flex flex-col gap-1 pt-6 pr-14 pb-3 pl-6">
        <DialogTitle className="line-clamp-2 text-lg wrap-anywhere">{shareTexts.title(name)}</DialogTitle>
        {subtitle && <DialogDescription className="text-soft">{subtitle}</DialogDescription>}
      </header>
      <div className="flex min-h-0 flex-col gap-4 overflow-y-auto px-6 pt-1 pb-6 *:shrink-0">
        {!status?.role && statusError && <p role="status">{statusError}</p>}
        {status && <SharingBody status={status} onClose={onClose} />}
      </div>
    </Dialog>
  )
}
