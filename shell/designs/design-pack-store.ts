/*
 * Keeps the design catalogue, the active design and the checkpoint for undoing, and asks the host
 * for changes. All three kinds of change run through one helper that sets the busy flag, calls the
 * host, takes over its answer and loads the catalogue again. A failed load only leaves its message
 * in the store, while a failed change is also thrown on to the caller.
 */
import { create } from 'zustand'
import type {
  DesignChange,
  DesignPackManifest,
  DesignPackView,
} from '../../host/core/records/design-records.ts'
import { shellApi } from '../bridge/bridge.ts'
import { failureMessage, unwrapResult } from '../bridge/call-results.ts'
import { newestAnswer } from '../bridge/newest-answer.ts'
import { designTexts } from './texts.ts'

interface DesignPacks {
  packs: DesignPackView[]
  active: DesignPackManifest | null
  loading: boolean
  applying: boolean
  error: string | null
  /** The checkpoint taken before the last design change: where "Restore previous" returns to. */
  lastCheckpoint: string | null

  load(): Promise<void>
  initialize(id: string): Promise<DesignChange>
  activate(id: string): Promise<DesignChange>
  rollback(): Promise<DesignChange>
}

export const useDesignPackStore = create<DesignPacks>()((set, get) => {
  const startLoad = newestAnswer()

  async function change(
    call: () => Promise<DesignChange>,
    checkpointAfter: (answer: DesignChange) => string | null,
  ): Promise<DesignChange> {
    set({ applying: true, error: null })
    try {
      const answer = await call()
      set({ active: answer.active, lastCheckpoint: checkpointAfter(answer) })
      // A failed load stores its message and does not throw, so it cannot turn a finished change
      // into a failed one.
      await get().load()
      return answer
    } catch (failure) {
      // A load during the change may have seen the new design, which has been taken back since.
      await get().load()
      // Must come after the load, which sets error to null when it succeeds and would wipe this
      // message.
      set({ error: failureMessage(failure) })
      throw failure
    } finally {
      // Cleared only after the reload, so the controls stay blocked until the catalogue has been
      // asked for again.
      set({ applying: false })
    }
  }

  return {
    packs: [],
    active: null,
    loading: false,
    applying: false,
    error: null,
    lastCheckpoint: null,

    async load() {
      // Taken before the call and asked after it, so that an overtaken answer does not replace
      // newer packs or errors.
      const isNews = startLoad()
      set({ loading: true })
      try {
        const { packs, active } = unwrapResult(await shellApi().designPacksCatalog())
        if (isNews())
          set({ packs, active, lastCheckpoint: active?.migration?.checkpointId ?? null, error: null })
      } catch (failure) {
        if (isNews()) set({ error: failureMessage(failure) })
      } finally {
        set({ loading: false })
      }
    },

    initialize: (id) =>
      change(
        async () => unwrapResult(await shellApi().designPackInitialize({ id })),
        (answer) => answer.recoveryCheckpointId ?? null,
      ),

    // An answer without a recovery checkpoint keeps the one already known, where initialize would
    // set null.
    activate: (id) =>
      change(
        async () => unwrapResult(await shellApi().designPackTransition({ id })),
        (answer) => answer.recoveryCheckpointId ?? get().lastCheckpoint,
      ),

    async rollback() {
      const checkpointId = get().lastCheckpoint
      if (checkpointId === null) throw new Error(designTexts.nothingToRestore)
      return change(
        async () => unwrapResult(await shellApi().designPackRollback({ checkpointId })),
        () => null,
      )
    },
  }
})
