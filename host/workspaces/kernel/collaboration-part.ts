import type { AssistantService } from '../../assistant/assistant-service.ts'
import { WorkspaceCollaboration } from '../../collaboration/collaboration.ts'
import type { RecoveryService } from '../../recovery/recovery-service.ts'
import type { StateBackupScheduler } from '../../recovery/retention/backup-scheduler.ts'
import type { RuntimeService } from '../../runtime/runtime-service.ts'
import type { ProjectLifecycle } from '../../runtime/source/project-lifecycle.ts'
import type { DiagnosticsRecorder } from '../diagnostics/diagnostics-recorder.ts'
import { createWorkspaceIdentity } from '../registry/workspace-identity.ts'
import type { AppView } from './app-operations.ts'
import type { KernelContext } from './kernel-context.ts'
import { setSourceState } from './project-part.ts'

/** The collaboration asks for none of these until the kernel is complete. */
export interface LaterServices {
  view: AppView
  runtime: RuntimeService
  project: ProjectLifecycle
  preview: { reset(): unknown }
  assistant: AssistantService | null
  recovery: RecoveryService | null
  recoverySchedule: StateBackupScheduler | null
}

interface Needs {
  diagnostics: DiagnosticsRecorder
  later(): LaterServices
}

export async function buildCollaboration(context: KernelContext, { diagnostics, later }: Needs) {
  const { appRecord, record, paths, sendEvent, stopIn } = context
  const identity = createWorkspaceIdentity({
    record: appRecord,
    sendEvent,
    nameChanged: () => collaboration.shareNames(),
  })
  const collaboration: WorkspaceCollaboration = await WorkspaceCollaboration.open({
    paths,
    record,
    identity: context.deviceIdentity,
    connect: context.connect ?? null,
    diagnostics,
    sendEvent,
    getRuntime: () => later().runtime,
    getProject: () => later().project,
    getRecovery: () => later().recovery,
    onShaped: () => setSourceState(context, 'shaped'),
    onBootstrapped: () => later().view.reloadApp(),
    adoptSharedNames({ appName, deviceNames }) {
      if (appName) identity.adoptSharedName(appName)
      if (deviceNames) identity.adoptSharedDeviceNames(deviceNames)
    },
    async quiesceLocalRuntime() {
      const { recoverySchedule, assistant } = later()
      recoverySchedule?.stop()
      await assistant?.abort('removed-access')
      await assistant?.waitForIdle()
    },
    async stopLocalRuntime() {
      const { runtime, preview } = later()
      await Promise.all([runtime.stop(), preview.reset()])
    },
  })
  stopIn('pause-schedules', () => collaboration.pause())
  stopIn('stop-collaboration', () => collaboration.stop())
  stopIn('stop-bridges', () => collaboration.stopBridge())

  /** An empty name takes the name away. */
  function nameSharingDevice(deviceId: string, name: string) {
    appRecord.change((registry, id) => registry.nameDevice(id, deviceId, name))
    collaboration.shareNames()
    return { deviceId, name: record.deviceNames[deviceId] ?? null }
  }

  async function removeSharingMember(deviceId: string) {
    const result = await collaboration.removeSharingMember(deviceId)
    if (record.deviceNames[deviceId]) nameSharingDevice(deviceId, '')
    return result
  }

  return { identity, collaboration, members: { nameSharingDevice, removeSharingMember } }
}
