/*
 * Checks the built `dist/` for licence texts, so a build must come first. One test looks up works
 * by the way they enter the application, the other reads the list of the packed starter packages.
 * Both end in `withoutText`, which gives the names still lacking.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { LICENCES } from './licences.ts'
import { projectFiles, root } from './project-files.ts'

/** Those whose text is not beside the built application. There the names stand above it, one a line. */
function withoutText(names: string[]): string[] {
  // The split also swallows a version at the end of a line, so `react 1.2.3` becomes `react` and
  // compares with the bare name.
  const lines = new Set(readFileSync(LICENCES, 'utf8').split(/(?: \d+\.\d+\.\d+)?\n/))
  return names.filter((name) => !lines.has(name))
}

test('there is a licence text for what others have made, whichever way it comes into the application', () => {
  const sheets = projectFiles('shell').filter((file) => file.endsWith('.css'))
  const styles = sheets.map((file) => readFileSync(join(root, file), 'utf8')).join('\n')
  // For `pageStyle`, imports that begin with a dot are passed over; the rest must be listed under
  // exactly the name in the style sheet.
  const ways = {
    pageScript: ['react', 'micromark', '@lobehub/icons-static-svg'],
    pageStyle: [...styles.matchAll(/^@import "([^."][^"]*)"/gm)].map(([, name]) => name!),
    pageFont: ['Inter, the typeface'],
    hostBundles: ['zod', 'yaml', '@anthropic-ai/claude-agent-sdk'],
    besideThem: ['@silvia-odwyer/photon-node', '@number0/iroh', `node-linux-${process.arch}`],
  }
  assert.deepEqual(withoutText(Object.values(ways).flat()), [])
})

test('each package that comes packed for new apps has its licence text there, or beside the application', () => {
  const archive = join(root, 'dist/runtime/starter-packages.tar.zst')
  // The listing may exceed Node's default buffer of 1 MiB, at which `execFileSync` would throw.
  const packed = execFileSync('tar', ['--list', `--file=${archive}`], {
    encoding: 'utf8',
    maxBuffer: 2 ** 26,
  })
  const hasOwn = new Set([...packed.matchAll(/^(.+)\/licen[cs]e[^/\n]*$/gim)].map(([, folder]) => folder))
  const packages = packed.matchAll(/^(\.\/(?:.+\/node_modules\/)?((?:@[^/\n]+\/)?[^/\n]+))\/package\.json$/gm)
  const others = [...packages].flatMap(([, folder, name]) => (hasOwn.has(folder) ? [] : [name!]))
  assert.deepEqual(withoutText(others), [])
})
