import { plainObject } from '../../core/loose-values.ts'
import type { DiagnosticsRecorder } from '../../workspaces/diagnostics/diagnostics-recorder.ts'
import { TOOL_OUTPUT_MAX_BYTES } from './files/tool-output.ts'

type Entry = ReturnType<DiagnosticsRecorder['recent']>[number]

/** What the agent can use of a record: neither what stands there twice, nor the status of a process that has crashed. */
function factsOf(entry: Entry) {
  const {
    status: _,
    state: _state,
    kind: _kind,
    level: _level,
    message,
    ...others
  } = plainObject(entry.detail)
  const detail = { ...(message !== undefined && message !== entry.message && { message }), ...others }
  return {
    level: 'severity' in entry ? entry.severity : entry.level,
    source: 'subsystem' in entry ? entry.subsystem : entry.kind,
    message: entry.message,
    ...(Object.keys(detail).length > 0 && { detail }),
  }
}

/**
 * The newest records that fit into one result, oldest first; equal ones stand there once, where the last of them was.
 * With the times, an error that has been mended can be told from one that is still there.
 */
export function diagnosticsReport(
  entries: readonly Entry[],
  times: { now: string; appStartedAt: string | null; lastEditAt: string | null },
): string {
  const found = new Map<string, { count: number; lastAt: string }>()
  for (const entry of entries) {
    const key = JSON.stringify(factsOf(entry))
    const count = (found.get(key)?.count ?? 0) + 1
    found.delete(key)
    found.set(key, { count, lastAt: 'occurredAt' in entry ? entry.occurredAt : entry.ts })
  }
  const records = [...found].map(([facts, { count, lastAt }]) => ({
    lastAt,
    ...(count > 1 && { count }),
    ...JSON.parse(facts),
  }))
  // A crash and the start that failed by it have the same output.
  for (const [at, { detail }] of records.entries()) {
    if (detail?.outputTail && detail.outputTail === records[at + 1]?.detail?.outputTail)
      delete detail.outputTail
  }
  // Each is measured as it will stand in the list, four spaces further in.
  const sizeOf = (record: object) => {
    const text = JSON.stringify(record, null, 2)
    return Buffer.byteLength(text) + 4 * text.split('\n').length + 2
  }
  let firstKept = records.length
  for (let left = TOOL_OUTPUT_MAX_BYTES - 200; firstKept > 0; firstKept--) {
    left -= sizeOf(records[firstKept - 1]!)
    if (left < 0) break
  }
  return JSON.stringify(
    {
      ...times,
      ...(firstKept > 0 && { olderLeftOut: firstKept }),
      records: records.slice(firstKept),
    },
    null,
    2,
  )
}
