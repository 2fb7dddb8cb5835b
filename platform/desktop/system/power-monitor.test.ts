/*
 * Feeds the monitor from shell scripts that take the place of gdbus and from a virtual X display,
 * so the results don't depend on the desktop that the tests run on.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { until } from '../../../tests/support/until.ts'
import { surroundings } from '../testing/test-surroundings.ts'
import { X11Display } from '../window/x11-display.ts'
import { ExternalTools } from './external-tools.ts'
import { SystemPowerMonitor } from './power-monitor.ts'

test('the desktop tells how long the person has been away, and else the screen', async (t) => {
  const around = surroundings(t)
  await around.openDisplay()
  const display = await X11Display.connect(around.environment)
  t.after(() => display?.close())
  const power = new SystemPowerMonitor(new ExternalTools(around.environment), async () => display)
  around.tool('gdbus', 'echo "(uint64 754321,)"')
  // On a busy machine the tool may need longer than the two seconds that it is given.
  t.mock.timers.enable({ apis: ['setTimeout'] })
  assert.equal(await power.idleSeconds(), 754)
  t.mock.timers.reset()
  // The script now prints nothing, which leaves the X display to answer. Less than a second rounds
  // down to 0, and that is falsy, so the wait goes on.
  around.tool('gdbus', 'exit 1')
  await until('a second has passed without a touch', () => power.idleSeconds())
  // Now the display is not asked either, and with no source left the result is Infinity.
  around.environment.WAYLAND_DISPLAY = 'wayland-0'
  assert.equal(await power.idleSeconds(), Infinity)
})

test('waking up and shutting down are told, going to sleep is not', async (t) => {
  const around = surroundings(t)
  const signal = (name: string) => `echo "/org/freedesktop/login1: org.freedesktop.login1.Manager.${name}"`
  const signals = ['PrepareForSleep (true,)', 'PrepareForSleep (false,)', 'PrepareForShutdown (true,)']
  // The sleep keeps the script running after its three lines, as a real monitor would.
  around.tool('gdbus', `${signals.map(signal).join('\n')}\nsleep 60`)
  const power = new SystemPowerMonitor(new ExternalTools(around.environment), async () => undefined)
  const told: string[] = []
  power.onResume(() => told.push('resume'))
  power.onShutdown(() => told.push('shutdown'))
  await until('both are told', () => told.length >= 2)
  assert.deepEqual(told, ['resume', 'shutdown'])
})
