/*
 * Builds one small store per open form: new app, onboarding and rename. The first two share
 * `createAppForm`, which guards a submit, raises `busy`, hands the trimmed name to its own `save`
 * step and turns a failure into text. The saves go through the workspace store, and onboarding
 * applies or rolls back a design before it does so. Rename follows the same pattern with its own
 * store.
 */
import { createStore, type StoreApi } from 'zustand/vanilla'
import { shellApi } from '../bridge/bridge.ts'
import { failureMessage, toastFailure, unwrapResult } from '../bridge/call-results.ts'
import { useDesignPackStore } from '../designs/design-pack-store.ts'
import { isValidAppName } from './app-name.ts'
import { untitledApp } from './texts.ts'
import { useWorkspaceStore } from './workspace-store.ts'

const DEFAULT_DESIGN = 'theme.base'

/** An app's first name and look, asked for by the onboarding and by "New app" alike. */
export interface AppForm {
  name: string
  designId: string
  busy: boolean
  error: string
  setName(name: string): void
  chooseDesign(id: string): void
  /** With null the app keeps the design it has. */
  submit(designId: string | null): Promise<void>
}

/**
 * A chosen design counts only while it is among the given packs. Null passes without that lookup,
 * so skipping works even with an empty list.
 */
export function canSubmit(
  { name, busy }: AppForm,
  designId: string | null,
  packs: { id: string }[],
): boolean {
  return !busy && isValidAppName(name) && (designId === null || packs.some((pack) => pack.id === designId))
}

function createAppForm(
  name: string,
  save: (name: string, designId: string | null) => Promise<void>,
  failed: (failure: unknown) => string,
): StoreApi<AppForm> {
  return createStore<AppForm>()((set, get) => ({
    name,
    designId: DEFAULT_DESIGN,
    busy: false,
    error: '',
    setName: (name) => set({ name }),
    chooseDesign: (designId) => set({ designId }),
    async submit(designId) {
      // Asked again at the moment of the call, so a second submit during a running one ends here.
      if (!canSubmit(get(), designId, useDesignPackStore.getState().packs)) return
      set({ busy: true, error: '' })
      try {
        await save(get().name.trim(), designId)
      } catch (failure) {
        set({ error: failed(failure) })
      } finally {
        set({ busy: false })
      }
    },
  }))
}

export function createNewAppForm(close: () => void): StoreApi<AppForm> {
  const save = async (name: string, designId: string | null) => {
    // `create` throws when it fails, so the form closes only after a success.
    await useWorkspaceStore.getState().create(name, designId)
    close()
  }
  return createAppForm(untitledApp, save, (failure) => {
    toastFailure(failure)
    // The toast has told the failure, so the form shows no second message.
    return ''
  })
}

export function createOnboardingForm(): StoreApi<AppForm> {
  // The first checkpoint shows the app as it was before any design was tried here.
  let checkpointId: string | null = null

  const save = async (name: string, designId: string | null) => {
    const designs = useDesignPackStore.getState()
    if (designId !== null) {
      const change = await designs.initialize(designId)
      // Keeps the first id: if two tries give "a" and then "b", skipping afterwards rolls back to
      // "a". It also outlives a failing `complete`, so a retry can still undo the design.
      checkpointId ??= change.recoveryCheckpointId ?? null
    } else if (checkpointId !== null) {
      unwrapResult(await shellApi().designPackRollback({ checkpointId }))
      // Cleared only after the rollback went through; the next design tried then sets a new
      // starting point.
      checkpointId = null
      await designs.load()
    }
    await useWorkspaceStore.getState().complete(name)
  }
  return createAppForm(useWorkspaceStore.getState().identity?.name || untitledApp, save, failureMessage)
}

export interface RenameForm {
  name: string
  saving: boolean
  error: string
  setName(name: string): void
  save(): Promise<void>
}

export function canRename({ name, saving }: RenameForm, currentName: string): boolean {
  // Typing "Garden " for "Garden" is no change, since the blanks are trimmed before comparing.
  return !saving && isValidAppName(name) && name.trim() !== currentName
}

export function createRenameForm(id: string, currentName: string, close: () => void): StoreApi<RenameForm> {
  return createStore<RenameForm>()((set, get) => ({
    name: currentName,
    saving: false,
    error: '',
    setName: (name) => set({ name }),
    async save() {
      if (!canRename(get(), currentName)) return
      set({ saving: true, error: '' })
      try {
        await useWorkspaceStore.getState().rename(id, get().name.trim())
        close()
      } catch (failure) {
        // After a success `saving` stays true, which blocks another save while the form goes away.
        set({ error: failureMessage(failure), saving: false })
      }
    },
  }))
}
