/*
 * Defines the contract between the shell page and the host: which channels the page may call, what
 * each takes and answers, and which events come back. The argument table exists at run time and is
 * the source of the channel names, while results and event payloads are types only, tied to their
 * names by the compiler. Method names are worked out twice, once in types for `ShellApi` and once
 * in values for `bridgeMethods`, from the same exception tables. The two derivations must stay in
 * step, or the types would promise methods that `bridgeMethods` lacks.
 */
import { z } from 'zod'
import type {
  HostRecoveryRecord,
  SwitchNotice,
  WorkspaceAccessState,
  WorkspaceIdentityView,
  WorkspaceRecord,
} from '../records/app-records.ts'
import type {
  AgentEvent,
  AuthLoginEvent,
  AuthStatus,
  ConversationInfo,
  ModelsPayload,
  ShownMessage,
  ThinkingLevel,
} from '../records/assistant-records.ts'
import type {
  ConnectionAccount,
  ConnectionActivationRequirement,
  ConnectionOAuthEvent,
  ConnectionsStatus,
} from '../records/connection-records.ts'
import type { DesignChange, DesignPackCatalog } from '../records/design-records.ts'
import type { DiagnosticRecord } from '../records/diagnostic-record.ts'
import type { RecoveryProgress, RecoveryStatus } from '../records/recovery-records.ts'
import type { AppRuntimeStatus, RuntimeSetupStatus, SourceChange } from '../records/runtime-records.ts'
import type { SharingStatus } from '../records/sharing-records.ts'
import type {
  CheckpointEntry,
  CheckpointMeta,
  FolderGrantAnswer,
  FolderGrantView,
} from '../records/source-records.ts'
import type {
  BugReportPreview,
  BugReportState,
  BugReportSubmitResult,
  UpdateStatus,
} from '../records/support-records.ts'
import type { IpcResult } from './ipc-result.ts'

/**
 * `satisfies` refuses an entry that is not a `ThinkingLevel`, but it doesn't notice one that is
 * absent. A level added to that type has to be added here by hand. `as const` keeps the literal
 * names and their order in the type of the list.
 */
export const THINKING_LEVELS = [
  'off',
  'minimal',
  'low',
  'medium',
  'high',
  'xhigh',
  'max',
] as const satisfies readonly ThinkingLevel[]

/**
 * Accepts `undefined` and nothing else, so even an empty object is refused. Because its output
 * type is `undefined`, `InvokeArguments` lets the page call such a channel without an argument.
 */
const none = z.undefined()
/**
 * Refuses the empty string but doesn't trim, so a string of blanks passes. Whether the id names
 * something that exists is left to the handler.
 */
const id = z.string().min(1)
/**
 * Any string, the empty one included; a channel that needs a limit adds its own `max`.
 */
const text = z.string()
/**
 * Both ends are inclusive and fractions are refused: 1 and 10,000,000 pass, 0 and 1.5 don't.
 */
const positive = z.int().min(1).max(10_000_000)
/**
 * Saving, reviewing and submitting share this shape, so a limit changed here changes for all
 * three. Both members are required, though either may be empty, and `replyEmail` is checked for
 * its length only, not for the form of an address.
 */
const draft = z.object({ description: text.max(6000), replyEmail: text.max(254) })

