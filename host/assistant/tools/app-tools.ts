/*
 * Builds the tools through which the agent sees and steers the app: its granted folders, runtime,
 * diagnostics, checkpoints and name. Each factory takes just the services it needs, and its tool
 * asks them at the time of the call, so answers show the present state. Apart from diagnostics,
 * the calls run inside reportingFailure, which turns a throw into an error result that the model
 * can read.
 */
import { z } from 'zod'
import { untilAborted } from '../../core/async/until-aborted.ts'
import { errorMessage } from '../../core/coded-error.ts'
import { UNTITLED_APP_NAME } from '../../core/product.ts'
import { lastOutput, outputLines } from './app-output.ts'
import { diagnosticsReport } from './diagnostics-report.ts'
import { tailTruncate } from './files/tool-output.ts'
import {
  clamp,
  defineTool,
  errorToolResult,
  jsonToolResult,
  type NamedTool,
  plainTextResult,
  reportingFailure,
  type ToolResult,
  textToolResult,
} from './guest-tool.ts'
import type { ToolServices } from './tool-services.ts'

/**
 * The whole path must match: 31 digits, capital letters or a further path segment all fail.
 */
const GRANT_PATH = /^\/grants\/[0-9a-f]{32}$/
const MAX_APP_NAME = 60

export function createGrantedFoldersTool({
  grantedFolders,
}: Pick<ToolServices, 'grantedFolders'>): NamedTool<'granted_folders'> {
  return defineTool({
    name: 'granted_folders',
    description:
      'List the user-selected folders currently mounted in the Linux guest, with each display label, opaque guest path, and read-only or read-write rights. This is metadata only; use read, write, edit or bash for actual folder operations.',
    schema: z.object({}),
    execute: () =>
      reportingFailure('granted_folders', async () => {
        const mounted = (await grantedFolders.list()).filter(({ guestPath }) => GRANT_PATH.test(guestPath))
        // Field by field, so that nothing else of a grant, such as its host path, reaches the model.
        return jsonToolResult(
          mounted.map(({ label, guestPath, mode }) => ({
            label: label.slice(0, 120) || 'Folder',
            guestPath,
            mode,
          })),
        )
      }),
  })
}

export function createAppRuntimeTool({ runtime }: Pick<ToolServices, 'runtime'>): NamedTool<'app_runtime'> {
  function recentOutput(limit: number): string {
    // The 2000 asked of the runtime are pieces of output, while the limit counts lines after the
    // pieces are joined. A limit of 0 becomes 1, 2.9 becomes 2, and 5000 becomes 2000.
    const lines = outputLines(runtime.logs(2000), clamp(Math.trunc(limit), 1, 2000))
    return tailTruncate(lines) || 'No app output yet.'
  }
  async function change(action: 'start' | 'stop' | 'restart', signal: AbortSignal): Promise<ToolResult> {
    // A start may install packages for minutes. Stop ends the turn, and the app goes on starting.
    const changed = untilAborted(runtime[action](), signal)
    return jsonToolResult(
      await changed.catch((error) => {
        // The app's last lines may hold the reason for the failure, so they join the message.
        // After an abort they are left out: the wait was cut short, and the app need not have
        // failed.
        throw new Error(`${errorMessage(error)}${signal.aborted ? '' : lastOutput(runtime)}`, {
          cause: error,
        })
      }),
    )
  }
  return defineTool({
    name: 'app_runtime',
    description: 'Check or control the generated app: status, recent logs, start, stop or restart.',
    schema: z.object({
      action: z.enum(['status', 'logs', 'start', 'stop', 'restart']),
      limit: z.number().optional().describe('Lines of output for logs; defaults to 200.'),
    }),
    // The default of 200 matters for logs alone, as the other actions ignore the limit.
    execute: (_id, { action, limit = 200 }, signal) =>
      reportingFailure(`app_runtime.${action}`, async () => {
        if (action === 'logs') return textToolResult(recentOutput(limit))
        if (action === 'status') return jsonToolResult(runtime.status())
        return change(action, signal)
      }),
  })
}

/**
 * lastEditAt is a function because the tool is built before the edits happen: a plain value would
 * stay at what it was then. approvedGuestTools passes one whose time moves on with write and edit.
 */
export function createAppDiagnosticsTool(
  { diagnostics, runtime }: Pick<ToolServices, 'diagnostics' | 'runtime'>,
  lastEditAt: () => string | null = () => null,
): NamedTool<'app_diagnostics'> {
  return defineTool({
    name: 'app_diagnostics',
    description:
      "Read the generated app's recent warnings and errors, oldest first, with the present time and those of the app's last start and of your last write or edit: an older error may be mended.",
    schema: z.object({ limit: z.number().optional() }),
    // A limit of 500 is brought down to 200, and -1 up to 1. A missing start time becomes null,
    // since JSON would leave out an undefined field.
    execute: async (_id, { limit = 50 }) =>
      plainTextResult(
        diagnosticsReport(diagnostics.recent(clamp(Math.trunc(limit), 1, 200)), {
          now: new Date().toISOString(),
          appStartedAt: runtime.status().startedAt ?? null,
          lastEditAt: lastEditAt(),
        }),
      ),
  })
}

export function createCheckpointsTool({
  checkpoints,
}: Pick<ToolServices, 'checkpoints'>): NamedTool<'checkpoints'> {
  return defineTool({
    name: 'checkpoints',
    description: 'Create or list local source checkpoints.',
    schema: z.object({
      action: z.enum(['create', 'list']),
      label: z.string().optional().describe('Name for a new checkpoint.'),
    }),
    // An empty label counts as none, so both get the default name. For list the label is ignored.
    execute: (_id, { action, label }) =>
      reportingFailure('checkpoints', async () =>
        jsonToolResult(
          await (action === 'list'
            ? checkpoints.list()
            : checkpoints.create(label || 'assistant checkpoint', false)),
        ),
      ),
  })
}

/**
 * Naming works once without a flag: after a rename, current() no longer equals UNTITLED_APP_NAME,
 * and the next call is refused.
 */
export function createAppNameTool({ appName }: Pick<ToolServices, 'appName'>): NamedTool<'app_name'> {
  return defineTool({
    name: 'app_name',
    description: `Name the app once you know what it is for, while it is still called "${UNTITLED_APP_NAME}": one to four plain words a person would recognize, without quotes. A name the user chose always stays.`,
    schema: z.object({ name: z.string().describe("The app's new name.") }),
    execute: (_id, args) =>
      reportingFailure('app_name', async () => {
        if (!appName) return errorToolResult('Naming the app is not available here.')
        const name = args.name.trim()
        // Checked after trimming, so outer spaces do not count toward the 60. The length is in
        // UTF-16 units, in which many emoji take two or more.
        if (name === '' || name.length > MAX_APP_NAME) {
          return errorToolResult(`Use a name of 1 to ${MAX_APP_NAME} characters.`)
        }
        // Nothing is awaited between current() and the call of rename, so no other call can slip
        // in between the check and the change.
        const current = appName.current()
        if (current !== UNTITLED_APP_NAME) {
          return errorToolResult(`The app is already called "${current}"; only the user renames it.`)
        }
        await appName.rename(name)
        return textToolResult(`The app is now called "${name}".`)
      }),
  })
}
