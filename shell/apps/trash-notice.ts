import { toast } from 'sonner'
import { deleteTexts } from '../settings/texts.ts'
import { useWorkspaceStore } from './workspace-store.ts'

// Moving the open app to the Trash reloads the page before the call is answered, so the next page shows the toast.
const STORAGE_KEY = 'quorlin-trashing'

/** Names the app that is being moved to the Trash, for the next page; null when the move has failed. */
export function rememberTrashing(id: string | null): void {
  try {
    if (id === null) sessionStorage.removeItem(STORAGE_KEY)
    else sessionStorage.setItem(STORAGE_KEY, id)
  } catch {
    // Without storage only the toast is lost.
  }
}

/** To be called once the lists of apps are loaded. */
export function tellTrashed(): void {
  const id = trashingId()
  rememberTrashing(null)
  const trashed = useWorkspaceStore.getState().trash.find((app) => app.localWorkspaceId === id)
  if (trashed) toast.success(deleteTexts.done(trashed.name))
}

function trashingId(): string | null {
  try {
    return sessionStorage.getItem(STORAGE_KEY)
  } catch {
    return null
  }
}
