import { userInfo } from 'node:os'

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

/** What every engine process gets beside its engine's own variables. No key of the host's environment is in it. */
export function engineEnvironment(home: string): Record<string, string> {
  const inherited: Record<string, string> = {}
  for (const name of INHERITED_VARIABLES) {
    const value = process.env[name]
    if (value !== undefined) inherited[name] = value
  }
  // Claude Code finds its keychain entry by this name.
  if (process.platform === 'darwin') inherited.USER ??= userInfo().username
  return { ...inherited, HOME: home, USERPROFILE: home }
}
