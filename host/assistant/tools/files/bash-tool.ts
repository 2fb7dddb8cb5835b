import { z } from 'zod'
import { CodedError } from '../../../core/coded-error.ts'
import type { WorkspaceCommandResult } from '../../../runtime/processes/workspace-command.ts'
import {
  defineTool,
  invalidToolInput,
  type NamedTool,
  textToolResult,
  throwIfToolAborted,
} from '../guest-tool.ts'
import type { GuestCommands } from '../tool-services.ts'
import { checkBashCommand } from './bash-command-check.ts'
import { BYTE_LIMIT_LABEL, TOOL_OUTPUT_MAX_LINES, tailTruncate } from './tool-output.ts'

const BASH_TIMEOUT_SECONDS = 120
const BASH_MAX_TIMEOUT_SECONDS = 600

function failureOf(
  result: WorkspaceCommandResult,
  signal: AbortSignal,
  timeout: number,
): { code: string; reason: string } | null {
  if (result.cancelled || signal.aborted) return { code: 'ABORTED', reason: 'Command aborted' }
  if (result.timedOut) return { code: 'TIMEOUT', reason: `Command timed out after ${timeout} seconds` }
  if (result.exitCode === 0) return null
  const reason = result.error || `Command exited with code ${result.exitCode ?? 'unknown'}`
  return { code: 'COMMAND_FAILED', reason }
}

export function createBashTool(guestCommands: GuestCommands): NamedTool<'bash'> {
  return defineTool({
    name: 'bash',
    description: `Execute a Bash command inside the Linux guest with /workspace as cwd. Returns ordered stdout and stderr; long output keeps its last ${TOOL_OUTPUT_MAX_LINES} lines or ${BYTE_LIMIT_LABEL}. Use it to list and search files too (ls, rg, fdfind). Nothing on the host is reachable.`,
    schema: z.object({
      command: z.string().describe('Bash command to run'),
      timeout: z
        .number()
        .optional()
        .describe(
          `Timeout in seconds (not milliseconds), at most ${BASH_MAX_TIMEOUT_SECONDS}; ${BASH_TIMEOUT_SECONDS} by default`,
        ),
    }),
    async execute(_id, { command, timeout = BASH_TIMEOUT_SECONDS }, signal, onUpdate) {
      throwIfToolAborted(signal, 'Command aborted')
      checkBashCommand(command)
      if (timeout <= 0 || timeout > BASH_MAX_TIMEOUT_SECONDS) {
        throw invalidToolInput(`Invalid timeout: must be between 0 and ${BASH_MAX_TIMEOUT_SECONDS} seconds`)
      }
      const timeoutMs = Math.trunc(timeout * 1000)
      const running = guestCommands.startShell({ command, cwd: '.', signal, timeoutMs, env: {} })
      let output = ''
      running.on('log', ({ text }) => {
        output += text
        onUpdate()
      })
      const result = await running.result
      const text = tailTruncate(output || result.stdout + result.stderr)
      const failure = failureOf(result, signal, timeout)
      if (failure) throw new CodedError(failure.code, text ? `${text}\n\n${failure.reason}` : failure.reason)
      return textToolResult(text)
    },
  })
}
