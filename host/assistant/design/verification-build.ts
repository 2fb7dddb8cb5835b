/*
 * Runs the app's build script and returns quietly only on exit code 0 with status "succeeded";
 * otherwise it throws with the end of the output.
 */
import type { RuntimeService } from '../../runtime/runtime-service.ts'

const DESIGN_VERIFICATION_TIMEOUT_MS = 180_000
const MAX_BUILD_OUTPUT = 1200

export async function runDesignVerificationBuild(
  commands: Pick<RuntimeService['workspaceCommands'], 'runWorkspaceShell'>,
): Promise<void> {
  const result = await commands.runWorkspaceShell({
    command: 'npm run build',
    cwd: '.',
    timeoutMs: DESIGN_VERIFICATION_TIMEOUT_MS,
  })
  if (result.exitCode === 0 && result.status === 'succeeded') return
  // Blank stderr gives way to stdout, then to the result's own error.
  const output = (result.stderr.trim() || result.stdout.trim() || result.error || '').slice(-MAX_BUILD_OUTPUT)
  const reason = `Design verification failed (${result.exitCode ?? result.status})`
  throw new Error(output ? `${reason}: ${output}` : reason)
}
