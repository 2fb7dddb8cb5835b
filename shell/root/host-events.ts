/*
 * Connects events from the host to the stores that hold the window's state. A table maps each
 * subscription method to its reaction, and followHostEvents registers them all and returns one
 * function that ends them. Most reactions set a value from the event or reload a list, and they
 * look the store up when the event arrives.
 */
import type { ShellApi } from '../../host/core/ipc/channels.ts'
import { useWorkspaceStore } from '../apps/workspace-store.ts'
import { shellApi } from '../bridge/bridge.ts'
import { toastFailure } from '../bridge/call-results.ts'
import { useChatStore } from '../chat/chat-store.ts'
import { useConversationListStore } from '../chat/conversations/conversation-store.ts'
import { showConnectionActivationToast } from '../connections/activation-toast.ts'
import { useDesignPackStore } from '../designs/design-pack-store.ts'
import { receiveModels } from '../models/model-events.ts'
import { useSettingsStore } from '../settings/settings-store.ts'
import { useSharingStore } from '../sharing/sharing-store.ts'
import { useShellUiStore } from '../ui-state/shell-ui-store.ts'

/**
 * Keeps only the methods whose names begin with 'on' and takes the type of their first parameter,
 * the listener. A misspelt event name or a wrong payload in the table below is thus a type error.
 */
type Subscriptions = {
  [M in keyof ShellApi as M extends `on${string}` ? M : never]: Parameters<ShellApi[M]>[0]
}

const reactions: Partial<Subscriptions> = {
  onWorkspaceIdentityChanged: (identity) => useWorkspaceStore.getState().setIdentity(identity),
  onAgentEvent: (event) => {
    useChatStore.getState().applyEvent(event)
    // A finished run also refreshes the sharing status, after the chat has taken in the event.
    if (event.type === 'done') void useSharingStore.getState().refreshStatus()
    // openNewest waits for the refresh, because the new conversation has to be in the list before
    // it can be opened.
    const { refresh, openNewest } = useConversationListStore.getState()
    // A restore has opened a new chat on the host, and this message begins it.
    if (event.type === 'activity' && event.category === 'recovery') void refresh().then(openNewest)
  },
  onConversationsChanged: () => void useConversationListStore.getState().refresh(),
  onZenChanged: ({ zen }) => useShellUiStore.getState().setZen(Boolean(zen)),
  onRuntimeSetupStatus: (status) => useShellUiStore.getState().setRuntimeSetupStatus(status),
  onAppRuntimeStatus: (status) => useShellUiStore.getState().setRuntimeStatus(status),
  onReloadApp({ ifMissed }) {
    // With ifMissed set, the change is handed to followChange and the frame is not reloaded here.
    // Otherwise the frame is refreshed at once, and a failure is shown as a toast.
    const { followChange, refreshFrame } = useShellUiStore.getState()
    if (ifMissed) followChange(ifMissed)
    else void refreshFrame().catch(toastFailure)
  },
  onModelsChanged: receiveModels,
  onAuthChanged: ({ status }) => useSettingsStore.getState().setProviderStatus(status),
  onAuthLoginEvent: (event) => useSettingsStore.getState().handleAuthLoginEvent(event),
  onCheckpointsChanged: () => {
    void useSettingsStore.getState().loadCheckpoints()
    // A restored source may have another design.
    void useDesignPackStore.getState().load()
    // The three reloads run independently; none waits for another.
    void useSharingStore.getState().refreshStatus()
  },
  onWorkspacesChanged: () => void useWorkspaceStore.getState().load(),
  onDesignPacksChanged: () => void useDesignPackStore.getState().load(),
  onBugReportRequested: () => useShellUiStore.getState().openBugReport(),
  onWorkspaceTransition: ({ step }) => useWorkspaceStore.getState().transition(step),
  onConnectionActivationRequired: showConnectionActivationToast,
}

/** Feeds the host's events into the stores for as long as the page lives. */
export function followHostEvents(): () => void {
  const api = shellApi()
  // Object.entries loses the link between a method's name and its listener type, so the cast
  // restores a callable shape.
  const stops = Object.entries(reactions).map(([method, reaction]) =>
    (api[method as keyof Subscriptions] as (listener: unknown) => () => void)(reaction),
  )
  // A subscription that returned something other than a function is skipped, so it cannot break
  // off the clean-up of the rest.
  return () => {
    for (const stop of stops) if (typeof stop === 'function') stop()
  }
}