/** The one argument of every channel the page can call: the table that bridge, router and types follow. */
export const ipcArgumentSchemas = {
  'app-update-status': none,
  'app-update-check': none,
  'app-update-download': none,
  'app-update-cancel': none,
  'app-update-preferences': z.strictObject({ automaticDownload: z.boolean() }, 'Invalid update preference'),
  'app-update-restart': none,
  'app-update-restart-normally': none,

  'bug-report-prepare': text.optional(),
  'bug-report-save': draft,
  'bug-report-review': draft,
  'bug-report-submit': draft,
  'bug-report-clear': none,
  'bug-report-export-support': none,
  'bug-report-copy': z.object({ description: text.max(6000), details: text.max(6000) }),

  'host-recovery-status': none,

  'workspace-list': z.object({ includeTrash: z.boolean().optional() }).optional(),
  'workspace-create': z.object({
    name: text,
    designPackId: text.nullable().optional(),
    pendingOnboarding: z.boolean().optional(),
  }),
  'workspace-open': z.object({ localWorkspaceId: id }),
  'workspace-rename': z.object({ localWorkspaceId: id, name: text }),
  'workspace-trash': z.object({ localWorkspaceId: id, deletePermanently: z.boolean().optional() }),
  'workspace-restore': z.object({ localWorkspaceId: id }),
  'workspace-delete': z.object({ localWorkspaceId: id }),
  'workspace-access-status': none,
  'workspace-switch-notice': none,

  'sharing-status': none,
  'sharing-join-requests': none,
  'sharing-invite-create': none,
  'sharing-code-redeem': z.object({ code: text }),
  'sharing-join-status': z.object({ requestId: id }),
  'sharing-join-complete': z.object({ requestId: id }),
  'sharing-approve': z.object({ requestKey: id }),
  'sharing-shape-resend': z.object({ deviceId: id }),
  'sharing-repair-confirm': z.object({ peerId: id }),
  'sharing-device-name': z.object({ deviceId: id, name: text.max(200) }),
  'sharing-mailbox-set': z.object({ enabled: z.boolean() }),
  'sharing-member-remove': z.object({ deviceId: id }),

  'workspace-identity-get': none,
  'workspace-identity-complete-onboarding': z.object({ name: text }),

  models: none,
  'set-model': z.object({ provider: text, id: text }),
  'thinking-level-set': z.object({ level: text }),
  prompt: z.object({
    /** For the stored message; the page has shown it by then. */
    id: z.uuid().optional(),
    text,
    images: z.array(z.object({ data: text, mimeType: text })).optional(),
    streamingBehavior: z.literal('followUp').optional(),
    display: z
      .object({
        text,
        pickedElement: z.object({ label: text.max(200), tagName: text.max(100) }).optional(),
      })
      .optional(),
  }),
  'agent-abort': none,
  'agent-queue-clear': none,
  'conversation-list': none,
  'conversation-create': z.object({ name: text.optional() }).optional(),
  'conversation-load': z.object({ id }),
  'conversation-rename': z.object({ id, name: text }),
  'conversation-delete': z.object({ id }),

  'auth-status': none,
  'auth-set-key': z.object({ provider: text, key: text }),
  'auth-clear': z.object({ provider: text }),
  'auth-login': z.object({ provider: text, step: z.enum(['install', 'connect']).optional() }),
  'auth-login-respond': z.object({ flowId: id, promptId: id, value: text }),
  'auth-login-cancel': z.object({ flowId: id }),

  'runtime-setup-status': none,
  'runtime-setup-prepare': none,
  'workspace-url': none,
  'app-runtime-status': none,
  'app-runtime-start': none,
  'app-runtime-stop': none,
  'app-runtime-restart': none,

  'ui-state': none,
  'set-zen': z.boolean(),
  'diag-report': z.object({
    kind: z.literal('runtime'),
    level: z.enum(['error', 'warn', 'console.error', 'info']),
    message: text.min(1).max(2000),
    stack: text.max(6000).optional(),
    source: text.max(1000).optional(),
    line: positive.optional(),
    column: positive.optional(),
  }),
  'diagnostics-export': none,
  'diagnostics-clear': none,

  'host-folders-list': none,
  'host-folder-add-readonly': none,
  'host-folder-add-readwrite': none,
  'host-folder-revoke': z.object({ id }),
  'host-folder-access-cancel': none,

  'checkpoints-list': none,
  'checkpoint-create': z.object({ label: text.optional() }),
  'checkpoint-restore': z.object({ id }),
  'shape-publish': none,

  'recovery-status': none,
  'recovery-limit-set': z.object({ limitBytes: z.int().min(0) }),
  'recovery-create': none,
  'recovery-delete': z.object({ id }),
  'recovery-restore': z.object({ id }),
  'recovery-open-private-copy': z.object({ id }),
  'recovery-export': z.object({ id, password: text }),
  'recovery-import': z.object({ password: text }),

  'file-save-copy': z.object({ workspaceId: id, reference: z.unknown() }),

  'design-packs-catalog': none,
  'design-pack-initialize': z.object({ id }),
  'design-pack-transition': z.object({ id }),
  'design-pack-rollback': z.object({ checkpointId: id }),

  'connections-status': none,
  'connection-oauth-start': z.object({ slot: id, digest: text.optional() }),
  'connection-oauth-cancel': none,
  'connection-review': z.object({ slot: id, digest: text }),
  'connection-key-save': z.object({ slot: id, digest: text, key: text, username: text.optional() }),
  'connection-approval-respond': z.object({ id, allow: z.boolean() }),
  'connection-approval-revoke': z.object({ slot: id }),
  'connection-bind': z.object({
    slot: id,
    connectionId: id,
    operations: z.array(text).optional(),
    digest: text.optional(),
  }),
  'connection-app-revoke': z.object({ slot: id }),
  'connection-disconnect': z.object({ connectionId: id }),
} satisfies Record<string, z.ZodType>

