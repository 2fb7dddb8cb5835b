/*
 * Plays the host for the page out of one `HostState`: a list of apps, the id of the open one, the
 * active design and the zen flag. `createSmallHost` turns it into scripted answers; those written
 * as functions look at the state when a call comes in, the plain ones stay the same for the host's
 * whole life. Changes go through a few inner functions that alter the state and send the page its
 * events before the answer returns. The builders above fill complete records from the few fields a
 * test cares about.
 */
import type {
  WorkspaceAccessState,
  WorkspaceIdentityView,
  WorkspaceRecord,
} from '../../host/core/records/app-records.ts'
import type { ThinkingLevel } from '../../host/core/records/assistant-records.ts'
import type { AppRuntimeStatus } from '../../host/core/records/runtime-records.ts'
import type { FolderGrantView } from '../../host/core/records/source-records.ts'
import { chatAnswers, type StoredChat } from '../chat/testing/chat-answers.ts'
import { sampleDesigns } from './sample-designs.ts'
import { modelsPayload, sampleModels, sampleProvider } from './sample-models.ts'
import { type Answers, createScriptedBridge, type ScriptedBridge } from './scripted-bridge.ts'

/**
 * `openId` has to name an entry of `apps`, because the host looks the open app up by it without a
 * check. A `designId` of null means that no design is active.
 */
export interface HostState {
  apps: WorkspaceRecord[]
  openId: string
  designId: string | null
  zen: boolean
}

export interface HostOptions {
  state?: HostState
  appUrl?: string
  /** The open app's conversations, newest first. */
  chats?: StoredChat[]
  /** Answers that take the place of the host's own. */
  answers?: Answers
  /** Called when another app is open: the real host loads the page again. */
  switched?(state: HostState): void
}

/**
 * `more` is spread last, so it wins over each default. A given `localWorkspaceId` also becomes the
 * `workspaceId`: with `{ localWorkspaceId: 'a1' }` both are 'a1', unless `more` names the second
 * one as well.
 */
export function appRecord(name: string, more: Partial<WorkspaceRecord> = {}): WorkspaceRecord {
  const id = more.localWorkspaceId ?? crypto.randomUUID()
  // One fixed moment for all records, so that what a test sees of it doesn't depend on the day it
  // runs.
  const time = '2026-03-01T09:00:00.000Z'
  return {
    version: 2,
    localWorkspaceId: id,
    workspaceId: id,
    name,
    nameRevision: 1,
    joined: false,
    deviceNames: {},
    deviceNamesRevision: 0,
    lifecycle: 'active',
    sourceState: 'shaped',
    activeDesignPackId: null,
    joinRequestId: null,
    createdAt: time,
    updatedAt: time,
    lastOpenedAt: time,
    trashedAt: null,
    onboardingCompletedAt: time,
    ...more,
  }
}

/**
 * Needs at least one app, since the first becomes the open one; an empty list throws here. The
 * array is kept as it is, not copied.
 */
export function hostState(apps: WorkspaceRecord[]): HostState {
  return { apps, openId: apps[0]!.localWorkspaceId, designId: 'theme.base', zen: false }
}

export const activeAccess: WorkspaceAccessState = {
  state: 'active',
  code: null,
  message: null,
  remoteSyncAllowed: true,
  runtimeAllowed: true,
  detached: false,
  detachedAt: null,
}

export function runtimeStatus(
  state: AppRuntimeStatus['state'],
  more: Partial<AppRuntimeStatus> = {},
): AppRuntimeStatus {
  // `more` can replace even `state`, as it comes last.
  return { state, phase: null, url: null, error: null, ...more }
}

/**
 * The label doubles as the id, so two grants with the same label need an `id` of their own in
 * `more` to be told apart.
 */
export function folderGrant(label: string, more: Partial<FolderGrantView> = {}): FolderGrantView {
  return {
    id: label,
    label,
    hostPath: `/home/ada/${label}`,
    guestPath: `/grants/${'0'.repeat(32)}`,
    mode: 'read',
    status: 'granted',
    granted: true,
    createdAt: null,
    updatedAt: null,
    revokedAt: null,
    hasPlatformAccessReference: false,
    error: null,
    ...more,
  }
}

