import { z } from 'zod'
import { lastOutput } from './app-output.ts'
import { defineTool, errorToolResult, type NamedTool } from './guest-tool.ts'
import type { ToolServices } from './tool-services.ts'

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

export function createPreviewTool({
  preview,
  runtime,
}: Pick<ToolServices, 'preview' | 'runtime'>): NamedTool<'preview'> {
  return defineTool({
    name: 'preview',
    description:
      'Snapshot and interact with the generated app preview. Take a snapshot first, then use its element refs for click, fill or type. Coordinate clicks are not supported. Fill replaces text; type inserts text. Press sends a key; scroll moves by a pixel amount; wait pauses for ms.',
    schema: previewArgsSchema,
    async execute(_id, args, signal) {
      const result = await preview.run(args, signal)
      const { state } = runtime.status()
      // Also of an app that has ended while its page loaded: what the browser says of that helps nobody.
      if (!result.isError || signal.aborted || state === 'live') return result
      return errorToolResult(
        `There is nothing to look at: the app's state is "${state}". Mend it and restart it with app_runtime.${lastOutput(runtime)}`,
      )
    },
  })
}
