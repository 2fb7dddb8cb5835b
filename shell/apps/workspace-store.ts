/*
 * Keeps the page's picture of the apps on this computer: the open one, the others, the Trash, and
 * whether a switch is under way. Actions call the host over the bridge, unwrap the answer, which
 * throws on a failure, and mostly finish by loading the lists again. Some actions pass a failure
 * on to their caller, others only store it in `error`.
 */
import { create } from 'zustand'
import type { IpcResult } from '../../host/core/ipc/ipc-result.ts'
import type { WorkspaceIdentityView, WorkspaceRecord } from '../../host/core/records/app-records.ts'
import { shellApi } from '../bridge/bridge.ts'
import { failureCode, failureMessage, unwrapResult } from '../bridge/call-results.ts'
import { newestAnswer } from '../bridge/newest-answer.ts'

interface Workspaces {
  identity: WorkspaceIdentityView | null
  loading: boolean
  workspaces: WorkspaceRecord[]
  trash: WorkspaceRecord[]
  /**
   * Set together with `identity` and equal to its id.
   */
  activeId: string | null
  switching: boolean
  /** What the switch is doing, when that takes long. */
  switchStep: string | null
  error: string | null

  load(): Promise<void>
  setIdentity(identity: WorkspaceIdentityView): void
  complete(name: string): Promise<void>
  /**
   * Rejects after a failure, so that a form can stay open; `open` and `restore` only store the
   * message.
   */
  create(name: string, designPackId?: string | null): Promise<void>
  open(id: string): Promise<void>
  rename(id: string, name: string): Promise<void>
  /**
   * False means the move failed and `error` says why.
   */
  trashWorkspace(id: string): Promise<boolean>
  restore(id: string): Promise<void>
  permanentlyDelete(id: string): Promise<void>
  transition(step?: string): void
  switchFailed(failure: unknown): void
}

export const useWorkspaceStore = create<Workspaces>()((set, get) => {
  // Shared by all loads, so that each can tell whether a later one has started.
  const startLoad = newestAnswer()

  return {
    identity: null,
    loading: true,
    workspaces: [],
    trash: [],
    activeId: null,
    switching: false,
    switchStep: null,
    error: null,

    async load() {
      // Taken before the first await, so that loads are ranked by when they started, not by when
      // they were answered.
      const isNews = startLoad()
      try {
        const [list, view] = await Promise.all([
          shellApi().workspaceList({ includeTrash: true }),
          shellApi().workspaceIdentity(),
        ])
        // Both answers are unwrapped before anything is set, so a failure in either leaves the old
        // lists untouched.
        const records = unwrapResult(list)
        const identity = unwrapResult(view)
        if (!isNews()) return
        set({
          workspaces: records.filter((record) => record.lifecycle === 'active'),
          trash: records.filter((record) => record.lifecycle === 'trash'),
          identity,
          activeId: identity.id,
          error: null,
        })
      } catch (failure) {
        // The failure of an outdated load is dropped as well, or it would put an error over newer
        // lists.
        if (isNews()) set({ error: failureMessage(failure) })
      } finally {
        // `load` never raises this flag again, so a later reload does not bring back the first
        // waiting state.
        set({ loading: false })
      }
    },

    setIdentity(identity) {
      // The name is copied into the matching row too, so the list and the title agree before the
      // next load.
      set((state) => ({
        identity,
        activeId: identity.id,
        workspaces: state.workspaces.map((record) =>
          record.localWorkspaceId === identity.id ? { ...record, name: identity.name } : record,
        ),
      }))
    },

    async complete(name) {
      // A failed call throws to the form before anything here has changed.
      get().setIdentity(unwrapResult(await shellApi().workspaceCompleteOnboarding({ name })))
      await get().load()
    },

    // A switch that succeeds ends with a new page, so `switching` is only ever cleared by a failure.
    async create(name, designPackId = null) {
      set({ switching: true, error: null })
      try {
        unwrapResult(await shellApi().workspaceCreate({ name, designPackId, pendingOnboarding: false }))
      } catch (failure) {
        get().switchFailed(failure)
        set({ error: failureMessage(failure) })
        throw failure
      }
    },

    async open(id) {
      // The open app is already on this page, and raising `switching` for it would wait for a page
      // that need not come.
      if (id === get().activeId) return
      set({ switching: true, error: null })
      try {
        unwrapResult(await shellApi().workspaceOpen({ localWorkspaceId: id }))
      } catch (failure) {
        get().switchFailed(failure)
        set({ error: failureMessage(failure) })
      }
    },

    async rename(id, name) {
      // Without a catch: the failure goes to the rename form, which shows it and stays open.
      unwrapResult(await shellApi().workspaceRename({ localWorkspaceId: id, name }))
      await get().load()
    },

    async trashWorkspace(id) {
      set({ error: null })
      try {
        unwrapResult(await shellApi().workspaceTrash({ localWorkspaceId: id }))
      } catch (failure) {
        get().switchFailed(failure)
        set({ error: failureMessage(failure) })
        return false
      }
      // `load` catches its own failures, so the answer is true once the move worked, even if the
      // lists could not be read again.
      await get().load()
      return true
    },

    async restore(id) {
      try {
        unwrapResult(await shellApi().workspaceRestore({ localWorkspaceId: id }))
        await get().load()
      } catch (failure) {
        set({ error: failureMessage(failure) })
      }
    },

    async permanentlyDelete(id) {
      try {
        unwrapResult(await shellApi().workspaceDelete({ localWorkspaceId: id }))
        await get().load()
      } catch (failure) {
        set({ error: failureMessage(failure) })
      }
    },

    // Without a step the text of an earlier switch is cleared.
    transition: (step) => set({ switching: true, switchStep: step ?? null, error: null }),

    /** For every call that can switch apps: this page stays, unless another switch is still under way. */
    switchFailed(failure) {
      if (failureCode(failure) !== 'WORKSPACE_SWITCHING') set({ switching: false })
    },
  }
})

/** For a call that can open another app: after its failure this page stays, and must be usable again. */
export async function maySwitch<T>(call: Promise<IpcResult<T>>): Promise<IpcResult<T>> {
  const answer = await call
  // The failed answer itself is passed on, not an exception, and the caller still gets it back to
  // handle.
  if (!answer.ok) useWorkspaceStore.getState().switchFailed(answer)
  return answer
}
