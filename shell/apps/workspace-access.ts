import { create } from 'zustand'
import type { WorkspaceAccessState } from '../../host/core/records/app-records.ts'
import { shellApi } from '../bridge/bridge.ts'
import { useSharingStore } from '../sharing/sharing-store.ts'
import { accessTexts } from './texts.ts'
import { useWorkspaceStore } from './workspace-store.ts'

const REFRESH_INTERVAL_MS = 30_000

interface WorkspaceAccess {
  access: WorkspaceAccessState | null
  loading: boolean
}

export const useWorkspaceAccess = create<WorkspaceAccess>()(() => ({ access: null, loading: true }))

/** An app whose access nobody could read does not run. */
function unreadable(message: string): WorkspaceAccessState {
  return {
    state: 'blocked',
    code: 'WORKSPACE_ACCESS_STATUS_UNAVAILABLE',
    message,
    remoteSyncAllowed: false,
    runtimeAllowed: false,
    detached: false,
    detachedAt: null,
  }
}

function isAccessState(candidate: unknown): candidate is WorkspaceAccessState {
  return (
    typeof candidate === 'object' &&
    candidate !== null &&
    !('error' in candidate) &&
    'state' in candidate &&
    typeof candidate.state === 'string'
  )
}

function accept(candidate: unknown): void {
  if (isAccessState(candidate)) useWorkspaceAccess.setState({ access: candidate, loading: false })
}

/** Asks anew whenever another app becomes the open one; an answer about an earlier app is dropped. */
export function followWorkspaceAccess(): () => void {
  let asked: string | null = null

  function refreshSharing() {
    if (asked !== null) void useSharingStore.getState().refreshStatus()
  }

  async function ask(id: string) {
    try {
      const answer = await shellApi().workspaceAccessStatus()
      if (asked === id) accept(answer.ok ? answer.value : unreadable(answer.message))
    } catch {
      if (asked === id) accept(unreadable(accessTexts.unreadable))
    }
    if (asked === id) refreshSharing()
  }

  function follow() {
    const { activeId } = useWorkspaceStore.getState()
    if (activeId === asked) return
    asked = activeId
    useWorkspaceAccess.setState({ access: null, loading: true })
    if (activeId !== null) void ask(activeId)
  }

  const stopEvents = shellApi().onWorkspaceAccessChanged(accept)
  const stopStore = useWorkspaceStore.subscribe(follow)
  // Only a new status counts: the one that is stored may be older than the last event.
  const stopSharing = useSharingStore.subscribe(({ status }, before) => {
    if (status !== before.status) accept(status?.access)
  })
  const timer = setInterval(refreshSharing, REFRESH_INTERVAL_MS)
  follow()
  return () => {
    asked = null
    stopEvents()
    stopStore()
    stopSharing()
    clearInterval(timer)
  }
}

/** Until the open app is known to be allowed to run, only the title bar and one message are shown. */
export function isRestricted(activeId: string | null, { access, loading }: WorkspaceAccess): boolean {
  return activeId === null || loading || access?.runtimeAllowed === false
}
