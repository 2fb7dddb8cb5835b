import type { ToolServices } from './tool-services.ts'

interface OutputPiece {
  stream?: string
  text: string
  at?: string
}

/** The last whole lines of an app's output, which comes in pieces. A stream is named where it begins or changes. */
export function outputLines(pieces: readonly OutputPiece[], limit: number): string {
  const stretches: { stream: string; text: string }[] = []
  for (const { stream = 'app', text } of pieces) {
    const last = stretches.at(-1)
    if (last?.stream === stream) last.text += text
    else stretches.push({ stream, text })
  }
  return stretches
    .flatMap(({ stream, text }) =>
      text
        .replace(/\n$/, '')
        .split('\n')
        .map((line) => ({ stream, line })),
    )
    .slice(-limit)
    .map(({ stream, line }, at, lines) => (lines[at - 1]?.stream === stream ? line : `[${stream}] ${line}`))
    .join('\n')
}

/** For a failure whose reason the app has printed, since its last start if no other time is given. */
export function lastOutput(
  runtime: Pick<ToolServices['runtime'], 'logs' | 'status'>,
  { since = runtime.status().startedAt, limit = 20 }: { since?: string | null; limit?: number } = {},
): string {
  const text = outputLines(
    runtime.logs(200).filter(({ at }) => !since || at >= since),
    limit,
  )
  return text && `\n\nThe app's last output:\n${text.slice(-4000)}`
}