/**
 * A new row in the table widens this union by itself. `ShellApi` then indexes `ChannelResults`
 * with the new name, so the compiler complains until a result is declared for it too.
 */
export type Channel = keyof typeof ipcArgumentSchemas
/**
 * The type after parsing, which is what a handler receives. `z.object` drops members it doesn't
 * know, so a handler never sees extras that the page sent, whereas `z.strictObject` refuses the
 * call because of them. For example, `ChannelArgument<'recovery-delete'>` is an object with the
 * string `id`, and for `set-zen` it is a bare boolean.
 */
export type ChannelArgument<C extends Channel> = z.output<(typeof ipcArgumentSchemas)[C]>

/**
 * Counts as a success, not as a failure: it arrives as the `value` of an answer with `ok: true`. A
 * caller that only looks at `ok` would take a cancelled export for a finished one, so it must look
 * for this member as well.
 */
type Cancelled = { cancelled: true }

/** What each channel answers when it succeeds. */
export interface ChannelResults {
  'app-update-status': UpdateStatus
  'app-update-check': UpdateStatus
  'app-update-download': UpdateStatus
  'app-update-cancel': UpdateStatus
  'app-update-preferences': UpdateStatus
  'app-update-restart': UpdateStatus
  'app-update-restart-normally': UpdateStatus

  'bug-report-prepare': BugReportState
  'bug-report-save': { storageWarning: string }
  'bug-report-review': { report: BugReportPreview }
  'bug-report-submit': BugReportSubmitResult
  'bug-report-clear': undefined
  'bug-report-export-support': { exported: true } | Cancelled
  'bug-report-copy': undefined

  'host-recovery-status': HostRecoveryRecord | null

  'workspace-list': WorkspaceRecord[]
  'workspace-create': WorkspaceRecord
  'workspace-open': WorkspaceRecord
  'workspace-rename': WorkspaceRecord
  'workspace-trash': WorkspaceRecord
  'workspace-restore': WorkspaceRecord
  'workspace-delete': { localWorkspaceId: string; deletedBytes: number }
  'workspace-access-status': WorkspaceAccessState
  'workspace-switch-notice': SwitchNotice | null

  'sharing-status': SharingStatus
  'sharing-join-requests': { requestId: string; createdAt: string }[]
  'sharing-invite-create': { code?: string; expiresAt?: string; inviteId?: string }
  'sharing-code-redeem': { requestId?: string; status?: string }
  'sharing-join-status': { requestId?: string; status?: string }
  'sharing-join-complete':
    | { pending: true }
    | { joined: true; switched: boolean; resumed?: boolean; workspace: WorkspaceRecord }
  'sharing-approve': Record<string, unknown>
  'sharing-shape-resend': Record<string, unknown>
  'sharing-repair-confirm': Record<string, unknown>
  'sharing-device-name': { deviceId: string; name: string | null }
  'sharing-mailbox-set': { mailboxDelivery: boolean }
  'sharing-member-remove': Record<string, unknown>

  'workspace-identity-get': WorkspaceIdentityView
  'workspace-identity-complete-onboarding': WorkspaceIdentityView

