/*
 * Shows a request by the assistant to use a connection, and later its outcome, as a card in the
 * chat. The state of the approval picks the icon, the sentence and the buttons: allow and deny
 * while pending, revoke once allowed, none otherwise. Clicks go to the host through one shared
 * action, and the card keeps no answer of its own.
 */
import { Plug, ShieldCheck, ShieldOff } from 'lucide-react'
import { memo } from 'react'
import type { ConnectionApproval } from '../../host/core/records/assistant-records.ts'
import { createAsyncAction } from '../bridge/async-action.ts'
import { shellApi } from '../bridge/bridge.ts'
import { Button } from '../controls/button.tsx'
import { classes } from '../controls/classes.ts'
import { useOwnStore } from '../controls/use-own-store.ts'
import { approvalTexts } from './approval-texts.ts'

/**
 * Has a key for each state the card can be given; a new state needs an entry here and a sentence
 * in the approval texts.
 */
const icons = { pending: Plug, allowed: ShieldCheck, denied: ShieldOff, revoked: ShieldOff, unanswered: Plug }

/** Asks whether the assistant may use a connection. Only the host's next event changes what the card shows. */
export const ConnectionApprovalCard = memo(({ approval }: { approval: ConnectionApproval }) => {
  // An answer is sent with the id of this question, while revoking names the slot.
  const { id, slot, service, origins, state } = approval
  const { busy, run } = useOwnStore(createAsyncAction)
  // Returns a handler instead of sending at once, so respond(true) can be called while drawing.
  // One busy flag disables every button of the card.
  const respond = (allow: boolean) => () => run(() => shellApi().connectionApprovalRespond({ id, allow }))
  const pending = state === 'pending'
  // The sentence comes in two halves so that the service name can stand between them in bold.
  const [before, after] = approvalTexts.aroundService[state]
  const Icon = icons[state]

  return (
    // biome-ignore lint/a11y/useAriaPropsSupportedByRole: both roles take a name
    <div
      role={pending ? 'alertdialog' : 'group'}
      aria-label={approvalTexts.label(service)}
      className={classes(
        'flex animate-enter items-start gap-2.5 rounded-xl border border-line px-3.5 py-3 wrap-anywhere',
        pending && 'bg-surface',
      )}
    >
      <Icon
        size={16}
        aria-hidden
        className={classes('mt-0.5 shrink-0', state === 'allowed' ? 'text-good' : 'text-soft')}
      />
      <div className="min-w-0 flex-1">
        <p>
          {before}
          <strong className="font-semibold">{service}</strong>
          {after}
        </p>
        {pending && (
          <>
            <p className="mt-1 text-xs leading-4.5 text-soft">{approvalTexts.destination(origins)}</p>
            <div className="mt-3 flex flex-wrap gap-2">
              <Button size="sm" disabled={busy} onClick={respond(true)}>
                {approvalTexts.allow}
              </Button>
              <Button size="sm" variant="outline" disabled={busy} onClick={respond(false)}>
                {approvalTexts.deny}
              </Button>
            </div>
          </>
        )}
      </div>
      {state === 'allowed' && (
        <Button
          size="sm"
          variant="ghost"
          disabled={busy}
          className="-my-1.5 -mr-2 text-soft"
          onClick={() => run(() => shellApi().connectionApprovalRevoke({ slot }))}
        >
          {approvalTexts.revoke}
        </Button>
      )}
    </div>
  )
})
