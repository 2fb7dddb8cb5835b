/*
 * Starts a small app in the guest that installs one package through pnpm, then reads from its
 * source folder what the install left behind.
 */
import assert from 'node:assert/strict'
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { openAppInGuest, SMALL_APP } from '../host/runtime/testing/app-in-guest.ts'
import { enterClosedWorld } from './support/closed-world.ts'

const world = await enterClosedWorld()

test('pnpm keeps its store out of the source, and install scripts are told not to report', async () => {
  // Published before the app opens, because its `.npmrc` points to this registry and its
  // package.json asks for exactly this version.
  world.registry.publish({ name: 'greeting', version: '1.0.0' })
  // The variable is filled in by the shell that runs the script, not here. `echo` ends the value
  // with a newline, which is why the file must read `true\n`.
  const scripts = { postinstall: 'echo $IBM_TELEMETRY_DISABLED > told' }
  const settings = {
    ...JSON.parse(SMALL_APP['quorlin.json']),
    packageManager: { manager: 'pnpm', install: 'install' },
  }
  await using app = await openAppInGuest({
    files: {
      ...SMALL_APP,
      '.npmrc': `registry=${world.registry.url}`,
      'quorlin.json': JSON.stringify(settings),
      'package.json': JSON.stringify({ scripts, dependencies: { greeting: '1.0.0' } }),
    },
  })
  await app.life.start()
  assert.ok(!readdirSync(app.paths.sourceDir).includes('.pnpm-store'))
  assert.equal(readFileSync(join(app.paths.sourceDir, 'told'), 'utf8'), 'true\n')
})
