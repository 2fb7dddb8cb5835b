import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { ProviderId } from '../../../host/assistant/engines/engine.ts'
import { ENGINES } from '../../../host/assistant/engines/engine-catalog.ts'

export interface EngineScript {
  /** What `--version` prints, when it is not the pinned release's line. */
  version?: string
  /** The command that never answers and ignores SIGTERM. */
  hangsIn?: 'version' | 'session' | 'login'
  /** The app-server answers with a line that is no JSON. */
  garbled?: boolean
  /** What a sign-in prints before it ends. */
  loginOutput?: string
  /** The code that a sign-in waits for. Any other fails it, and one without a `#` counts as incomplete. */
  loginCode?: string
  /** The sign-in ends well and stores nothing. */
  forgetsLogin?: boolean
  /** What Codex does in every turn. */
  turn?: ({ text: string } | { tool: string; args: unknown })[]
}

export interface EngineRun {
  pid: number
  args: string[]
}

/** Stands in for an engine where the real one can't show a case. It lists the models `scripted-1` and `scripted-2`. */
export class ScriptedEngine {
  readonly executable: string
  /** Makes the host run this engine. */
  readonly variables: Record<string, string>
  readonly #folder: string
  readonly #version: string

  constructor(parent: string, provider: ProviderId, script: EngineScript = {}) {
    const { pathVariable, release } = ENGINES[provider]
    const { file, versionOutput } = release
    this.#version = versionOutput
    this.#folder = join(parent, `scripted-${file}`)
    this.executable = join(this.#folder, file)
    this.variables = { [pathVariable]: this.executable }
    mkdirSync(this.#folder, { recursive: true })
    const command = [process.execPath, join(import.meta.dirname, 'engine-program.ts'), this.#folder, provider]
    // The host runs only what begins like a native executable. "MZ" does, and is the start of a shell assignment
    // too; a file that the kernel can't execute is handed to the shell.
    writeFileSync(this.executable, `MZ=\nexec '${command.join("' '")}' "$@"\n`, { mode: 0o755 })
    this.follow(script)
  }

  /** Holds from the engine's next start. */
  follow(script: EngineScript): void {
    writeFileSync(
      join(this.#folder, 'script.json'),
      JSON.stringify({ ...script, version: script.version ?? this.#version }),
    )
  }

  /** Every start so far whose arguments hold this one. */
  runs(argument: string): EngineRun[] {
    const log = join(this.#folder, 'runs.jsonl')
    const lines = existsSync(log) ? readFileSync(log, 'utf8').split('\n').slice(0, -1) : []
    return lines.map((line): EngineRun => JSON.parse(line)).filter(({ args }) => args.includes(argument))
  }
}
