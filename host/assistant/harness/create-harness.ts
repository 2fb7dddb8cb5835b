/*
 * Gathers what a conversation needs to talk to its engine and binds it into one `EngineHarness`.
 * Skills are scanned first, because both the tools and the system prompt are built from them. They
 * are read once per harness, so a skill added later shows only in the next one.
 */
import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { CodedError } from '../../core/coded-error.ts'
import type { Conversation } from '../conversations/conversation.ts'
import { ENGINES } from '../engines/engine-catalog.ts'
import type { ModelService } from '../models/model-service.ts'
import { scanSkills } from '../prompt/skill-scan.ts'
import { harnessSystemPrompt } from '../prompt/system-prompt.ts'
import { approvedGuestTools } from '../tools/approved-tools.ts'
import type { ToolServices } from '../tools/tool-services.ts'
import type { AgentHarness, HarnessEvent } from './agent-harness.ts'
import { EngineHarness } from './engine-harness.ts'

export interface HarnessSources {
  modelService: Pick<ModelService, 'paths' | 'launch'>
  toolServices: ToolServices
}

/** The engine of a conversation's provider, with the system prompt and the skills as they are now. */
export async function createHarness(
  { modelService, toolServices }: HarnessSources,
  { id, provider, nativeSessionId }: Conversation,
  emit: (event: HarnessEvent) => void,
): Promise<AgentHarness> {
  // Checked before anything touches the disk, so a conversation without a provider leaves no
  // folder behind.
  if (!provider) throw new CodedError('NO_MODEL_PROVIDER', 'Select a provider first')
  const { engineDir, skillsDir } = modelService.paths
  const cwd = join(engineDir, id)
  // With `recursive` an existing folder is no error, so a later harness of the same conversation
  // works in the same place. The mode keeps a new folder to its owner.
  await mkdir(cwd, { recursive: true, mode: 0o700 })
  const { skills } = await scanSkills(skillsDir)
  const tools = approvedGuestTools({ ...toolServices, conversationId: () => id }, skillsDir, skills)
  const app = { sourceDir: toolServices.workspaceDir, name: toolServices.appName?.current() }
  const systemPrompt = harnessSystemPrompt(app, skills)
  const launch = await modelService.launch(provider, cwd)
  return new EngineHarness(ENGINES[provider], {
    launch,
    systemPrompt,
    tools,
    sessionId: nativeSessionId,
    emit,
  })
}
