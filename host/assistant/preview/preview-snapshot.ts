/*
 * Checks what the page script hands back before the host uses it. Each schema carries its own
 * messages, and the validators pass one schema to a shared helper, which returns the parsed data
 * or throws an error with a short message. The exported types are derived from the same schemas,
 * so a changed field changes both the check and the type.
 */
import { z } from 'zod'
import { listOf } from '../../core/schema-checks.ts'

// The page is generated code and may have replaced anything that the page script relies on.

export const INVALID_DATA = 'Preview returned invalid data'
const INVALID_SNAPSHOT = 'Preview snapshot is invalid'

const text = z.string('Preview returned invalid text')
const coordinate = z.number('Preview returned an invalid coordinate')
/**
 * Left out where an element has no such state: previewElementLine prints "unchecked" for a false
 * `checked` and nothing for a missing one.
 */
const state = z.boolean('Preview element state is invalid').optional()

const point = { x: coordinate, y: coordinate }
const size = { width: coordinate, height: coordinate }

const elementSchema = z.object(
  {
    ref: text,
    tag: text,
    type: text.optional(),
    role: text,
    name: text,
    text,
    selector: text,
    value: text.optional(),
    disabled: state,
    checked: state,
    selected: state,
    rect: z.object(
      { ...point, ...size, top: coordinate, left: coordinate, right: coordinate, bottom: coordinate },
      INVALID_DATA,
    ),
  },
  INVALID_DATA,
)

const elementsSchema = listOf(elementSchema, INVALID_SNAPSHOT)

const snapshotSchema = z.object(
  {
    url: text,
    title: text,
    viewport: z.object({ ...size, devicePixelRatio: coordinate }, INVALID_DATA),
    visibleText: text,
    visibleTextTruncated: z.boolean(INVALID_SNAPSHOT),
    elementsTruncated: z.boolean(INVALID_SNAPSHOT),
    elements: elementsSchema,
  },
  INVALID_DATA,
)

const pointSchema = z.object(point, INVALID_DATA)

export type PreviewElement = z.output<typeof elementSchema>
export type PreviewSnapshot = z.output<typeof snapshotSchema>

function validate<T>(schema: z.ZodType<T>, value: unknown): T {
  const { data, error } = schema.safeParse(value)
  // Only the first problem is told, so a long list of bad elements still gives one short message.
  if (error) throw new Error(error.issues[0]?.message)
  return data
}

export function validatePreviewSnapshot(value: unknown): PreviewSnapshot {
  return validate(snapshotSchema, value)
}

export function validatePreviewElements(value: unknown): PreviewElement[] {
  return validate(elementsSchema, value)
}

export function validatePreviewPoint(value: unknown): { x: number; y: number } {
  const { x, y } = validate(pointSchema, value)
  // Whole pixels: 10.4 and 20.5 become 10 and 21.
  return { x: Math.round(x), y: Math.round(y) }
}
