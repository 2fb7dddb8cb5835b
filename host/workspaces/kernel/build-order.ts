import { channelsPart } from './channels-part.ts'
import { collaborationPart } from './collaboration-part.ts'
import { diagnosticsPart } from './diagnostics-part.ts'
import { projectPart } from './project-part.ts'
import { runtimePart } from './runtime-part.ts'
import { settingsPart } from './settings-part.ts'
import type { WorkspacePart } from './workspace-kernel.ts'

/** The order in which an app's services are built. Each may use what stands before it. */
export const workspaceParts: readonly WorkspacePart[] = [
  diagnosticsPart,
  settingsPart,
  collaborationPart,
  runtimePart,
  projectPart,
  channelsPart,
]
