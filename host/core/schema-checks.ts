import { z } from 'zod'
import { SHA256 } from '../../runtime/app-sync/protocol/values.mts'
import { CodedError } from './coded-error.ts'

/** SHA-256 digests and device ids. */
export const SHA256_HEX_PATTERN = SHA256

/** One issue as "member.path: what is wrong". */
export function formatIssue(issue: z.core.$ZodIssue, whole = 'value'): string {
  return `${issue.path.length > 0 ? issue.path.map(String).join('.') : whole}: ${issue.message}`
}

/** Every issue of a failed validation, one on a line. */
export function formatSchemaError(error: z.ZodError): string {
  return error.issues.map((issue) => formatIssue(issue)).join('\n')
}

export function parseOrThrow<S extends z.ZodType>(
  schema: S,
  value: unknown,
  code: string,
  label: string,
): z.output<S> {
  const result = schema.safeParse(value)
  if (result.success) return result.data
  throw new CodedError(code, `${label} is malformed:\n${formatSchemaError(result.error)}`, {
    cause: result.error,
  })
}

/** A schema for records with alternative forms: the selector names the one to judge an input by. */
export function selectSchema<S extends z.ZodType>(selector: (input: unknown) => S): z.ZodType<z.output<S>> {
  return z.unknown().transform((input, context): z.output<S> => {
    const result = selector(input).safeParse(input)
    if (result.success) return result.data
    context.issues.push(...result.error.issues.map((issue) => ({ ...issue, input }) as z.core.$ZodRawIssue))
    return z.NEVER
  })
}

/**
 * A list that is refused at its first fault. `z.array` describes every one, and a few megabytes of faults from a
 * hostile sender would hold the application until its watchdog ends it.
 */
export function listOf<S extends z.ZodType>(element: S, fault?: string): z.ZodType<z.output<S>[]> {
  return z.array(z.unknown(), fault).transform((items, context) => {
    const list: z.output<S>[] = []
    for (const [index, item] of items.entries()) {
      const { data, error } = element.safeParse(item)
      if (error) {
        const issues = error.issues.map((issue) => ({ ...issue, path: [index, ...issue.path], input: item }))
        context.issues.push(...(issues as z.core.$ZodRawIssue[]))
        return z.NEVER
      }
      list.push(data)
    }
    return list
  })
}
