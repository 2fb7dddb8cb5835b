/*
 * Draws the sharing dialog's notices about syncing: peers with another sync protocol, an app that
 * the member has changed, and a repair. The dialog passes in the status, the repair and the
 * actions, and the notices hand clicks back through them. The only state kept here is whether the
 * details of a repair are unfolded.
 */
import { useState } from 'react'
import type { SharingRepair, SharingStatus } from '../../host/core/records/sharing-records.ts'
import { Button } from '../controls/button.tsx'
import { DisclosureToggle } from '../controls/disclosure.tsx'
import { DoingLine } from '../controls/doing-line.tsx'
import type { ShareActions } from './share-actions.ts'
import { incompatiblePeers } from './sharing-wording.ts'
import { compatibilityTexts, ownVersionTexts, repairTexts } from './texts.ts'

const noticeClass = 'flex flex-col items-start gap-2 rounded-xl bg-hover/60 p-4 text-[13px]'
const headingClass = 'text-sm font-medium'

export function SyncCompatibilityNotice({ status, onUpdate }: { status: SharingStatus; onUpdate(): void }) {
  // An empty list hides the whole notice. The update button needs at least one newer peer: with
  // protocol 4 here, a peer at 5 brings it up, while peers at 3 or with an unknown protocol only
  // add a line to the list.
  const peers = incompatiblePeers(status)
  if (peers.length === 0) return null
  return (
    <section aria-label={compatibilityTexts.label} className={noticeClass}>
      <h3 className={headingClass}>{compatibilityTexts.heading}</h3>
      <p className="text-soft">{compatibilityTexts.text}</p>
      <ul aria-live="polite" className="flex list-disc flex-col gap-1 pl-4">
        {peers.map(({ deviceId, text }) => (
          <li key={deviceId}>{text}</li>
        ))}
      </ul>
      {peers.some(({ isNewer }) => isNewer) && (
        <>
          <Button variant="outline" size="sm" onClick={onUpdate}>
            {compatibilityTexts.update}
          </Button>
          <p className="text-soft">{compatibilityTexts.updateHelp}</p>
        </>
      )}
      <p className="text-soft">{compatibilityTexts.afterwards}</p>
    </section>
  )
}

export function OwnVersionNotice({ onShowCheckpoints }: { onShowCheckpoints(): void }) {
  return (
    <section className={noticeClass}>
      <h3 className={headingClass}>{ownVersionTexts.heading}</h3>
      <p className="text-soft">{ownVersionTexts.text}</p>
      <Button variant="outline" size="sm" onClick={onShowCheckpoints}>
        {ownVersionTexts.checkpoints}
      </Button>
    </section>
  )
}

/**
 * Shows exactly one of three things below the details: the repair button, the line about saving,
 * or the text that the repair is in progress. The first two need a repair that is on offer, and
 * the confirmation chooses between them.
 */
export function RepairCard({ repair, actions }: { repair: SharingRepair; actions: ShareActions }) {
  const [open, setOpen] = useState(false)
  const isOffered = repair.state === 'reset-required'
  // Either source is enough. The running action covers the time between the click and the next
  // status, and `confirmedAt` covers a status that already records the confirmation.
  const isConfirmed = repair.confirmedAt !== null || actions.isRepairing(repair.peerId)
  return (
    <section className={noticeClass}>
      <h3 className={headingClass}>{repairTexts.title}</h3>
      <p className="text-soft">{repair.consequence}</p>
      <div>
        <DisclosureToggle label={repairTexts.details} open={open} onToggle={() => setOpen(!open)} />
        {open && <p>{repairTexts.figures(repair.retainedFloor, repair.recordCount, repair.chunks)}</p>}
      </div>
      {isOffered && !isConfirmed && (
        <Button variant="outline" size="sm" disabled={actions.busy} onClick={() => actions.repair(repair)}>
          {repairTexts.repair}
        </Button>
      )}
      {isOffered && isConfirmed && <DoingLine text={repairTexts.saving} />}
      {!isOffered && <p role="status">{repairTexts.inProgress}</p>}
    </section>
  )
}
