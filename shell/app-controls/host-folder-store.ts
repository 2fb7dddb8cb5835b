/*
 * Keeps the folder grants that the host reports and carries out the calls that change them. Each
 * successful change takes over the whole list from the host's answer instead of editing it here. A
 * failed add leaves its text in the store, while failures of the other calls become toasts.
 */
import { toast } from 'sonner'
import { create } from 'zustand'
import type { FolderGrantView } from '../../host/core/records/source-records.ts'
import { shellApi } from '../bridge/bridge.ts'
import { failureMessage, toastFailure, unwrapResult } from '../bridge/call-results.ts'
import { folderTexts } from './texts.ts'

interface HostFolderStore {
  /** Revoked ones too. */
  folders: FolderGrantView[]
  /**
   * Covers an add from its start to its end; refresh and revoke neither set nor check it.
   */
  busy: boolean
  /** The operating system is showing its own question about the folder. */
  asking: boolean
  /**
   * Empty when there is nothing to show. A new add or a successful revocation clears it.
   */
  failure: string
  refresh(): Promise<void>
  add(mode: FolderGrantView['mode']): Promise<void>
  revoke(id: string): Promise<void>
}

/**
 * A grant without the granted field counts as granted; only an explicit false hides it.
 */
export function isListed({ granted, status }: FolderGrantView): boolean {
  return granted !== false && status !== 'revoked'
}

export const useHostFolderStore = create<HostFolderStore>()((set, get) => ({
  folders: [],
  busy: false,
  asking: false,
  failure: '',

  async refresh() {
    try {
      set({ folders: unwrapResult(await shellApi().hostFoldersList()) })
    } catch (failure) {
      toastFailure(failure)
    }
  },

  async add(mode) {
    // Nothing is awaited between this check and setting busy, so two quick clicks can't both pass.
    if (get().busy) return
    const api = shellApi()
    set({ busy: true, failure: '' })
    // Listens before the call is made, so that a question asked at once isn't missed.
    const stopListening = api.onHostFolderAccess(({ waiting }) => set({ asking: waiting }))
    try {
      const answer = unwrapResult(
        await (mode === 'write' ? api.hostFolderAddReadWrite() : api.hostFolderAddReadOnly()),
      )
      // Cancelling is no failure: no text and no toast, but the finally block still runs.
      if ('cancelled' in answer) return
      set({ folders: answer.folders })
      toast.success(folderTexts.added[mode])
    } catch (failure) {
      set({ failure: failureMessage(failure) || folderTexts.notAdded })
    } finally {
      stopListening()
      set({ busy: false, asking: false })
    }
  },

  async revoke(id) {
    try {
      const answer = unwrapResult(await shellApi().hostFolderRevoke({ id }))
      if ('folders' in answer) set({ folders: answer.folders, failure: '' })
    } catch (failure) {
      toastFailure(failure)
    }
  },
}))
