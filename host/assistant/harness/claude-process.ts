import { spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import type { SpawnOptions } from '@anthropic-ai/claude-agent-sdk'

const SETPRIV = '/usr/bin/setpriv'

/**
 * Claude Code finishes its turn even when its input closes, so after a crash of the application it would go on
 * calling the model at the person's cost. On Linux the kernel ends it with its parent.
 */
export function spawnClaudeProcess({ command, args, cwd, env }: SpawnOptions) {
  const [program, words] = existsSync(SETPRIV)
    ? [SETPRIV, ['--pdeathsig', 'TERM', '--', command, ...args]]
    : [command, args]
  return spawn(program, words, { cwd, env, stdio: ['pipe', 'pipe', 'ignore'], windowsHide: true })
}