/** A host of a few lines that keeps a list of apps and opens one at a time, enough to use the page by hand. */
export function createSmallHost(options: HostOptions = {}): ScriptedBridge {
  // A given state is used itself, not a copy: the caller sees each change in it and can hand it to
  // the next host, which then carries on where this one stopped.
  const state = options.state ?? hostState([appRecord('Recipe box'), appRecord('Reading list')])
  const live = () => runtimeStatus(options.appUrl ? 'live' : 'stopped', { url: options.appUrl ?? null })

  // The id must be in the list: the `!` only quiets the type, and an unknown id comes back as
  // undefined.
  const find = (id: string) => state.apps.find((app) => app.localWorkspaceId === id)!
  const identity = (): WorkspaceIdentityView => {
    const app = find(state.openId)
    return {
      id: app.localWorkspaceId,
      name: app.name,
      canRename: !app.joined,
      onboardingComplete: app.onboardingCompletedAt !== null,
      sourceKind: 'managed',
    }
  }
  // Built anew for each use, so that it shows the design that is active at that moment.
  const catalog = () => ({
    packs: sampleDesigns,
    active: state.designId === null ? null : { id: state.designId },
  })

  // Puts a patched copy in the record's place and tells the page that the list has changed. The
  // record is looked up again afterwards, so the answer already holds the patch.
  function change(id: string, patch: Partial<WorkspaceRecord>) {
    state.apps = state.apps.map((app) => (app.localWorkspaceId === id ? { ...app, ...patch } : app))
    bridge.send('onWorkspacesChanged', {})
    return { value: find(id) }
  }

  // The page hears of the switch before the state moves, and `switched` runs when the state is
  // complete, so that a test can start the next page from it.
  function open(id: string) {
    bridge.send('onWorkspaceTransition', { state: 'switching' })
    state.openId = id
    // Brings the opened app to the front. For other pairs the comparison gives 0 and the sort is
    // stable, so they keep their order: opening C in A, B, C gives C, A, B. This sorts the array
    // in place.
    state.apps.sort((a, b) => Number(b.localWorkspaceId === id) - Number(a.localWorkspaceId === id))
    options.switched?.(state)
    return { value: find(id) }
  }

  // The new id is stored first, because both the event and the answer read it back through
  // `catalog`.
  function setDesign(designId: string | null) {
    state.designId = designId
    bridge.send('onDesignPacksChanged', catalog())
    return { value: { active: catalog().active, recoveryCheckpointId: 'checkpoint-000001' } }
  }

  // The functions above name `bridge` before it exists, which works because they run when a call
  // comes in, after this assignment. In the object the later entry wins: the chat answers follow
  // the host's own, and `options.answers` comes last and can replace either.
  const bridge: ScriptedBridge = createScriptedBridge({
    workspaceList: () => ({ value: state.apps }),
    workspaceIdentity: () => ({ value: identity() }),
    workspaceAccessStatus: { value: activeAccess },
    sharingStatus: {
      failure: { code: 'CONNECT_NOT_CONFIGURED', message: 'Quorlin Connect isn’t set up on this device.' },
    },
    sharingJoinRequests: { value: [] },
    workspaceSwitchNotice: { value: null },
    // Two events go out: `change` announces the list, then the identity follows. It is read after
    // the change and so carries the new name and a finished onboarding.
    workspaceCompleteOnboarding: ({ name }) => {
      change(state.openId, { name, onboardingCompletedAt: new Date().toISOString() })
      bridge.send('onWorkspaceIdentityChanged', identity())
      return { value: identity() }
    },
    // The record is added before `open` is called, which needs to find it and moves it to the
    // front. It keeps the defaults of `appRecord`, so its onboarding counts as done.
    workspaceCreate: ({ name, designPackId = null }) => {
      const app = appRecord(name, { activeDesignPackId: designPackId })
      state.apps.push(app)
      return open(app.localWorkspaceId)
    },
    workspaceOpen: ({ localWorkspaceId }) => open(localWorkspaceId),
    workspaceRename: ({ localWorkspaceId, name }) => change(localWorkspaceId, { name }),
    // Trashing the open app opens the first other active one. With A open in A, B, the record of A
    // is marked as trash, then B is opened and the list reads B, A. The answer is still the record
    // of A. When no other app is active, the open one stays open.
    workspaceTrash: ({ localWorkspaceId }) => {
      const next = state.apps.find(
        (app) => app.lifecycle === 'active' && app.localWorkspaceId !== localWorkspaceId,
      )
      const answer = change(localWorkspaceId, { lifecycle: 'trash' })
      if (localWorkspaceId === state.openId && next) open(next.localWorkspaceId)
      return answer
    },
    workspaceRestore: ({ localWorkspaceId }) => change(localWorkspaceId, { lifecycle: 'active' }),
    workspaceDelete: ({ localWorkspaceId }) => {
      state.apps = state.apps.filter((app) => app.localWorkspaceId !== localWorkspaceId)
      bridge.send('onWorkspacesChanged', {})
      return { value: { localWorkspaceId, deletedBytes: 1024 } }
    },
    designPacksCatalog: () => ({ value: catalog() }),
    designPackInitialize: ({ id }) => setDesign(id),
    designPackTransition: ({ id }) => setDesign(id),
    // Leads to no design at all, whichever was active before.
    designPackRollback: () => setDesign(null),
    uiState: () => ({ value: { zen: state.zen } }),
    setZen: (zen) => {
      state.zen = zen
      bridge.send('onZenChanged', { zen })
      return { value: { zen } }
    },
    models: { value: modelsPayload() },
    // The choice lives in this answer alone: nothing is stored, and `models` goes on giving its
    // fixed payload. The same holds for the thinking level below.
    setModel: ({ id }) => ({
      value: modelsPayload(
        sampleModels,
        sampleModels.find((model) => model.id === id),
      ),
    }),
    setThinkingLevel: ({ level }) => ({
      value: { ...modelsPayload(), thinkingLevel: level as ThinkingLevel },
    }),
    authStatus: { value: { providers: [sampleProvider('openai'), sampleProvider('anthropic')] } },
    runtimeSetupStatus: { value: { state: 'ready', executionAllowed: true, error: null } },
    runtimeSetupPrepare: { value: { state: 'ready', executionAllowed: true, error: null } },
    appRuntimeStatus: () => ({ value: live() }),
    appRuntimeStart: () => ({ value: live() }),
    appRuntimeRestart: () => ({ value: live() }),
    appRuntimeStop: { value: runtimeStatus('stopped') },
    hostFoldersList: { value: [] },
    workspaceUrl: () => ({ value: options.appUrl ?? '' }),
    hostRecoveryStatus: { value: null },
    reportDiag: { value: undefined },
    ...chatAnswers(options.chats ?? [], (event) => bridge.send('onAgentEvent', event)),
    ...options.answers,
  })
  return bridge
}