  /**
   * Both setters below answer with this same payload, as does the event `models-changed`, so one
   * piece of page code can take in all four.
   */
  models: ModelsPayload
  'set-model': ModelsPayload
  'thinking-level-set': ModelsPayload
  /**
   * Success carries no text from the assistant. What the agent reports has its own type,
   * `AgentEvent`, and comes through the event `agent-event`.
   */
  prompt: undefined
  'agent-abort': undefined
  'agent-queue-clear': { followUp: string[] }
  'conversation-list': ConversationInfo[]
  'conversation-create': ConversationInfo
  'conversation-load': { messages: ShownMessage[]; running: boolean; queued: string[] }
  'conversation-rename': ConversationInfo
  'conversation-delete': { id: string; activeId: string }

  'auth-status': AuthStatus
  'auth-set-key': { status: AuthStatus }
  'auth-clear': { status: AuthStatus }
  'auth-login': { cancelled: boolean }
  'auth-login-respond': undefined
  'auth-login-cancel': undefined

  'runtime-setup-status': RuntimeSetupStatus
  'runtime-setup-prepare': RuntimeSetupStatus
  'workspace-url': string
  'app-runtime-status': AppRuntimeStatus
  'app-runtime-start': AppRuntimeStatus
  'app-runtime-stop': AppRuntimeStatus
  'app-runtime-restart': AppRuntimeStatus

  'ui-state': { zen: boolean }
  'set-zen': { zen: boolean }
  'diag-report': undefined
  'diagnostics-export': { exported: true } | Cancelled
  'diagnostics-clear': { deleted: number }

  'host-folders-list': FolderGrantView[]
  'host-folder-add-readonly': FolderGrantAnswer
  'host-folder-add-readwrite': FolderGrantAnswer
  'host-folder-revoke': FolderGrantAnswer
  'host-folder-access-cancel': undefined

  'checkpoints-list': CheckpointEntry[]
  'checkpoint-create': { checkpoint: CheckpointMeta }
  'checkpoint-restore': { restored: string }
  'shape-publish': { shape: Record<string, unknown> | null }

  'recovery-status': RecoveryStatus
  'recovery-limit-set': RecoveryStatus
  'recovery-create': { point: Record<string, unknown> }
  'recovery-delete': { deleted: string }
  'recovery-restore': Record<string, unknown> | Cancelled
  'recovery-open-private-copy': Record<string, unknown> | Cancelled
  'recovery-export': { exported: true } | Cancelled
  'recovery-import': { point?: Record<string, unknown>; privateCopy?: Record<string, unknown> } | Cancelled

  'file-save-copy': { saved: true } | Cancelled

  'design-packs-catalog': DesignPackCatalog
  'design-pack-initialize': DesignChange
  'design-pack-transition': DesignChange
  'design-pack-rollback': DesignChange

  'connections-status': ConnectionsStatus
  'connection-oauth-start': { connection: ConnectionAccount }
  'connection-oauth-cancel': undefined
  'connection-review': undefined
  'connection-key-save': undefined
  'connection-approval-respond': undefined
  'connection-approval-revoke': undefined
  'connection-bind': undefined
  'connection-app-revoke': undefined
  'connection-disconnect': undefined
}

/**
 * An object without usable members. Unlike `undefined`, it must be sent as `{}`, and a listener
 * learns only that something changed, not what; after `conversations-changed`, for instance, the
 * details have to come from a call such as `conversation-list`.
 */
type Nothing = Record<string, never>

