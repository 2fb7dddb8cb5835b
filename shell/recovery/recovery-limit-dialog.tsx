/*
 * Asks for a new storage limit and saves it through the shared actions. The typed text is the only
 * state: it is parsed on each render, and a null result marks the field, shows the message and
 * disables saving. The dialog closes itself after a successful save and stays open, with the text
 * kept, after a failed one.
 */
import { useState } from 'react'
import { Alert } from '../controls/alert.tsx'
import { Button } from '../controls/button.tsx'
import { Dialog, DialogDescription, DialogTitle } from '../controls/dialog.tsx'
import { TextField } from '../controls/text-field.tsx'
import type { RecoveryActions } from './recovery-actions.ts'
import { LIMIT_RANGE_GB, parseLimitBytes } from './storage-limit.ts'
import { limitTexts, recoveryTexts } from './texts.ts'

export function RecoveryLimitDialog(props: { gigabytes: number; actions: RecoveryActions; onClose(): void }) {
  const { gigabytes, actions, onClose } = props
  // Kept as text so that an empty or half-typed number can stand in the field. The gigabytes prop
  // is only the starting value; a later change of it doesn't show.
  const [typed, setTyped] = useState(String(gigabytes))
  const limitBytes = parseLimitBytes(typed)
  // Must be the same string as the key that setLimit passes to act, or the dialog would stay
  // unlocked while saving.
  const saving = actions.pending === 'storage-limit'
  return (
    <Dialog open onOpenChange={onClose} locked={saving} described className="max-w-md">
      <form
        noValidate
        className="flex flex-col gap-4 p-6"
        onSubmit={async (event) => {
          event.preventDefault()
          // The form has noValidate, so this null check, not the browser, keeps an invalid limit
          // from being sent.
          if (limitBytes !== null && (await actions.setLimit(limitBytes))) onClose()
        }}
      >
        <DialogTitle className="pr-8 text-lg">{limitTexts.title}</DialogTitle>
        <DialogDescription className="text-soft">{limitTexts.description}</DialogDescription>
        <TextField
          label={limitTexts.field}
          type="number"
          {...LIMIT_RANGE_GB}
          step="any"
          autoFocus
          value={typed}
          disabled={saving}
          aria-invalid={limitBytes === null}
          onChange={(event) => setTyped(event.target.value)}
        />
        <Alert text={limitBytes === null ? limitTexts.invalid : null} />
        <footer className="mt-1 flex justify-end gap-2">
          <Button variant="outline" disabled={saving} onClick={onClose}>
            {recoveryTexts.cancel}
          </Button>
          <Button type="submit" disabled={saving || limitBytes === null}>
            {saving ? limitTexts.saving : limitTexts.save}
          </Button>
        </footer>
      </form>
    </Dialog>
  )
}
