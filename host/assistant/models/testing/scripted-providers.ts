import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { TestContext } from 'node:test'
import { ScriptedEngine } from '../../../../tests/stand-ins/engine/scripted-engine.ts'
import type { Observation } from '../../../app/host.ts'
import type { ModelService, ModelServiceOptions } from '../model-service.ts'
import { createTestModelService } from './test-model-service.ts'

/** A data root with both engines scripted. Each `start` is a start of the application on it. */
export function scriptedProviders(t: TestContext) {
  const root = mkdtempSync(join(tmpdir(), 'quorlin-models-'))
  const codex = new ScriptedEngine(root, 'openai')
  const claude = new ScriptedEngine(root, 'anthropic')
  const diagnostics: Observation[] = []
  const services: ModelService[] = []
  t.after(async () => {
    await Promise.all(services.map((service) => service.dispose()))
    rmSync(root, { recursive: true, maxRetries: 5 })
  })

  function start(options: Partial<ModelServiceOptions> = {}): ModelService {
    const hostEnv = { ...codex.variables, ...claude.variables }
    const service = createTestModelService(root, {
      hostEnv,
      onDiagnostic: (one) => diagnostics.push(one),
      ...options,
    })
    services.push(service)
    return service
  }
  return { root, codex, claude, diagnostics, start }
}
