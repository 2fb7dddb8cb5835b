/*
 * Opens the collaboration of a workspace together with its identity, and adds two actions on its
 * members. Collaboration is built before the project, recovery and assistant that it must reach,
 * so it gets functions that look into the shared `later` object when called. Names flow both ways:
 * a local change is shared with the others, and shared names are adopted into the identity.
 */
import type { AssistantService } from '../../assistant/assistant-service.ts'
import type { DesignPackService } from '../../assistant/design/design-pack-service.ts'
import { WorkspaceCollaboration } from '../../collaboration/collaboration.ts'
import type { RecoveryService } from '../../recovery/recovery-service.ts'
import type { StateBackupScheduler } from '../../recovery/retention/backup-scheduler.ts'
import type { AppLife } from '../../runtime/app-life.ts'
import type { ProjectLifecycle } from '../../runtime/source/project-lifecycle.ts'
import type { DiagnosticsRecorder } from '../diagnostics/diagnostics-recorder.ts'
import { createWorkspaceIdentity } from '../registry/workspace-identity.ts'
import type { KernelContext } from './kernel-context.ts'
import { setSourceState } from './project-part.ts'

/** What earlier services ask of later ones. Each is missing until it is built, and some apps never have it. */
export interface LaterServices {
  project: ProjectLifecycle
  preview: { reset(): unknown }
  designPacks: DesignPackService
  assistant: AssistantService
  recovery: RecoveryService
  recoverySchedule: StateBackupScheduler
}

interface Needs {
  diagnostics: DiagnosticsRecorder
  life: AppLife
  /**
   * Filled in by reference as services are built, so read it at the time of use; copying a field
   * early would keep `undefined`.
   */
  later: Partial<LaterServices>
}

export async function buildCollaboration(context: KernelContext, { diagnostics, life, later }: Needs) {
  const { appRecord, record, paths, sendEvent, stopIn } = context
  const identity = createWorkspaceIdentity({
    record: appRecord,
    sendEvent,
    // `collaboration` is declared further down. This works because the function runs later; a call
    // before `open` has resolved would throw.
    nameChanged: () => collaboration.shareNames(),
  })
  const collaboration: WorkspaceCollaboration = await WorkspaceCollaboration.open({
    paths,
    record,
    identity: context.deviceIdentity,
    connect: context.connect ?? null,
    diagnostics,
    sendEvent,
    life,
    getProject: () => later.project ?? null,
    getRecovery: () => later.recovery ?? null,
    onShaped: () => setSourceState(context, 'shaped'),
    onBootstrapped: () => life.onReady(),
    // A missing or empty app name is skipped, so it doesn't overwrite the local one.
    adoptSharedNames({ appName, deviceNames }) {
      if (appName) identity.adoptSharedName(appName)
      if (deviceNames) identity.adoptSharedDeviceNames(deviceNames)
    },
    // The schedule is stopped before the wait for the assistant, so it is already off while the
    // abort runs. Either service may not exist yet.
    async quiesceLocalRuntime() {
      later.recoverySchedule?.stop()
      await later.assistant?.abort('removed-access')
    },
    // Runtime and preview are stopped side by side, and the promise waits for both.
    async stopLocalRuntime() {
      await Promise.all([life.stop(), later.preview?.reset()])
    },
  })
  stopIn('pause-schedules', () => collaboration.pause())
  stopIn('stop-collaboration', () => collaboration.stop())
  stopIn('stop-bridges', () => collaboration.stopBridge())

  /** An empty name takes the name away. */
  function nameSharingDevice(deviceId: string, name: string) {
    // The registry changes first, so that `shareNames` sends the new name and the return value
    // below reads it.
    appRecord.change((registry, id) => registry.nameDevice(id, deviceId, name))
    collaboration.shareNames()
    return { deviceId, name: record.deviceNames[deviceId] ?? null }
  }

  async function removeSharingMember(deviceId: string) {
    // If the removal throws, the device keeps its name. Otherwise the name is cleared, but only
    // where there is one, which spares a needless round of sharing.
    const result = await collaboration.removeSharingMember(deviceId)
    if (record.deviceNames[deviceId]) nameSharingDevice(deviceId, '')
    return result
  }

  return { identity, collaboration, members: { nameSharingDevice, removeSharingMember } }
}
