import { spawn } from 'node:child_process'
import { existsSync } from 'node:fs'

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
  const { promise, resolve } = Promise.withResolvers<ToolAnswer | null>()
  const child = spawn(path, args, { stdio: ['ignore', 'pipe', 'pipe'] })
  const timer = setTimeout(() => {
    child.kill('SIGKILL')
    resolve(null)
  }, TOOL_LIMIT_MS)
  const kept = [child.stdout, child.stderr].map((stream) => {
    const text = { value: '' }
    stream.setEncoding('utf8').on('data', (chunk: string) => {
      text.value = (text.value + chunk).slice(0, KEPT_OUTPUT)
    })
    return text
  })
  child.on('error', () => resolve(null))
  child.on('close', (status) => {
    const [output = '', errors = ''] = kept.map((text) => text.value.trim())
    resolve(status === null ? null : { status, output, errors })
  })
  return promise.finally(() => clearTimeout(timer))
}
