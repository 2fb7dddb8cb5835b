/*
 * These tests pin the wording a person reads for tool calls: the sentence for one call in both
 * tenses, the choice between a search and a command, and the sentence for a whole group. Each test
 * walks a table of inputs beside the exact text expected, so a change of wording has to be made
 * here too.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { toolCall } from '../testing/sample-messages.ts'
import { isFileSearchCommand } from './file-search.ts'
import { toolActivityText, toolGroupSummary } from './tool-activity.ts'

test('a call reads as a sentence, while it runs and afterwards', () => {
  // The trailing slash in docs/guide/ must not produce an empty name, and constructor must not be
  // found among the members that plain objects inherit.
  const cases = [
    ['read', 'docs/guide/', 'Reading guide / Read guide'],
    ['edit', '', 'Changing a file / Changed a file'],
    ['skill_read', 'quorlin-docs', 'Reading a file / Read a file'],
    ['app_runtime', '{"action" : "Restart"}', 'Restarting the app / Restarted the app'],
    ['app_runtime', '{"action":"logs"}', 'Checking the app / Checked the app'],
    ['checkpoints', '{"action":"create"}', 'Saving a checkpoint / Saved a checkpoint'],
    ['connection_request', 'GET /a · b · github', 'Using Github / Used Github'],
    ['connection_request', 'List connections', 'Checking your connections / Checked your connections'],
    ['_some--new_tool', '', 'Using some new tool / Used some new tool'],
    ['constructor', '', 'Using constructor / Used constructor'],
    ['', '', 'Using a tool / Used a tool'],
  ]
  for (const [name, summary, expected] of cases) {
    const { running, done } = toolActivityText(name, summary)
    assert.equal(`${running} / ${done}`, expected)
  }
})

test('only a command that does nothing else is called a search', () => {
  const searches = ['rg -n foo src | head -20', 'ls 2>/dev/null', 'cd a && find . 2>&1 || ls', 'find . -xdev']
  // These begin or look like searches but delete, run, write or substitute something, or chain on
  // a command that is no search. The last one is a plain ls, refused at 120 characters.
  const others = [
    ...['find . -name x -delete', 'fd -x rm', 'rg --pre=sh x', 'find . -fprintf out x', 'ls > out.txt'],
    ...['ls $(rm x)', 'ls\nrm x', 'cat file', 'cd src && wc -l x', `ls ${'a'.repeat(117)}`],
  ]
  assert.deepEqual([...searches, ...others].filter(isFileSearchCommand), searches)
})

test('a group counts files changed, and calls of every other kind', () => {
  // Each string is a tool name, optionally followed by a space and its summary. Editing a twice
  // and writing b gives 2 files, while two edits without a summary count as 2.
  const cases: [string[], string][] = [
    [['edit a', 'write b', 'edit a', 'bash make'], 'Changed 2 files and ran 1 command'],
    [['edit', 'edit'], 'Changed 2 files'],
    [['preview', 'app_runtime', 'app_diagnostics'], 'Checked the app 3 times'],
    [['read a', 'web_fetch', 'skill_read', 'bash ls'], 'Read 2 files, read 1 web page, and searched files'],
  ]
  for (const [calls, expected] of cases)
    assert.equal(toolGroupSummary(calls.map((call) => toolCall(...(call.split(' ') as [string])))), expected)
})
