import { execFileSync } from 'node:child_process'
import { join } from 'node:path'

/** Run as a program of its own, since the page's code is checked against a browser's types. */
export function streamingAnswer(): string {
  const measurement = join(import.meta.dirname, '../../shell/chat/testing/bench.ts')
  return execFileSync(process.execPath, [measurement], { encoding: 'utf8' }).trim()
}
