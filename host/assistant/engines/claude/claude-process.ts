import { spawn } from 'node:child_process'
import type { SpawnOptions } from '@anthropic-ai/claude-agent-sdk'
import { endingWithParent } from '../end-process.ts'

/** Without its parent, Claude Code would finish the turn, and go on calling the model at the person's cost. */
export function spawnClaudeProcess({ command, args, cwd, env }: SpawnOptions) {
  const [program, words] = endingWithParent(command, args)
  return spawn(program, words, { cwd, env, stdio: ['pipe', 'pipe', 'ignore'], windowsHide: true })
}
