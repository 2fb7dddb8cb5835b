/*
 * Checks, on a real file in a temporary folder, that a reload of the preferences refuses an
 * unknown thinking level and accepts a known one afterwards.
 */
import assert from 'node:assert/strict'
import { mkdtempDisposableSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { writeJsonAtomic } from '../../core/files/json-file.ts'
import type { DiagnosticsRecorder } from '../diagnostics/diagnostics-recorder.ts'
import type { KernelContext } from './kernel-context.ts'
import { buildSettings } from './settings-part.ts'

test('restored preferences with which the app could not be opened again are refused', () => {
  using folder = mkdtempDisposableSync(join(tmpdir(), 'quorlin-settings-'))
  const configPath = join(folder.path, 'config.json')
  // Has only the members that buildSettings uses. The cast hides the rest from the type checker,
  // so a new use there needs a member here.
  const context = { paths: { configPath }, sendEvent() {}, stopIn() {} } as unknown as KernelContext
  // No file exists yet, so the check during the build passes and the error below comes from the
  // reload.
  const { config, reloadPreferences } = buildSettings(context, { diagnostics: {} as DiagnosticsRecorder })
  writeJsonAtomic(configPath, { settings: { thinkingLevel: 'endless' } })
  assert.throws(reloadPreferences, /Stored assistant settings are invalid/)
  writeJsonAtomic(configPath, { settings: { thinkingLevel: 'low' } })
  reloadPreferences()
  assert.equal(config.getSettings().thinkingLevel, 'low')
})
