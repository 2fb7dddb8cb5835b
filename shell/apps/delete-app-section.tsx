/*
 * The danger zone of the settings: a section that names the current app and, once its button is
 * pressed, a dialog in which that name has to be typed out. A match closes the dialog and starts
 * `trashFromSettings`. A failure then shows up in the section's alert, which reads the workspace
 * store's error.
 */
import { Trash2 } from 'lucide-react'
import { useState } from 'react'
import { Alert } from '../controls/alert.tsx'
import { Button } from '../controls/button.tsx'
import { Dialog, DialogDescription, DialogTitle } from '../controls/dialog.tsx'
import { TextField } from '../controls/text-field.tsx'
import { deleteTexts } from '../settings/texts.ts'
import { trashFromSettings } from './app-removal.ts'
import { useWorkspaceStore } from './workspace-store.ts'

function ConfirmTrash(props: { id: string; name: string; onClose(): void }) {
  const { id, name, onClose } = props
  // Starts empty at each asking, because the dialog is mounted only while `asking` is true.
  const [typed, setTyped] = useState('')
  return (
    <Dialog open onOpenChange={onClose} described className="max-w-md">
      <form
        className="flex flex-col gap-4 p-6"
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and load the page anew.
          event.preventDefault()
          // The same strict comparison that disables the button: for "Garden" neither "garden" nor
          // "Garden " is enough.
          if (typed !== name) return
          onClose()
          // Not awaited: the dialog is closed by now, and the outcome is told by a toast or the
          // section's alert.
          void trashFromSettings(id, name)
        }}
      >
        <DialogTitle className="pr-8 text-lg wrap-anywhere">{deleteTexts.question(name)}</DialogTitle>
        <DialogDescription className="text-soft wrap-anywhere">
          {deleteTexts.type}{' '}
          <strong className="cursor-text font-semibold whitespace-pre-wrap text-ink select-all">
            {name}
          </strong>{' '}
          {deleteTexts.toConfirm}
        </DialogDescription>
        <TextField
          label={deleteTexts.field}
          autoFocus
          autoComplete="off"
          spellCheck={false}
          value={typed}
          onChange={(event) => setTyped(event.target.value)}
        />
        <footer className="mt-1 flex justify-end gap-2">
          <Button variant="outline" onClick={onClose}>
            {deleteTexts.cancel}
          </Button>
          <Button type="submit" variant="destructive" disabled={typed !== name}>
            {deleteTexts.confirm}
          </Button>
        </footer>
      </form>
    </Dialog>
  )
}

export function DeleteAppSection() {
  const { identity, switching, error } = useWorkspaceStore()
  const [asking, setAsking] = useState(false)
  // For an app without a name this text is shown in the question and is also what must be typed.
  const name = identity?.name || deleteTexts.unnamed
  return (
    <section className="flex flex-col items-start gap-4 rounded-xl border border-danger bg-danger-wash p-5">
      <div className="flex max-w-full flex-col gap-1">
        <h3 className="wrap-anywhere">{deleteTexts.title(name)}</h3>
        <p>{deleteTexts.text}</p>
      </div>
      <Alert text={error} />
      <Button variant="destructive" disabled={!identity?.id || switching} onClick={() => setAsking(true)}>
        <Trash2 size={16} aria-hidden />
        {deleteTexts.open}
      </Button>
      {asking && identity && <ConfirmTrash id={identity.id} name={name} onClose={() => setAsking(false)} />}
    </section>
  )
}
