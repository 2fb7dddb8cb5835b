import assert from 'node:assert/strict'
import { test } from 'node:test'
import { z } from 'zod'
import { listOf, parseOrThrow, selectSchema } from './schema-checks.ts'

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

test('a list is refused at its first fault, however many it has', () => {
  const list = z.object({ members: listOf(named) })
  const good = { kind: 'named', name: 'fern' }
  assert.deepEqual(list.parse({ members: [good] }), { members: [good] })
  const parse = () => parseOrThrow(list, { members: [good, ...Array(2_000_000).fill(0)] }, 'BAD', 'List')
  assert.throws(parse, { message: /^List is malformed:\nmembers\.1: [^\n]+$/ })
  assert.throws(() => parseOrThrow(list, { members: 1 }, 'BAD', 'List'), { code: 'BAD' })
})
