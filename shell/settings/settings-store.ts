/*
 * Holds the state of the settings page and the calls to the host that fill it. A login runs in
 * startLogin from its call to its answer, while handleAuthLoginEvent adds the links, messages and
 * prompts that arrive in between. A flow that wasn't failed reloads the provider cards after a
 * short delay, and that reload takes the flow's card away. authFlowPending is what tells a running
 * flow from a finished one that is still shown. Failures end as a toast, as a line of the flow or,
 * for recovery, as a status.
 */
import { create } from 'zustand'
import type { AuthLoginEvent, AuthStatus } from '../../host/core/records/assistant-records.ts'
import type { RecoveryProgress, RecoveryStatus } from '../../host/core/records/recovery-records.ts'
import type { CheckpointEntry } from '../../host/core/records/source-records.ts'
import { shellApi } from '../bridge/bridge.ts'
import { failureMessage, runInBackground, toastFailure, unwrapResult } from '../bridge/call-results.ts'
import { flowTexts } from '../models/texts.ts'

/** How long the last line of a flow stays before the cards are shown again. */
const CLOSE_AFTER_MS = { finished: 700, cancelled: 1600 }

export interface FlowLine {
  id: string
  text: string
  href?: string
  tone?: 'ok' | 'err'
}

/**
 * A prompt that waits for input. `id` is made here and only serves to remove the item; flowId and
 * promptId come from the host's event.
 */
export interface FlowItem {
  id: string
  kind: 'manual-input'
  flowId: string
  promptId: string
  message: string
  placeholder?: string
}

interface SettingsFields {
  providerStatus: AuthStatus | null
  checkpointList: CheckpointEntry[]
  recoveryStatus: RecoveryStatus | null
  recoveryProgress: RecoveryProgress | null
  /** A card shows an installation or sign-in, running or finished. */
  authFlowMode: boolean
  authFlowPending: boolean
  authProvider: string | null
  /** Known from the flow's first event until its end. */
  flowId: string | null
  flowLines: FlowLine[]
  flowItems: FlowItem[]
  keyProvider: string
  keyValue: string
}

interface Settings extends SettingsFields {
  loadModelProviders(): Promise<void>
  setProviderStatus(status?: AuthStatus): void
  handleAuthLoginEvent(event: AuthLoginEvent): void
  startLogin(provider: string, step?: 'install' | 'connect'): Promise<void>
  cancelLogin(): void
  exitFlow(): void
  removeFlowItem(id: string): void
  saveApiKey(): Promise<boolean>
  setForm(fields: Partial<SettingsFields>): void
  loadCheckpoints(): Promise<void>
  loadRecovery(): Promise<void>
}

/**
 * Spread into the first state and into every reset. Its arrays are shared between resets, which
 * works because lines and items are added by building new arrays, never by pushing.
 * authFlowPending is left out, so exitFlow doesn't change it.
 */
const NO_FLOW = { authFlowMode: false, authProvider: null, flowId: null, flowLines: [], flowItems: [] }

/**
 * Keeps the chosen provider as long as it takes an API key, else falls back to the first that
 * does. If only b and c take keys, 'c' stays 'c', while '' or 'a' becomes 'b'; if none does, the
 * result is ''.
 */
function chooseKeyProvider({ providers }: AuthStatus, chosen: string): string {
  const offering = providers.filter(({ auth }) => auth.some(({ type }) => type === 'api_key'))
  return (offering.find(({ id }) => id === chosen) ?? offering[0])?.id ?? ''
}

