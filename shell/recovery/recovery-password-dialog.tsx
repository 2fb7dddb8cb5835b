/*
 * Asks for a password to import an archive or to export a recovery point, in one dialog with two
 * modes. The mode picks the texts, the action and whether the password has to be typed twice. What
 * may be submitted is worked out on each render from the two typed values and the pending action.
 * The dialog closes once the action gives an answer.
 */
import { useState } from 'react'
import { Alert } from '../controls/alert.tsx'
import { Button } from '../controls/button.tsx'
import { Dialog, DialogDescription, DialogTitle } from '../controls/dialog.tsx'
import { TextField } from '../controls/text-field.tsx'
import type { RecoveryActions } from './recovery-actions.ts'
import { RecoveryProgressLine } from './recovery-progress-line.tsx'
import { passwordTexts, recoveryTexts } from './texts.ts'

/**
 * The union ties pointId to the export mode: an import can't carry one and an export can't lack
 * it.
 */
export type PasswordRequest = { mode: 'import' } | { mode: 'export'; pointId: string }

export function RecoveryPasswordDialog(props: {
  request: PasswordRequest
  actions: RecoveryActions
  onClose(): void
}) {
  const { request, actions, onClose } = props
  const [password, setPassword] = useState('')
  const [confirmation, setConfirmation] = useState('')
  const texts = passwordTexts[request.mode]
  // This works because the modes are spelled like the keys that the import and export actions pass
  // to act. Rename one alone and the dialog no longer locks during the work.
  const busy = actions.pending === request.mode
  // For an export with "abc" typed and the confirmation still empty, this is true but mismatch is
  // false: submitting is blocked, yet no error shows. With "ab" in the second field both are true
  // and the message appears.
  const unconfirmed = request.mode === 'export' && confirmation !== password
  const mismatch = unconfirmed && confirmation !== ''
  const ready = !busy && password !== '' && !unconfirmed
  const submit = () =>
    request.mode === 'export' ? actions.export(request.pointId, password) : actions.import(password)

  return (
    <Dialog open onOpenChange={onClose} locked={busy} described className="max-w-md">
      <form
        className="flex flex-col gap-4 p-6"
        onSubmit={async (event) => {
          event.preventDefault()
          // A null answer, after a failure or a cancel, leaves the dialog open with what was
          // typed, ready for another try.
          if (ready && (await submit())) onClose()
        }}
      >
        <DialogTitle className="pr-8 text-lg">{texts.title}</DialogTitle>
        <DialogDescription className="text-soft">{texts.description}</DialogDescription>
        <TextField
          label={passwordTexts.password}
          labelAsPlaceholder
          type="password"
          autoFocus
          autoComplete="off"
          readOnly={busy}
          value={password}
          onChange={(event) => setPassword(event.target.value)}
        />
        {request.mode === 'export' && (
          <TextField
            label={passwordTexts.confirmation}
            labelAsPlaceholder
            type="password"
            autoComplete="off"
            readOnly={busy}
            aria-invalid={mismatch}
            value={confirmation}
            onChange={(event) => setConfirmation(event.target.value)}
          />
        )}
        <Alert text={mismatch ? passwordTexts.mismatch : null} />
        <RecoveryProgressLine />
        <footer className="mt-1 flex justify-end gap-2">
          <Button variant="outline" disabled={busy} onClick={onClose}>
            {recoveryTexts.cancel}
          </Button>
          <Button type="submit" disabled={!ready}>
            {busy ? texts.busy : texts.submit}
          </Button>
        </footer>
      </form>
    </Dialog>
  )
}
