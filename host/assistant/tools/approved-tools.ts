import { CodedError } from '../../core/coded-error.ts'
import { PRODUCT_VERSION } from '../../core/product.ts'
import type { SkillInfo } from '../prompt/skill-scan.ts'
import {
  createAppDiagnosticsTool,
  createAppNameTool,
  createAppRuntimeTool,
  createCheckpointsTool,
  createGrantedFoldersTool,
} from './app-tools.ts'
import { createConnectionRequestTool } from './connection-tool.ts'
import { createGuestFileTools } from './files/guest-file-tools.ts'
import type { GuestTool } from './guest-tool.ts'
import { createPreviewTool } from './preview-tool.ts'
import { createSkillReadTool } from './skill-read-tool.ts'
import type { ConversationToolServices } from './tool-services.ts'
import { createWebFetchTool } from './web/web-fetch-tool.ts'

export const TOOL_SURFACE = 'foreground'

/** Every tool that an engine may be offered, in the order in which it gets them. */
export const guestToolNames: readonly string[] = [
  'bash',
  'read',
  'write',
  'edit',
  'granted_folders',
  'connection_request',
  'web_fetch',
  'app_runtime',
  'preview',
  'app_diagnostics',
  'checkpoints',
  'app_name',
  'skill_read',
]

export function createForegroundTools(services: ConversationToolServices): GuestTool[] {
  if (!services.workspaceDir)
    throw new CodedError('INVALID_ARGUMENT', 'foreground tools require workspaceDir')
  return [
    ...createGuestFileTools(services),
    createGrantedFoldersTool(services),
    createConnectionRequestTool(services),
    createWebFetchTool(services.guestCommands, `Quorlin/${PRODUCT_VERSION} (web_fetch)`),
    createAppRuntimeTool(services),
    createPreviewTool(services),
    createAppDiagnosticsTool(services),
    createCheckpointsTool(services),
    createAppNameTool(services),
  ]
}

/** The tools of one harness. A tool reaches a model only when it is also named in `guestToolNames`. */
export function approvedGuestTools(
  services: ConversationToolServices,
  skillsDir: string,
  skills: readonly SkillInfo[],
): GuestTool[] {
  const tools = [...createForegroundTools(services), createSkillReadTool(skillsDir, skills)]
  const names = new Set(tools.map(({ name }) => name))
  if (names.symmetricDifference(new Set(guestToolNames)).size > 0) {
    throw new CodedError(
      'TOOL_BOUNDARY',
      'The required guest tool set is incomplete or contains unapproved tools',
    )
  }
  return tools
}
