/*
 * Looks a tool up in two fixed folders, runs it under a short time limit and answers its trimmed
 * output. Failures on the way come back as null, while a nonzero exit status is still an answer
 * that the caller has to judge.
 */
import { existsSync } from 'node:fs'
import { runProgram } from '../../core/run-program.ts'

const TOOL_LIMIT_MS = 2000
const KEPT_OUTPUT = 4096

export interface ToolAnswer {
  status: number
  output: string
  errors: string
}

/** Asks a tool of the system; no answer when it isn't there, can't start or takes too long. */
export type AskTool = (name: string, args: string[]) => Promise<ToolAnswer | null>

export function findSystemTool(name: string): string | null {
  return [`/usr/bin/${name}`, `/bin/${name}`].find((path) => existsSync(path)) ?? null
}

export async function runSystemTool(name: string, args: string[]): Promise<ToolAnswer | null> {
  const path = findSystemTool(name)
  if (!path) return null
  const { status, stdout, stderr, error } = await runProgram(path, args, {
    timeoutMs: TOOL_LIMIT_MS,
    killAfterMs: 0,
  })
  if (error || status === null) return null
  // The cut comes before the trim, so the text may end up shorter than the limit.
  const kept = (text: string) => text.slice(0, KEPT_OUTPUT).trim()
  return { status, output: kept(stdout), errors: kept(stderr) }
}
