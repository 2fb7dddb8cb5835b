import { existsSync } from 'node:fs'
import { isAbsolute, join } from 'node:path'
import { type AskTool, runSystemTool } from './system-tool.ts'

export interface LinuxSessionOptions {
  environment?: NodeJS.ProcessEnv
  ask?: AskTool
  userId?: number | undefined
}

/** Whether the login service is closing the person's session; null when it can't tell. */
export async function linuxLogindClosing({
  environment = process.env,
  ask = runSystemTool,
  userId = process.getuid?.(),
}: LinuxSessionOptions = {}): Promise<boolean | null> {
  const session = environment.XDG_SESSION_ID ?? ''
  if (/^[\w-]+$/.test(session)) {
    const answer = await ask('loginctl', ['show-session', session, '-p', 'State', '--value'])
    if (answer?.status === 0) return answer.output === 'closing'
    // A session that is gone has been closed.
    return answer && /no session/i.test(answer.errors) ? true : null
  }
  if (userId === undefined) return null
  const answer = await ask('loginctl', ['show-user', String(userId), '-p', 'State', '--value'])
  return answer?.status === 0 ? answer.output === 'closing' : null
}

/**
 * Whether the silence comes from a log-out or shut-down. A login service that said "closing" from the beginning,
 * as for a process outside the session, proves nothing.
 */
export async function linuxSessionEnding(
  closingAtStart: boolean,
  options: LinuxSessionOptions = {},
): Promise<boolean> {
  const { environment = process.env, ask = runSystemTool } = options
  const { WAYLAND_DISPLAY, XDG_RUNTIME_DIR } = environment
  if (WAYLAND_DISPLAY) {
    const socket = isAbsolute(WAYLAND_DISPLAY)
      ? WAYLAND_DISPLAY
      : XDG_RUNTIME_DIR && join(XDG_RUNTIME_DIR, WAYLAND_DISPLAY)
    if (socket && !existsSync(socket)) return true
  }
  const system = await ask('systemctl', ['is-system-running'])
  if (system?.output === 'stopping') return true
  return !closingAtStart && (await linuxLogindClosing(options)) === true
}
