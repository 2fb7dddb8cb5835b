import type { z } from 'zod'
import { CodedError, errorMessage } from '../../core/coded-error.ts'

export type ToolContent = { type: 'text'; text: string } | { type: 'image'; data: string; mimeType: string }

export interface ToolResult {
  content: ToolContent[]
  isError?: boolean
}

/** One thing that the agent can do. The model reads `description` and the descriptions in `schema`. */
export interface GuestTool<Schema extends z.ZodObject = z.ZodObject> {
  name: string
  description: string
  schema: Schema
  /** `args` have passed `schema`. `onUpdate` tells the chat that the call is making progress. */
  execute(
    callId: string,
    args: z.output<Schema>,
    signal: AbortSignal,
    onUpdate: () => void,
  ): Promise<ToolResult>
}

/** A tool whose name the compiler knows, so that it can be held against the list of approved ones. */
export type NamedTool<Name extends string> = GuestTool & { name: Name }

/** Gives `execute` the argument type of the tool's own schema. */
export function defineTool<Name extends string, Schema extends z.ZodObject>(
  tool: GuestTool<Schema> & { name: Name },
): NamedTool<Name> {
  return tool
}

/** A text that was cut may end in half of a character, and an engine that is sent one fails. */
function textPart(text: string): ToolContent {
  return { type: 'text', text: text.toWellFormed() }
}

export function plainTextResult(text: string): ToolResult {
  return { content: [textPart(text)] }
}

export function textToolResult(text: string): ToolResult {
  return plainTextResult(text || '(no output)')
}

export function jsonToolResult(value: unknown): ToolResult {
  return textToolResult(JSON.stringify(value, null, 2))
}

export function errorToolResult(text: string): ToolResult {
  return { ...plainTextResult(text), isError: true }
}

export function imageToolResult(text: string, image: { data: string; mimeType: string }): ToolResult {
  return { content: [textPart(text), { type: 'image', data: image.data, mimeType: image.mimeType }] }
}

/** The text items of a result, one after the other. */
export function toolResultText({ content }: ToolResult): string {
  return content.flatMap((item) => (item.type === 'text' ? [item.text] : [])).join('\n')
}

/** Turns a failure of `work` into the error result "<label> failed: <message>". */
export async function reportingFailure(
  label: string,
  work: () => ToolResult | Promise<ToolResult>,
): Promise<ToolResult> {
  try {
    return await work()
  } catch (error) {
    return errorToolResult(`${label} failed: ${errorMessage(error)}`)
  }
}

export function invalidToolInput(message: string): CodedError {
  return new CodedError('INVALID_INPUT', message)
}

export function throwIfToolAborted(signal: AbortSignal, message = 'Operation aborted'): void {
  if (signal.aborted) throw new CodedError('ABORTED', message)
}

export function clamp(value: number, min: number, max: number): number {
  return Math.min(max, Math.max(min, value))
}
