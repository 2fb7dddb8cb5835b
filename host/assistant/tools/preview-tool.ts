import { setTimeout as pause } from 'node:timers/promises'
import { z } from 'zod'
import { NO_VISIBLE_TEXT, pageErrorIn } from '../preview/preview-text.ts'
import { lastOutput } from './app-output.ts'
import {
  defineTool,
  errorToolResult,
  type NamedTool,
  type ToolResult,
  textToolResult,
  toolResultText,
} from './guest-tool.ts'
import type { ToolServices } from './tool-services.ts'

/** How long the development server may take to bring a changed file to the page. */
const CHANGE_ARRIVES_MS = 1000
/** How long it may take to print an error of the page, for which it reads source maps. */
const ERROR_PRINTED_MS = 2000
/** Enough for an error of React, which has its calls and some advice after the message. */
const PAGE_ERROR_LINES = 40

const previewArgsSchema = z.object({
  action: z
    .enum(['snapshot', 'click', 'fill', 'type', 'press', 'scroll', 'wait'])
    .optional()
    .describe('Defaults to snapshot.'),
  ref: z.string().optional().describe('Required for click, fill and type; from the latest snapshot.'),
  key: z.string().optional().describe('Required for press, e.g. Enter or Tab.'),
  text: z.string().optional().describe('Text for fill or type; defaults to empty.'),
  direction: z
    .enum(['up', 'down', 'left', 'right'])
    .optional()
    .describe('Scroll direction; defaults to down.'),
  amount: z.number().optional().describe('Scroll distance in pixels; defaults to 600, clamped to 1–5000.'),
  ms: z.number().optional().describe('Wait duration in milliseconds; defaults to 500, clamped to 0–10000.'),
})

export type PreviewArgs = z.output<typeof previewArgsSchema>

/** What Vite prints when a page imports a new package. */
const LOADS_ANEW = 'optimized dependencies changed. reloading'

const isBlank = (result: ToolResult) => !result.isError && toolResultText(result).endsWith(NO_VISIBLE_TEXT)

/** `sourceChangedAt` tells when the agent may have changed the source last, in milliseconds since 1970. */
export function createPreviewTool(
  { preview, runtime }: Pick<ToolServices, 'preview' | 'runtime'>,
  sourceChangedAt = () => -Infinity,
): NamedTool<'preview'> {
  /** Before its first look, others may have changed the source. */
  let hasLooked = false
  return defineTool({
    name: 'preview',
    description:
      'Snapshot and interact with the generated app preview. Take a snapshot first, then use its element refs for click, fill or type. Coordinate clicks are not supported. Fill replaces text; type inserts text. Press sends a key; scroll moves by a pixel amount; wait pauses for ms. Files can be neither chosen nor saved.',
    schema: previewArgsSchema,
    async execute(_id, args, signal) {
      const calledAt = new Date().toISOString()
      // No longer than that, also when the clock was set back.
      const tillArrival = Math.min(CHANGE_ARRIVES_MS, sourceChangedAt() + CHANGE_ARRIVES_MS - Date.now())
      // A stop is answered by the action itself.
      if (tillArrival > 0) await pause(tillArrival, undefined, { signal }).catch(() => {})
      let since = new Date().toISOString()
      let result = await preview.run(args, signal, { changedAt: hasLooked ? sourceChangedAt() : Infinity })
      const loadsAnew = runtime.logs(200).some(({ at, text }) => at >= calledAt && text.includes(LOADS_ANEW))
      const isLook = (args.action ?? 'snapshot') === 'snapshot'
      hasLooked ||= isLook
      if (isLook && (isBlank(result) || loadsAnew)) {
        // The new page may be on its way.
        await pause(CHANGE_ARRIVES_MS, undefined, { signal }).catch(() => {})
        // What the old one printed last, such as that it has two Reacts, is over.
        if (loadsAnew) since = new Date().toISOString()
        result = await preview.run(args, signal)
      }
      if (!result.isError) {
        // What leaves a page blank may have been printed before this look at it.
        const printed = () =>
          lastOutput(runtime, { limit: PAGE_ERROR_LINES, ...(!isBlank(result) && { since }) })
        // What the server prints of it names the line in the source.
        const pageError = pageErrorIn(toolResultText(result))
        const deadline = performance.now() + ERROR_PRINTED_MS
        while (pageError && !printed().includes(pageError) && performance.now() < deadline && !signal.aborted)
          await pause(50)
        const output = printed()
        return output
          ? { ...result, content: [...result.content, ...textToolResult(output.trim()).content] }
          : result
      }
      const { state } = runtime.status()
      // Also of an app that has ended while its page loaded: what the browser says of that helps nobody.
      if (signal.aborted || state === 'live') return result
      return errorToolResult(
        `There is nothing to look at: the app's state is "${state}". Mend it and restart it with app_runtime.${lastOutput(runtime)}`,
      )
    },
  })
}