/** What each event brings to the page. */
export interface ShellEvents {
  'app-update-status': UpdateStatus
  'app-update-requested': undefined
  'bug-report-requested': undefined
  'workspace-identity-changed': WorkspaceIdentityView
  'workspace-access-changed': WorkspaceAccessState
  'workspaces-changed': Nothing
  /** `step` tells the person what takes so long. */
  'workspace-transition': { state: 'switching'; step?: string }
  'agent-event': AgentEvent
  'conversations-changed': Nothing
  'runtime-setup-status': RuntimeSetupStatus
  'app-runtime-status': AppRuntimeStatus
  'host-folder-access': { waiting: boolean }
  'zen-changed': { zen: boolean }
  /**
   * A name without a hyphen passes through the camel-case step unchanged, so this one becomes
   * `onDiag`.
   */
  diag: DiagnosticRecord
  'recovery-changed': { reason: string; id?: string }
  'recovery-progress': RecoveryProgress
  'design-packs-changed': DesignPackCatalog
  'connections-changed': { workspace?: string }
  'connection-activation-required': { requirements: ConnectionActivationRequirement[] }
  'connection-oauth-event': ConnectionOAuthEvent
  'checkpoints-changed': Nothing
  /** With `ifMissed`, only a page that doesn't show this change loads anew. */
  'reload-app': { ifMissed?: SourceChange }
  'auth-login-event': AuthLoginEvent
  'auth-changed': { status: AuthStatus }
  'models-changed': ModelsPayload
}

/**
 * Everything keyed by event follows this union: an event added to `ShellEvents` must also get its
 * row in `eventNames`, or the code no longer compiles.
 */
export type ShellEvent = keyof ShellEvents

/**
 * The type parameter ties the payload to the name: sending `zen-changed` demands `{ zen: boolean
 * }`. Events whose payload is `undefined` still need it passed explicitly, since the second
 * parameter is not optional.
 */
export type SendShellEvent = <E extends ShellEvent>(name: E, payload: ShellEvents[E]) => void

/**
 * `ShellEvents` is an interface and is gone at run time, so the names are repeated here as values.
 * The `Record` type makes both a forgotten and a surplus name a compile error. Only the keys are
 * used; `true` is there because a record needs some value.
 */
const eventNames: Record<ShellEvent, true> = {
  'app-update-status': true,
  'app-update-requested': true,
  'bug-report-requested': true,
  'workspace-identity-changed': true,
  'workspace-access-changed': true,
  'workspaces-changed': true,
  'workspace-transition': true,
  'agent-event': true,
  'conversations-changed': true,
  'runtime-setup-status': true,
  'app-runtime-status': true,
  'host-folder-access': true,
  'zen-changed': true,
  diag: true,
  'recovery-changed': true,
  'recovery-progress': true,
  'design-packs-changed': true,
  'connections-changed': true,
  'connection-activation-required': true,
  'connection-oauth-event': true,
  'checkpoints-changed': true,
  'reload-app': true,
  'auth-login-event': true,
  'auth-changed': true,
  'models-changed': true,
}

/** Channels whose method on the page's bridge is not simply their name in camel case. */
const methodExceptions = {
  'workspace-identity-get': 'workspaceIdentity',
  'workspace-identity-complete-onboarding': 'workspaceCompleteOnboarding',
  'sharing-invite-create': 'sharingCreateInvite',
  'sharing-code-redeem': 'sharingRedeemCode',
  'sharing-device-name': 'sharingNameDevice',
  'sharing-shape-resend': 'sharingResendShape',
  'sharing-repair-confirm': 'sharingConfirmRepair',
  'sharing-mailbox-set': 'sharingSetMailboxDelivery',
  'sharing-member-remove': 'sharingRemoveMember',
  'thinking-level-set': 'setThinkingLevel',
  'diag-report': 'reportDiag',
  'recovery-limit-set': 'recoverySetLimit',
  'host-folder-add-readonly': 'hostFolderAddReadOnly',
  'host-folder-add-readwrite': 'hostFolderAddReadWrite',
  'connection-oauth-start': 'connectionConnect',
  'connection-oauth-cancel': 'connectionCancel',
  'connection-app-revoke': 'connectionRevokeApp',
} as const satisfies Partial<Record<Channel, string>>

/**
 * The hyphen rule can only raise the letter after a hyphen, so it would give
 * `onConnectionOauthEvent`. `as const` keeps the exact string, which `SubscriptionMethod` needs
 * for the name on the page.
 */
const subscriptionExceptions = {
  'connection-oauth-event': 'onConnectionOAuthEvent',
} as const satisfies Partial<Record<ShellEvent, string>>

