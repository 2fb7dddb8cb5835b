/*
 * Lets tests use the shell's stores without a browser, over a scripted host. The first import must
 * stay first: modules are evaluated in order, and a store such as the shell's reads `localStorage`
 * while it is being created. A test calls `freshPage` before it acts, scripts slow answers with
 * `lateAnswer` and reads messages through `lastToast`.
 */
import './without-storage.ts'
import { toast } from 'sonner'
import type { StoreApi, UseBoundStore } from 'zustand'
import { useWorkspaceAccess } from '../apps/workspace-access.ts'
import { useWorkspaceStore } from '../apps/workspace-store.ts'
import { useChatStore } from '../chat/chat-store.ts'
import { useDraftStore } from '../chat/composer/draft-store.ts'
import { useConversationListStore } from '../chat/conversations/conversation-store.ts'
import { useDesignPackStore } from '../designs/design-pack-store.ts'
import { useModelStore } from '../models/model-store.ts'
import { useSettingsStore } from '../settings/settings-store.ts'
import { useSharingStore } from '../sharing/sharing-store.ts'
import { useShellUiStore } from '../ui-state/shell-ui-store.ts'
import { useUpdateStore } from '../updates/update-store.ts'
import { createSmallHost, type HostOptions } from './small-host.ts'

/**
 * A store that isn't listed here carries its state from one test into the next.
 */
const stores = [
  useChatStore,
  useModelStore,
  useSettingsStore,
  useConversationListStore,
  useDraftStore,
  useDesignPackStore,
  useSharingStore,
  useShellUiStore,
  useUpdateStore,
  useWorkspaceAccess,
  useWorkspaceStore,
]

/** A page that has just been loaded, without a page: empty stores over a small host. */
export function freshPage(options: HostOptions = {}) {
  const host = createSmallHost(options)
  globalThis.quorlin = host.api
  // With `true` the initial state replaces the current one instead of being merged into it, so
  // optional fields that were set later, such as `bugReportIssue`, disappear too.
  for (const store of stores as unknown as UseBoundStore<StoreApi<object>>[])
    store.setState(store.getInitialState(), true)
  // Toasts live in the library's own shared state, which resetting the stores doesn't reach.
  toast.dismiss()
  return host
}

/** What the page's newest toast says. */
export function lastToast():
  | { type?: string; title?: unknown; description?: unknown; duration?: number; action?: { label: unknown } }
  | undefined {
  return toast.getHistory().at(-1) as ReturnType<typeof lastToast>
}

/** An answer that the test gives when it wants to. */
export function lateAnswer<T>() {
  // Put `answer` into the script and call `give` later. A promise settles once, so repeated calls
  // to the method share the same answer.
  const { promise, resolve } = Promise.withResolvers<T>()
  return { answer: () => promise, give: resolve }
}
