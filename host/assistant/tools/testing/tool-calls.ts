/*
 * Lets tests call tools by name through a `ToolBoundary` whose events are dropped.
 */
import assert from 'node:assert/strict'
import { type GuestTool, toolResultText } from '../guest-tool.ts'
import { ToolBoundary } from '../tool-boundary.ts'

/** Calls tools as an engine does, through a boundary. */
export function toolCalls(tools: GuestTool[]) {
  const boundary = new ToolBoundary(tools, () => {})
  const call = (name: string, args: object = {}) => boundary.execute(crypto.randomUUID(), name, args)
  const textOf = (isError: boolean) => async (name: string, args?: object) => {
    const result = await call(name, args)
    // A result without `isError` counts as a success; on a mismatch the tool's own text becomes
    // the assertion's message.
    assert.equal(result.isError ?? false, isError, toolResultText(result))
    return toolResultText(result)
  }
  return { boundary, call, answer: textOf(false), failure: textOf(true) }
}
