import assert from 'node:assert/strict'
import { test } from 'node:test'
import { z } from 'zod'
import { parseOrThrow, selectSchema } from './schema-checks.ts'

const fixed = z.object({ kind: z.literal('fixed'), size: z.int() })
const named = z.object({ kind: z.string(), name: z.string().min(2, 'name is too short') })
const shape = selectSchema((input) => ((input as { kind?: unknown })?.kind === 'fixed' ? fixed : named))

test('a record with alternative forms is judged by its own form', () => {
  const schema = z.object({ shapes: z.array(shape) })
  assert.deepEqual(schema.parse({ shapes: [{ kind: 'fixed', size: 1, extra: 2 }] }), {
    shapes: [{ kind: 'fixed', size: 1 }],
  })
  assert.throws(
    () => parseOrThrow(schema, { shapes: [{ kind: 'x', name: 'a' }, { kind: 'fixed' }] }, 'BAD', 'Reply'),
    {
      code: 'BAD',
      userMessage: null,
      message: /^Reply is malformed:\nshapes\.0\.name: name is too short\nshapes\.1\.size: Invalid input/,
    },
  )
  assert.equal(z.object({ shape }).safeParse({}).success, false)
})
