/*
 * Takes apps away: into the Trash, out of it for good, or as a local copy whose access has ended.
 * The menu paths ask first and leave failures to the workspace store's `error`, the settings path
 * tells its outcome by toast, and the local copy calls the bridge itself and keeps its own busy
 * flag and error.
 */
import { toast } from 'sonner'
import { createStore } from 'zustand/vanilla'
import { shellApi } from '../bridge/bridge.ts'
import { failureMessage, unwrapResult } from '../bridge/call-results.ts'
import { deleteTexts } from '../settings/texts.ts'
import { useShellUiStore } from '../ui-state/shell-ui-store.ts'
import { accessTexts, switcherTexts } from './texts.ts'
import { rememberTrashing } from './trash-notice.ts'
import { useWorkspaceStore } from './workspace-store.ts'

/** The window answers these questions with what the person chose in a message box. */
const confirmed = (question: string) => globalThis.confirm(question)

export async function trashAfterQuestion(id: string, name: string): Promise<void> {
  if (confirmed(switcherTexts.trashQuestion(name))) await useWorkspaceStore.getState().trashWorkspace(id)
}

export async function deleteAfterQuestion(id: string, name: string): Promise<void> {
  if (confirmed(switcherTexts.deleteQuestion(name))) await useWorkspaceStore.getState().permanentlyDelete(id)
}

/** The Delete tab: the name was typed out, so there is no further question. */
export async function trashFromSettings(id: string, name: string): Promise<void> {
  // Has to come before the call, because the page may be gone by the time the answer arrives.
  rememberTrashing(id)
  if (await useWorkspaceStore.getState().trashWorkspace(id)) {
    useShellUiStore.getState().setSettingsOpen(false)
    toast.success(deleteTexts.done(name))
    return
  }
  rememberTrashing(null)
  // `trashWorkspace` answers false instead of throwing, so the reason has to be read from the
  // store.
  const { error } = useWorkspaceStore.getState()
  if (error) toast.error(error)
}

export interface LocalCopy {
  deleting: boolean
  error: string
  delete(): Promise<void>
}

/** The one thing left to do with an app whose access was removed. */
export function createLocalCopy() {
  return createStore<LocalCopy>()((set, get) => ({
    deleting: false,
    error: '',
    async delete() {
      const { activeId, switchFailed } = useWorkspaceStore.getState()
      // The question comes last, so nobody is asked without an open app or while a deletion is
      // running.
      if (activeId === null || get().deleting || !confirmed(accessTexts.deleteQuestion)) return
      set({ deleting: true, error: '' })
      try {
        unwrapResult(await shellApi().workspaceTrash({ localWorkspaceId: activeId, deletePermanently: true }))
      } catch (failure) {
        switchFailed(failure)
        // Only a failure lowers `deleting`; after a success it stays up and a second deletion
        // cannot start.
        set({ error: failureMessage(failure), deleting: false })
      }
    },
  }))
}
