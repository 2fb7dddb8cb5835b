/*
 * Lets this device ask to join a shared app by an invite code and waits for the approval. A sent
 * code is followed by a refresh of the sharing store; the requests found there show the waiting
 * box and are polled by followJoinRequests. When one of them is joined, the dialog calls onClose.
 * Closing the dialog by hand ends the polling too, because its effect is cleaned up.
 */
import { useEffect, useEffectEvent, useState } from 'react'
import { INVITE_CODE, normalizeInviteCode } from '../../runtime/app-sync/protocol/invite-code.mts'
import { createAsyncAction, doingText } from '../bridge/async-action.ts'
import { shellApi } from '../bridge/bridge.ts'
import { Button } from '../controls/button.tsx'
import { Dialog, DialogDescription, DialogTitle } from '../controls/dialog.tsx'
import { DoingLine } from '../controls/doing-line.tsx'
import { Spinner } from '../controls/spinner.tsx'
import { TextField } from '../controls/text-field.tsx'
import { useOwnStore } from '../controls/use-own-store.ts'
import { codeFieldClass } from './invite-section.tsx'
import { followJoinRequests } from './join-polling.ts'
import { useSharingStore, watchSharingStatus } from './sharing-store.ts'
import { doingTexts, inviteTexts, joinTexts } from './texts.ts'

/** Mounted only while it is open, so that every opening starts anew. */
export function JoinSharedAppDialog({ onClose }: { onClose(): void }) {
  const { run, busy, pending } = useOwnStore(createAsyncAction)
  // Taken from the store and not from what was asked here, so a request made before the dialog was
  // opened is shown as waiting too.
  const waiting = useSharingStore(({ joinRequests }) => joinRequests.length > 0)
  const [code, setCode] = useState('')
  // Lets the effect below run just once and still call the onClose of the latest render. With
  // onClose itself as a dependency, a new function from the parent would restart the polling.
  const onJoined = useEffectEvent(onClose)
  useEffect(watchSharingStatus, [])
  useEffect(() => followJoinRequests(() => onJoined()), [])
  // The code in the field has been normalized at each change already, so the pattern is tested
  // against exactly what would be sent.
  const canAsk = !busy && INVITE_CODE.test(code)

  async function ask() {
    // Without a result the typed code stays in the field, ready to be corrected or sent again.
    if (!(await run(() => shellApi().sharingRedeemCode({ code }), 'ask'))) return
    setCode('')
    await useSharingStore.getState().refresh()
  }

  return (
    <Dialog open onOpenChange={onClose} described className="max-w-md">
      <form
        className="flex flex-col gap-5 p-6"
        onSubmit={(event) => {
          // Keeps the browser from submitting the form itself, which would load the page anew.
          event.preventDefault()
          if (canAsk) void ask()
        }}
      >
        <header className="flex flex-col gap-1 pr-8">
          <DialogTitle className="text-lg">{joinTexts.title}</DialogTitle>
          <DialogDescription className="text-soft">{joinTexts.description}</DialogDescription>
        </header>
        <div className="flex items-end gap-2">
          <TextField
            label={inviteTexts.code}
            className={codeFieldClass}
            autoFocus
            autoCapitalize="characters"
            autoComplete="off"
            autoCorrect="off"
            spellCheck={false}
            maxLength={32}
            placeholder={joinTexts.placeholder}
            value={code}
            onChange={(event) => setCode(normalizeInviteCode(event.target.value))}
          />
          <Button type="submit" size="lg" disabled={!canAsk}>
            {joinTexts.ask}
          </Button>
        </div>
        <DoingLine text={doingText(pending, doingTexts)} />
        {waiting && (
          <div role="status" className="flex items-center gap-3 rounded-xl bg-hover/60 p-4">
            <Spinner />
            <div>
              <p className="font-medium">{joinTexts.waiting}</p>
              <p className="text-[13px] text-soft">{joinTexts.waitingHelp}</p>
            </div>
          </div>
        )}
      </form>
    </Dialog>
  )
}
