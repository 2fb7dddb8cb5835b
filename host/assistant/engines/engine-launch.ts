import { userInfo } from 'node:os'
import { join } from 'node:path'

/** An engine's executable with the folder and the environment that it runs in. */
export interface EngineCommand {
  executable: string
  cwd: string
  env: Record<string, string>
}

/** All that is needed to start a qualified engine on the person's account. */
export interface EngineLaunch extends EngineCommand {
  clientVersion: string
  /** Codex in API-key mode only; Claude Code finds its key in `env`. */
  apiKey?: string
  /** Codex in API-key mode with another model endpoint. */
  apiBaseUrl?: string
}

const INHERITED_VARIABLES = [
  'PATH',
  'USER',
  'LOGNAME',
  'USERNAME',
  'USERDOMAIN',
  'SystemRoot',
  'WINDIR',
  'COMSPEC',
  'PATHEXT',
  'TEMP',
  'TMP',
  'TMPDIR',
  'LANG',
  'LC_ALL',
  'APPDATA',
  'LOCALAPPDATA',
  'SystemDrive',
  'DISPLAY',
  'WAYLAND_DISPLAY',
  'XDG_RUNTIME_DIR',
  'DBUS_SESSION_BUS_ADDRESS',
]

/** The environment of every engine process. No key or engine setting of the host's environment gets into it. */
export function agentEnv(home: string, codexHome = join(home, 'codex'), claudeHome = join(home, 'claude')) {
  const inherited: Record<string, string> = {}
  for (const name of INHERITED_VARIABLES) {
    const value = process.env[name]
    if (value !== undefined) inherited[name] = value
  }
  // Claude Code finds its keychain entry by this name.
  if (process.platform === 'darwin') inherited.USER ??= userInfo().username
  return {
    ...inherited,
    HOME: home,
    USERPROFILE: home,
    CODEX_HOME: codexHome,
    CLAUDE_CONFIG_DIR: claudeHome,
    CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
    DISABLE_AUTOUPDATER: '1',
  }
}
