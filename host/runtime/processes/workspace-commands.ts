/*
 * Starts commands on one backend and keeps track of those that have not ended yet. A launch passes
 * the readiness check, is entered in a shared map and leaves it once its result settles; listing
 * and cancelling work from that map.
 */
import { type ExecutionBackend, requireExecutionBackend } from '../contract/execution-contract.ts'
import type { ReadinessGate } from '../setup/runtime-setup.ts'
import {
  type CommandOptions,
  type CommandStatus,
  ProjectCommand,
  type WorkspaceCommandResult,
} from './workspace-command.ts'

export interface WorkspaceCommandsOptions {
  backend: ExecutionBackend
  readiness: ReadinessGate
  maxLogBytes?: number
  maxLogEntries?: number
}

/** Every command that runs in one app's guest, but for the app's own server. */
export function createWorkspaceCommands(options: WorkspaceCommandsOptions) {
  const backend = requireExecutionBackend(options.backend)
  const { readiness, maxLogBytes, maxLogEntries } = options
  const running = new Map<string, ProjectCommand>()

  function launch(given: CommandOptions, shell: boolean): ProjectCommand {
    readiness.assertReady(shell ? 'Guest Bash' : 'Project command')
    const command = new ProjectCommand({ ...given, backend, shell, maxLogBytes, maxLogEntries })
    // Entered before start, as a command may end inside it; removal waits for the promise and so
    // comes after.
    running.set(command.id, command)
    void command.result.then(() => running.delete(command.id))
    return command.start()
  }

  async function cancelAll(): Promise<{ canceled: number }> {
    const commands = [...running.values()]
    // A cancel rejects when the guest could not be told, which must not keep the others from being
    // awaited; the results themselves still resolve.
    await Promise.allSettled(commands.map((command) => command.cancel()))
    await Promise.all(commands.map((command) => command.result))
    return { canceled: commands.length }
  }

  return {
    backend,
    startWorkspaceCommand: (given: CommandOptions): ProjectCommand => launch(given, false),
    startWorkspaceShell: (given: CommandOptions): ProjectCommand => launch(given, true),
    // Being async, this turns a refused launch into a rejection, where the two start functions
    // throw at once.
    runWorkspaceShell: async (given: CommandOptions): Promise<WorkspaceCommandResult> =>
      launch(given, true).result,
    listActive: (): CommandStatus[] => [...running.values()].map((command) => command.status()),
    cancelAll,
    dispose: cancelAll,
  }
}

export type WorkspaceCommands = ReturnType<typeof createWorkspaceCommands>
