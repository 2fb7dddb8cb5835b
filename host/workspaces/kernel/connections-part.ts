/*
 * Sets up a workspace's connections, the bridge through which its app uses them, and a watch over
 * the assistant's turns. The connections and the bridge read the app's declaration through the
 * same loader. The watch takes a snapshot of the slots before a turn and compares it with the
 * state afterwards, then tells the window what changed and which slots still need activation.
 */
import { ConnectionBridgeKeeper } from '../../connections/bridge/bridge-keeper.ts'
import {
  connectionActivationRequirements,
  connectionBindingsChanged,
  connectionSlotSnapshot,
  type SlotView,
} from '../../connections/slots/slot-activation.ts'
import type { WorkspaceConnections } from '../../connections/workspace-connections.ts'
import { loadAppRuntimeConfig } from '../../core/app-config/app-runtime-config.ts'
import { errorMessage } from '../../core/coded-error.ts'
import type { AppLife } from '../../runtime/app-life.ts'
import type { WorkspaceConfigStore } from '../config-store.ts'
import type { Audit } from '../diagnostics/audit.ts'
import type { DiagnosticJournal } from '../diagnostics/diagnostic-journal.ts'
import type { DiagnosticsRecorder } from '../diagnostics/diagnostics-recorder.ts'
import type { KernelContext } from './kernel-context.ts'

interface Needs {
  config: WorkspaceConfigStore
  journal: DiagnosticJournal
  diagnostics: DiagnosticsRecorder
  audit: Audit
  life: AppLife
}

export function buildConnections(context: KernelContext, needs: Needs) {
  const { record, paths, globalConnections, stopIn } = context
  const { config, journal, diagnostics, audit, life } = needs
  const loadDeclaration = () => loadAppRuntimeConfig(paths.sourceDir)
  // Does nothing until `onConnectionBound` replaces it, because connections are made before anyone
  // can listen.
  let bound = () => {}
  const connections = globalConnections.forWorkspace({
    localWorkspaceId: record.localWorkspaceId,
    workspaceId: record.workspaceId,
    loadDeclaration,
    configStore: config,
    audit: (operation, detail) => audit('connections', operation, `Connection: ${operation}`, detail),
    startOperation: (operation) => journal.startOperation(operation),
    // Looks the variable up at each call; passing `bound` itself would tie the connections to the
    // empty function for good.
    onBound: () => bound(),
  })
  const connectionBridge = new ConnectionBridgeKeeper({
    facade: connections,
    loadDeclaration,
    // Null while the runtime isn't allowed, even if `life` still has an address.
    appUrl: () => (life.runtimeAllowed ? life.url : null),
    onError: (error) =>
      diagnostics.record({ kind: 'connections', level: 'error', message: errorMessage(error) }),
  })
  // A single slot: assigning `onGone` again elsewhere would replace this handler, and the bridge
  // would no longer stop with the app.
  life.onGone = () => connectionBridge.stop()
  // The app's going only stops the bridge; the workspace's shutdown disposes of it.
  stopIn('stop-bridges', () => connectionBridge.dispose())
  return {
    connections,
    connectionBridge,
    turnWatch: watchTurns(context, connections, needs),
    /** `listener` hears when a slot has got an account, or another one. */
    onConnectionBound: (listener: () => void) => {
      // Holds one listener: a second registration replaces the first.
      bound = listener
    },
  }
}

/** Tells the page of the slots that a turn of the assistant has added or widened. */
function watchTurns(
  { record, sendEvent }: KernelContext,
  connections: WorkspaceConnections,
  { audit, diagnostics }: Needs,
) {
  // Reconciling comes first, so the states before and after a turn are both read from settled
  // bindings and can be compared.
  async function reconciledStatus() {
    await connections.reconcileBindings()
    return connections.status()
  }

  async function announceChanges(before: SlotView[]): Promise<void> {
    const after = await reconciledStatus()
    if (connectionBindingsChanged(before, after)) {
      sendEvent('connections-changed', { workspace: record.localWorkspaceId })
    }
    // Judged apart from the event above: a binding can change without needing activation, and then
    // only 'connections-changed' is sent.
    const requirements = connectionActivationRequirements(before, after)
    if (requirements.length === 0) return
    // The window gets the full requirements, the audit entry just their slots, providers and
    // states.
    sendEvent('connection-activation-required', { requirements })
    audit('connections', 'activation_required', 'Connection activation required', {
      slots: requirements.map(({ slot }) => slot),
      providers: requirements.map(({ provider }) => provider),
      states: requirements.map(({ state }) => state),
      outcome: 'succeeded',
    })
  }

  return {
    // The caller keeps this snapshot and hands it back when the turn has settled. A failure here
    // reaches the caller, unlike one in the function below.
    captureForegroundTurnState: async () => connectionSlotSnapshot(await reconciledStatus()),
    // Null stands for a missing snapshot and is compared as an empty list. Failures end in one
    // diagnostic entry, so settling a turn doesn't reject because of its connections.
    onForegroundTurnSettled: (before: SlotView[] | null) =>
      announceChanges(before ?? []).catch(() => {
        const message = 'Connection activation requirements could not be reconciled'
        diagnostics.record({ kind: 'connections', level: 'error', message })
      }),
  }
}

export type TurnWatch = ReturnType<typeof watchTurns>
