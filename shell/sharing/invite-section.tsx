/*
 * Shows the join requests and leads the owner through an invitation: a button, then the code with
 * its remaining time, then the request that was made with it. The step isn't stored but follows
 * from the invite and the pending requests at each render. A request belongs to the invite when
 * their inviteId is the same, and it then takes the place of the code.
 */
import { Copy, UserPlus } from 'lucide-react'
import { useEffect, useState } from 'react'
import type { SharingJoinRequest } from '../../host/core/records/sharing-records.ts'
import { Button } from '../controls/button.tsx'
import { DoingLine } from '../controls/doing-line.tsx'
import { TextField } from '../controls/text-field.tsx'
import { JoinRequestRow } from './join-request-row.tsx'
import { copyInviteCode, type Invite, type ShareActions } from './share-actions.ts'
import { inviteTexts } from './texts.ts'

/**
 * Also used by the dialog in which a code is entered, so that a code looks the same on both sides.
 * The selectors reach the input inside the text field.
 */
export const codeFieldClass =
  'min-w-0 flex-1 [&_input]:font-mono [&_input]:text-base [&_input]:tracking-[0.2em]'

function InviteCodePanel({ invite, busy, onCreate }: { invite: Invite; busy: boolean; onCreate(): void }) {
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    // Each tick renders the panel again, which is how the minutes count down and how the expired
    // notice appears without any event from outside.
    const timer = setInterval(() => setNow(Date.now()), 1000)
    return () => clearInterval(timer)
  }, [])
  // Shown in minutes, rounded up: 61 000 ms reads as 2 and the last millisecond as 1. It can't
  // read 0, since that case returns the expired notice first.
  const remainingMs = invite.expiresAt - now
  if (remainingMs <= 0) {
    return (
      <div className="flex items-center justify-between gap-3 rounded-xl border border-line p-4">
        <p role="status">{inviteTexts.expired}</p>
        <Button disabled={busy} onClick={onCreate}>
          {inviteTexts.newCode}
        </Button>
      </div>
    )
  }
  return (
    <div className="flex flex-col gap-3 rounded-xl border border-line p-4">
      <div className="flex items-end gap-2">
        <TextField
          label={inviteTexts.code}
          className={codeFieldClass}
          readOnly
          value={invite.code}
          onFocus={(event) => event.target.select()}
        />
        <Button variant="outline" size="lg" autoFocus onClick={() => copyInviteCode(invite.code)}>
          <Copy size={16} aria-hidden />
          {inviteTexts.copy}
        </Button>
      </div>
      <div className="flex flex-col gap-0.5 text-[13px] text-soft">
        <p>{inviteTexts.validity(Math.ceil(remainingMs / 60_000))}</p>
        <p>{inviteTexts.waiting}</p>
      </div>
    </div>
  )
}

/** The requests that wait for approval and, for the owner, the way to a new one. */
export function InviteSection(props: {
  pending: SharingJoinRequest[]
  isOwner: boolean
  actions: ShareActions
}) {
  const { pending, isOwner, actions } = props
  const [invite, setInvite] = useState<(Invite & { used?: true }) | null>(null)
  const usedRequest = invite && pending.find(({ inviteId }) => inviteId === invite.inviteId)
  // Setting state during render makes React render again at once, and the check of `used` keeps
  // that from looping. The mark outlives the request: once it has left the list, the owner gets
  // the invite button and not the spent code.
  if (usedRequest && !invite.used) setInvite({ ...invite, used: true })

  async function create() {
    const created = await actions.createInvite()
    // When no invite was created, the one already shown is kept.
    if (created) setInvite(created)
  }

  function ownersStep() {
    if (usedRequest) return <JoinRequestRow request={usedRequest} usedCode actions={actions} />
    if (invite && !invite.used) {
      // A new invite with another expiry mounts a new panel, so its clock starts at the present
      // time and the copy button takes the focus again.
      return <InviteCodePanel key={invite.expiresAt} invite={invite} busy={actions.busy} onCreate={create} />
    }
    return (
      <div className="flex flex-wrap items-center gap-3">
        <Button disabled={actions.busy} onClick={create}>
          <UserPlus size={16} aria-hidden />
          {inviteTexts.invite}
        </Button>
        <DoingLine text={actions.doing()} />
      </div>
    )
  }

  return (
    <>
      {pending
        .filter((request) => request !== usedRequest)
        .map((request) => (
          <JoinRequestRow key={request.key} request={request} actions={actions} />
        ))}
      {isOwner && ownersStep()}
    </>
  )
}
