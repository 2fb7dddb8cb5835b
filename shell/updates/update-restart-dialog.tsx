/*
 * Renders nothing until the stored status asks for a restart, then a dialog that stays open for as
 * long as the status does so. Without a failure it shows only text; in the state `error` the
 * status message and two buttons come in. Both buttons go through `act`, so their result ends in
 * the store that this component reads.
 */
import { Button } from '../controls/button.tsx'
import { Dialog, DialogDescription, DialogTitle } from '../controls/dialog.tsx'
import { restartTexts, updateTexts } from './texts.ts'
import { useUpdateStore } from './update-store.ts'
import { act } from './update-view.ts'

/** All work has been stopped: only a restart leads on from here. */
export function UpdateRestartDialog() {
  const status = useUpdateStore((updates) => updates.status)
  // A null status, as before the first answer, counts as no restart required.
  if (!status?.restartRequired) return null
  const failed = status.state === 'error'
  return (
    <Dialog open locked described className="max-w-md gap-2 p-6">
      <DialogTitle className="text-lg">{failed ? restartTexts.failedTitle : restartTexts.title}</DialogTitle>
      <DialogDescription aria-live="polite" className="text-soft">
        {failed ? status.message : restartTexts.text}
      </DialogDescription>
      {failed && (
        <footer className="mt-3 flex justify-end gap-2">
          <Button variant="outline" onClick={() => act('appUpdateRestart')}>
            {restartTexts.retry}
          </Button>
          <Button onClick={() => act('appUpdateRestartNormally')}>{updateTexts.restartNormally}</Button>
        </footer>
      )}
    </Dialog>
  )
}