export const useSettingsStore = create<Settings>()((set, get) => {
  const addLine = (line: Omit<FlowLine, 'id'>) =>
    set({ flowLines: [...get().flowLines, { id: crypto.randomUUID(), ...line }] })

  // A new flow may have started before the timer of the last one fires; it must not be disturbed
  // by that timer.
  function reloadUnlessPending(): void {
    if (!get().authFlowPending) void get().loadModelProviders()
  }

  return {
    providerStatus: null,
    checkpointList: [],
    recoveryStatus: null,
    recoveryProgress: null,
    ...NO_FLOW,
    authFlowPending: false,
    keyProvider: '',
    keyValue: '',

    async loadModelProviders() {
      try {
        const providerStatus = unwrapResult(await shellApi().authStatus())
        set({ providerStatus, keyProvider: chooseKeyProvider(providerStatus, get().keyProvider) })
        // Asked after the answer has come, so a flow that began during the call keeps its card.
        if (!get().authFlowPending) set({ authFlowMode: false, authProvider: null })
      } catch (failure) {
        toastFailure(failure)
      }
    },
    setProviderStatus: (status) => set({ providerStatus: status ?? null }),

    handleAuthLoginEvent(event) {
      // Done for every type of event, so that even one that adds no line makes the flow
      // cancellable.
      set({ flowId: event.flowId })
      if (event.type === 'auth') addLine({ text: flowTexts.page, href: event.url })
      if (event.type === 'progress') addLine({ text: event.message })
      if (event.type === 'manual-input') {
        const { type: kind, flowId, promptId, placeholder } = event
        const message = event.message || flowTexts.prompt
        const item = { id: crypto.randomUUID(), kind, flowId, promptId, message, placeholder }
        set({ flowItems: [...get().flowItems, item] })
      }
    },
    async startLogin(provider, step = 'connect') {
      // Starts from NO_FLOW, so that no lines or prompts of an earlier flow are left under the new
      // one.
      set({ ...NO_FLOW, authFlowMode: true, authFlowPending: true, authProvider: provider })
      try {
        const { cancelled } = unwrapResult(await shellApi().authLogin({ provider, step }))
        addLine(cancelled ? { text: flowTexts.cancelled } : { text: flowTexts.finished[step], tone: 'ok' })
        setTimeout(reloadUnlessPending, CLOSE_AFTER_MS[cancelled ? 'cancelled' : 'finished'])
      } catch (failure) {
        // No timer is set here: the error stays until the flow is exited, another one starts or
        // the cards are reloaded.
        addLine({ text: failureMessage(failure), tone: 'err' })
      }
      // Reached after success, cancellation and failure alike, as the catch doesn't rethrow. The
      // mode, the provider and the lines remain, so that the outcome can still be read.
      set({ flowId: null, flowItems: [], authFlowPending: false })
    },
    cancelLogin() {
      const { flowId } = get()
      if (flowId) runInBackground(shellApi().authLoginCancel({ flowId }))
    },
    exitFlow: () => set(NO_FLOW),
    removeFlowItem: (id) => set({ flowItems: get().flowItems.filter((item) => item.id !== id) }),

    async saveApiKey() {
      const provider = get().keyProvider
      const key = get().keyValue.trim()
      if (provider === '' || key === '') return false
      try {
        // The provider and key were read before the call, so edits in the form meanwhile don't
        // change what is sent.
        const { status } = unwrapResult(await shellApi().authSetKey({ provider, key }))
        set({ providerStatus: status })
        // The form may be another provider's by now.
        if (get().keyProvider === provider) set({ keyValue: '' })
        return true
      } catch (failure) {
        toastFailure(failure)
        return false
      }
    },
    setForm: (fields) => set(fields),

    async loadCheckpoints() {
      try {
        set({ checkpointList: unwrapResult(await shellApi().checkpointsList()) })
      } catch (failure) {
        toastFailure(failure)
      }
    },
    async loadRecovery() {
      let recoveryStatus: RecoveryStatus
      try {
        const answer = await shellApi().recoveryStatus()
        // A refusal by the host and a call that throws both become an unavailable status with its
        // message, so the reason is kept in the state instead of passing by in a toast.
        recoveryStatus = answer.ok ? answer.value : { available: false, error: answer.message }
      } catch (failure) {
        recoveryStatus = { available: false, error: failureMessage(failure) }
      }
      set({ recoveryStatus, recoveryProgress: null })
    },
  }
})
