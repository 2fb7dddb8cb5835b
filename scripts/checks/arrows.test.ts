/*
 * Feeds `wrongImports` made-up paths and source texts and compares whether it finds nothing with
 * what each case expects.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { wrongImports } from './arrows.ts'

/**
 * Paths are only joined as text, so these files need not exist. From `host/mesh/a.ts`,
 * `../runtime/x.ts` becomes `host/runtime/x.ts`, which passes with `import type` and fails as a
 * plain or dynamic import.
 */
const cases: [file: string, text: string, allowed: boolean][] = [
  ['host/mesh/a.ts', "import { x } from '../core/x.ts'", true],
  ['host/mesh/a.ts', "import type { X } from '../runtime/x.ts'", true],
  ['host/mesh/a.ts', "import {\n  x,\n} from '../runtime/x.ts'", false],
  ['host/mesh/a.ts', "const x = await import('../runtime/x.ts')", false],
  ['host/mesh/a.ts', "import type { X } from './testing/x.ts'", false],
  ['host/mesh/testing/a.ts', "import { x } from '../../../tests/support/x.ts'", true],
  ['shell/chat/a.ts', "export { x } from '../../host/core/x.ts'", false],
  ['new-folder/a.ts', '', false],
]

test('the import check tells allowed imports from others', () => {
  for (const [file, text, allowed] of cases) {
    assert.equal(wrongImports(file, text).length === 0, allowed, `${file}: ${text}`)
  }
})
