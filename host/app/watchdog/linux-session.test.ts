/*
 * Checks the verdict on a Linux session against one table of cases. Each row supplies the
 * environment, the answers of the system tools, what was known at the start and the expected
 * verdict. No real tool runs; a question that the row does not list is answered with null.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { linuxSessionEnding } from './linux-session.ts'
import type { ToolAnswer } from './system-tool.ts'

type Answers = Record<string, Partial<ToolAnswer>>

test('a session that ends is told from one that only fell silent', async () => {
  const session = { XDG_SESSION_ID: 'c2' }
  const closing: Answers = { 'loginctl show-session c2': { output: 'closing' } }
  const cases: [
    name: string,
    environment: NodeJS.ProcessEnv,
    answers: Answers,
    closingAtStart: boolean,
    ending: boolean,
  ][] = [
    ['no tool answers', session, {}, false, false],
    ['active', session, { 'loginctl show-session c2': { output: 'active' } }, false, false],
    ['closing', session, closing, false, true],
    ['closing from the beginning', session, closing, true, false],
    [
      'gone',
      session,
      { 'loginctl show-session c2': { status: 1, errors: 'No session "c2" known' } },
      false,
      true,
    ],
    [
      'refused',
      session,
      { 'loginctl show-session c2': { status: 1, errors: 'Access denied' } },
      false,
      false,
    ],
    ['by user', { XDG_SESSION_ID: '$(x)' }, { 'loginctl show-user 7': { output: 'closing' } }, false, true],
    ['shutting down', {}, { 'systemctl is-system-running': { status: 1, output: 'stopping' } }, true, true],
    ['display gone', { WAYLAND_DISPLAY: 'wayland-0', XDG_RUNTIME_DIR: '/nowhere' }, {}, false, true],
    ['display there', { WAYLAND_DISPLAY: process.execPath }, {}, false, false],
  ]
  for (const [name, environment, answers, closingAtStart, ending] of cases) {
    const ask = async (tool: string, args: string[]) => {
      // Only the tool and its first two arguments form the key, so `loginctl show-session c2`
      // matches although the call goes on with `-p State --value`.
      const answer = answers[[tool, ...args.slice(0, 2)].join(' ')]
      // A row names only what differs from a successful, empty answer.
      return answer ? { status: 0, output: '', errors: '', ...answer } : null
    }
    // The fixed user number makes the question `show-user 7`, whoever runs the test.
    assert.equal(await linuxSessionEnding(closingAtStart, { environment, ask, userId: 7 }), ending, name)
  }
})
