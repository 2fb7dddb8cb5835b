/*
 * Sets up a copy of the workspace template in a temporary folder and wires a `DesignPackService`
 * to it, so that tests can change design packs while a scripted agent plays the assistant. A test
 * fills `agent.turns` and the fields of `app`, calls the service, and then reads the source tree,
 * the checkpoint labels, `told` and `audits`. The service reaches `app` and `agent` through
 * closures, so a field that a test changes halfway counts from the next call on.
 */
import { cpSync, mkdtempDisposableSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { TestContext } from 'node:test'
import type { HostAction } from '../../host/assistant/assistant-service.ts'
import { applyDesignPack } from '../../host/assistant/design/apply-design-pack.ts'
import {
  DesignPackService,
  type DesignPackServiceOptions,
} from '../../host/assistant/design/design-pack-service.ts'
import { CodedError } from '../../host/core/coded-error.ts'
import { openScriptedApp } from '../../host/runtime/testing/scripted-app.ts'
import { readTree } from '../support/read-tree.ts'
import { until } from '../support/until.ts'
import { writeTree } from '../support/write-tree.ts'

const TEMPLATE = join(import.meta.dirname, '../../workspace-template')

/** What the agent does with an instruction. `until-stopped` waits for `abort`. */
type Turn = 'nothing' | 'fail' | 'until-stopped' | (() => void)

/**
 * Takes one entry of `turns` per instruction, from the front. With the queue empty, `shift` gives
 * undefined and the instruction ends as `finished`, just as after `nothing` or a function that
 * returns.
 */
class ScriptedAgent {
  turns: Turn[] = []
  connected = true
  readonly actions: HostAction[] = []
  #stop: (() => void) | null = null

  async promptHostAction(action: HostAction) {
    // Recorded before the connection check, so a refused instruction still shows in `actions`
    // although it uses up no turn.
    this.actions.push(action)
    if (!this.connected) throw new CodedError('NO_MODEL_PROVIDER', 'No provider')
    const turn = this.turns.shift()
    if (typeof turn === 'function') turn()
    if (turn !== 'until-stopped') return turn === 'fail' ? 'failed' : 'finished'
    await new Promise<void>((resolve) => {
      this.#stop = resolve
    })
    return 'stopped'
  }

  /**
   * A test has to await this before it aborts: an abort that comes earlier finds `#stop` null and
   * does nothing, and the turn then waits for another one.
   */
  atWork() {
    return until('the agent to work', () => this.#stop !== null)
  }

  async abort() {
    this.#stop?.()
    this.#stop = null
  }
}

/** The template with real checkpoints on the real runtime chain. Guest, installs and build are stand-ins. */
export async function openDesignStage(t: TestContext, packId: string | null = 'theme.base') {
  const folder = mkdtempDisposableSync(join(tmpdir(), 'quorlin-design-'))
  const sourceDir = join(folder.path, 'source')
  // A refused directory is left out with all it holds. The pattern is tied to the end of the path,
  // so `quorlin.json` is copied while a folder named `quorlin` is not.
  cpSync(TEMPLATE, sourceDir, { recursive: true, filter: (path) => !/node_modules$|\/quorlin$/.test(path) })
  if (packId) applyDesignPack(sourceDir, packId, { starterDir: TEMPLATE })
  const agent = new ScriptedAgent()
  // `service` is declared further down and needs what this call returns. The arrow function puts
  // the lookup off until the assistant is reset, which must not happen before the service exists.
  const scripted = await openScriptedApp({
    sourceDir,
    endAssistantRun: () => agent.abort(),
    project: { resetAssistant: () => service.sourceReplaced() },
  })
  const { life, runtime, project } = scripted
  // The app is disposed of first, because it works in the folder that is removed next.
  t.after(async () => {
    await scripted[Symbol.asyncDispose]()
    folder.remove()
  })
  const app = {
    sourceDir,
    agent,
    life,
    project,
    hasAssistant: true,
    onboardingCompletedAt: null as string | null,
    build: { exitCode: 0, status: 'succeeded', stdout: '', stderr: '', error: null },
    install: t.mock.method(runtime, 'ensureDependencies', async () => null).mock,
    /** What the registry and the page were told. */
    told: [] as unknown[],
    audits: [] as object[],
    tree: () => readTree(sourceDir),
    read: (path: string) => readFileSync(join(sourceDir, path), 'utf8'),
    write: (files: Record<string, string>) => writeTree(sourceDir, files),
    remove: (path: string) => rmSync(join(sourceDir, path), { recursive: true }),
    checkpoints: async () => (await project.list()).map(({ label }) => label),
  }
  t.mock.method(runtime.workspaceCommands, 'runWorkspaceShell', async () => app.build)
  const options: DesignPackServiceOptions = {
    workspaceDir: sourceDir,
    workspaceId: 'app',
    starterDir: TEMPLATE,
    project,
    life,
    runtime,
    registry: {
      get: () => app,
      // Pack ids and event names go into the same list, so a test can also check their order.
      setActiveDesignPack: (_id: string, pack: string | null) => app.told.push(pack),
    } as unknown as DesignPackServiceOptions['registry'],
    getAssistant: () => (app.hasAssistant ? agent : null),
    sendEvent: (name) => void app.told.push(name),
    audit(subsystem, operation, message, detail) {
      app.audits.push({ subsystem, operation, message, detail })
      return null
    },
  }
  const service = new DesignPackService(options)
  /** As the next start of the application has it. */
  const nextService = () => new DesignPackService(options)
  return { app, service, nextService }
}

export type DesignStage = Awaited<ReturnType<typeof openDesignStage>>
