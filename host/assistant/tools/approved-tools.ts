import { dirname } from 'node:path'
import { errorMessage } from '../../core/coded-error.ts'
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
import type { GuestTool, NamedTool } from './guest-tool.ts'
import { createPreviewTool } from './preview-tool.ts'
import { createSkillReadTool } from './skill-read-tool.ts'
import type { ConversationToolServices } from './tool-services.ts'
import { createWebFetchTool } from './web/web-fetch-tool.ts'

export const TOOL_SURFACE = 'foreground'

/** Every tool that an engine may be offered, in the order in which it gets them. */
export const guestToolNames = [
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
] as const

type ApprovedTools = { [Name in (typeof guestToolNames)[number]]: NamedTool<Name> }

/**
 * The app's source lies in the person's home, and its path holds their name: the model gets to know it as /workspace.
 * What `read` answers stays as it is, since edits are compared with the file.
 */
function withoutHostPath(tool: GuestTool, workspaceDir: string): GuestTool {
  const hidden = (text: string) =>
    text.replaceAll(workspaceDir, '/workspace').replaceAll(dirname(workspaceDir), '(this app)')
  return {
    ...tool,
    async execute(...call) {
      try {
        const result = await tool.execute(...call)
        if (tool.name === 'read') return result
        const content = result.content.map((part) =>
          part.type === 'text' ? { ...part, text: hidden(part.text) } : part,
        )
        return { ...result, content }
      } catch (error) {
        throw new Error(hidden(errorMessage(error)), { cause: error })
      }
    },
  }
}

/** The tools of one harness: those that `guestToolNames` lists, and no other. */
export function approvedGuestTools(
  services: ConversationToolServices,
  skillsDir: string,
  skills: readonly SkillInfo[],
): GuestTool[] {
  // Not spread into `tools`: there the compiler would let a tool pass that isn't listed.
  const { bash, read, write, edit } = createGuestFileTools(services)
  let sourceChangedAt = -Infinity
  let lastEditAt: string | null = null
  const changing = <Tool extends GuestTool>(tool: Tool): Tool => ({
    ...tool,
    execute: (...call) =>
      tool.execute(...call).finally(() => {
        sourceChangedAt = Date.now()
        // Most commands only look.
        if (tool !== bash) lastEditAt = new Date().toISOString()
      }),
  })
  const tools: ApprovedTools = {
    bash: changing(bash),
    read,
    write: changing(write),
    edit: changing(edit),
    granted_folders: createGrantedFoldersTool(services),
    connection_request: createConnectionRequestTool(services),
    web_fetch: createWebFetchTool(services.guestCommands, `Quorlin/${PRODUCT_VERSION} (web_fetch)`),
    app_runtime: createAppRuntimeTool(services),
    preview: createPreviewTool(services, () => sourceChangedAt),
    app_diagnostics: createAppDiagnosticsTool(services, () => lastEditAt),
    checkpoints: createCheckpointsTool(services),
    app_name: createAppNameTool(services),
    skill_read: createSkillReadTool(skillsDir, skills),
  }
  return guestToolNames.map((name) => withoutHostPath(tools[name], services.workspaceDir))
}
