import { copyFile, open as openFile, rename } from 'node:fs/promises'
import { isDeepStrictEqual } from 'node:util'
import { z } from 'zod'
import { CodedError, errorMessage, hasErrorCode } from '../../../core/coded-error.ts'
import { plainObject } from '../../../core/loose-values.ts'
import type { GuestTool } from '../../tools/guest-tool.ts'
import type { AgentProcess } from './agent-process.ts'

export interface ThreadOptions {
  cwd: string
  model: string
  systemPrompt: string
  tools: readonly GuestTool[]
  /** The thread to resume. */
  threadId: string | undefined
}

const MAX_FIRST_LINE_BYTES = 1024 ** 2

const threadAnswerSchema = z.object({ thread: z.object({ id: z.string() }) })

function dynamicTool({ name, description, schema }: GuestTool) {
  const { $schema: _, ...inputSchema } = z.toJSONSchema(schema, { io: 'input' })
  return { type: 'function', name, description, inputSchema }
}

/** An empty `mcp_servers` override is merged with the configured servers, so each is switched off by name. */
async function mcpServersOff(server: AgentProcess, cwd: string): Promise<Record<string, false>> {
  const answer = plainObject(await server.request('config/read', { cwd, includeLayers: false }))
  const names = Object.keys(plainObject(plainObject(answer.config).mcp_servers))
  if (!names.every((name) => /^[a-zA-Z0-9_-]+$/.test(name))) {
    throw new CodedError('TOOL_BOUNDARY', 'Cannot safely disable a configured native MCP server')
  }
  return Object.fromEntries(names.map((name) => [`mcp_servers.${name}.enabled`, false]))
}

/**
 * A resumed thread has the tools that it began with, also after an update of Quorlin has changed them. Codex reads them
 * from the first line of the thread's file. The line keeps its length, since Codex remembers places in the file: the
 * system prompt in it, which each resume replaces, makes room.
 */
async function renewTools(server: AgentProcess, threadId: string, tools: unknown[]): Promise<void> {
  const { path } = plainObject(plainObject(await server.request('thread/read', { threadId })).thread)
  await using file = await openFile(String(path))
  const { buffer, bytesRead } = await file.read({ buffer: Buffer.alloc(MAX_FIRST_LINE_BYTES), position: 0 })
  const end = buffer.subarray(0, bytesRead).indexOf('\n')
  const line = plainObject(JSON.parse(buffer.toString('utf8', 0, end)))
  const payload = plainObject(line.payload)
  if (isDeepStrictEqual(payload.dynamic_tools, tools)) return
  const base_instructions = { ...plainObject(payload.base_instructions), text: '' }
  const renewed = JSON.stringify({
    ...line,
    payload: { ...payload, base_instructions, dynamic_tools: tools },
  })
  const padding = end - Buffer.byteLength(renewed)
  if (padding < 0) return
  // A power cut may not leave half of each line.
  const copy = `${path}.renewed`
  await copyFile(String(path), copy)
  {
    await using file = await openFile(copy, 'r+')
    await file.write(renewed + ' '.repeat(padding), 0)
    await file.sync()
  }
  await rename(copy, String(path))
}

// Codex keeps no thread that never had a turn, and each way of signing in has its own threads. Of a new thread, a power
// cut can leave a file that counts as empty.
const isLostThread = (error: unknown) =>
  hasErrorCode(error, 'HARNESS_RPC') &&
  /no rollout found for thread id|rollout at .+ is empty/.test(errorMessage(error))

/** Resumes the thread, or starts one when there is none or Codex has lost it. Answers its id. */
export async function openCodexThread(server: AgentProcess, options: ThreadOptions): Promise<string> {
  const { cwd, model, systemPrompt, tools, threadId } = options
  const dynamicTools = tools.map(dynamicTool)
  const config = await mcpServersOff(server, cwd)
  const common = { config, cwd, model, approvalPolicy: 'never', baseInstructions: systemPrompt }
  const open = async (method: string, params: object) =>
    threadAnswerSchema.parse(await server.request(method, { ...common, ...params })).thread.id

  try {
    // What is wrong with a thread is told by its resume.
    if (threadId !== undefined) await renewTools(server, threadId, dynamicTools).catch(() => {})
    // The answer would otherwise hold the whole thread, pictures included, in one line.
    if (threadId !== undefined) return await open('thread/resume', { threadId, excludeTurns: true })
  } catch (error) {
    if (!isLostThread(error)) throw error
  }
  return open('thread/start', { environments: [], dynamicTools })
}