/**
 * Splits at the first hyphen and calls itself on the rest. `host-folder-revoke` gives the head
 * `host` and the tail `folder-revoke`; the tail becomes `folderRevoke`, is capitalized and joined
 * to `hostFolderRevoke`. This is the type-level twin of `camel`, so a change to one needs the same
 * change to the other.
 */
type Camel<S extends string> = S extends `${infer Head}-${infer Tail}`
  ? `${Head}${Capitalize<Camel<Tail>>}`
  : S

/**
 * Looks among the exceptions first and derives a name only when there is none, in the same order
 * as `bridgeMethods.invoke`. So `diag-report` becomes `reportDiag`, while `set-model` becomes
 * `setModel`.
 */
export type InvokeMethod<C extends Channel> = C extends keyof typeof methodExceptions
  ? (typeof methodExceptions)[C]
  : Camel<C>

/**
 * The prefix also keeps events apart from channels of the same name: `app-update-status` is both,
 * and gives the method `appUpdateStatus` and the subscription `onAppUpdateStatus`. Without it the
 * two would claim one key in `ShellApi`.
 */
export type SubscriptionMethod<E extends ShellEvent> = E extends keyof typeof subscriptionExceptions
  ? (typeof subscriptionExceptions)[E]
  : `on${Capitalize<Camel<E>>}`

/**
 * Makes the argument optional exactly where the schema accepts `undefined`. `ui-state` and
 * `workspace-list` can be called with nothing, while `workspace-open` must get its object. It is a
 * tuple because an optional parameter can only be chosen by type through a rest parameter.
 */
type InvokeArguments<C extends Channel> =
  undefined extends ChannelArgument<C> ? [argument?: ChannelArgument<C>] : [argument: ChannelArgument<C>]

/** The object `quorlin` on the page: a method for each channel, a subscription for each event. */
export type ShellApi = {
  /**
   * The promise brings an `IpcResult`, so a failed handler shows up as `ok: false` with a code and
   * a message. Callers have to check `ok` before they read `value`.
   */
  [C in Channel as InvokeMethod<C>]: (
    ...argument: InvokeArguments<C>
  ) => Promise<IpcResult<ChannelResults[C]>>
} & {
  /**
   * The listener gets the bare payload, not an `IpcResult`: `onZenChanged` passes `{ zen: boolean
   * }`, and an event without a payload passes `undefined`.
   */
  [E in ShellEvent as SubscriptionMethod<E>]: (listener: (payload: ShellEvents[E]) => void) => () => void
}

/**
 * Does at run time what `Camel` does in types, and must give the same result for every channel and
 * event name.
 */
function camel(name: string): string {
  // Each hyphen goes together with the character after it, so `auth-login-event` becomes
  // `authLoginEvent`. A leading hyphen raises the first letter too, which the subscriptions below
  // use: `-zen-changed` gives `ZenChanged`, ready to follow `on`.
  return name.replace(/-(.)/g, (_, letter: string) => letter.toUpperCase())
}

/**
 * `Object.keys` is typed as plain strings, and the cast holds because the table's keys are what
 * `Channel` is made of. `bridgeMethods` is filled from this list while the module loads, so both
 * must stay below the tables they read. If two channels led to one method name,
 * `Object.fromEntries` would silently keep the later one, so a new exception needs a name that is
 * not yet taken.
 */
export const channels = Object.keys(ipcArgumentSchemas) as Channel[]
/**
 * Taken from `eventNames`, since the interface itself can't be listed at run time.
 */
export const shellEvents = Object.keys(eventNames) as ShellEvent[]

/** Bridge method to channel, and subscription method to event: all that the bridge script needs to know. */
export const bridgeMethods = {
  invoke: Object.fromEntries(
    channels.map((name) => [
      (methodExceptions as Partial<Record<Channel, string>>)[name] ?? camel(name),
      name,
    ]),
  ) as Record<string, Channel>,
  subscribe: Object.fromEntries(
    shellEvents.map((name) => [
      (subscriptionExceptions as Partial<Record<ShellEvent, string>>)[name] ?? `on${camel(`-${name}`)}`,
      name,
    ]),
  ) as Record<string, ShellEvent>,
}
