/*
 * Describes the application's menu bar as data: standard menus are named by role, and the help
 * menu carries the two actions that the caller supplies.
 */
import type { DesktopApplication, MenuTemplate } from '../../../platform/desktop/desktop.ts'

export interface HelpActions {
  checkForUpdates(): void
  reportBug(): void
}

export function applicationMenu(
  platform: DesktopApplication['platform'],
  { checkForUpdates, reportBug }: HelpActions,
): MenuTemplate[] {
  // The application menu exists on macOS only and has to come first there; elsewhere the spread
  // adds nothing.
  return [
    ...(platform === 'darwin' ? [{ role: 'appMenu' } as const] : []),
    { role: 'fileMenu' },
    { role: 'editMenu' },
    { role: 'viewMenu' },
    { role: 'windowMenu' },
    {
      id: 'help',
      label: 'Help',
      items: [
        { id: 'check-for-updates', label: 'Check for updates…', run: checkForUpdates },
        { id: 'report-a-bug', label: 'Report a bug…', run: reportBug },
      ],
    },
  ]
}
