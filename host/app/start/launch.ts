import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { Desktop } from '../../../platform/desktop/desktop.ts'
import { errorMessage } from '../../core/coded-error.ts'
import type { HostOptions } from './create-host.ts'
import { prepareDataRoot } from './data-root.ts'
import type { Locations } from './locations.ts'

/** A development run reads what the set-up has built, and says so before it half starts. */
function requireBuiltParts({ compiledRoot, workspaceTemplate }: Locations): void {
  for (const path of [workspaceTemplate, join(compiledRoot, 'runtime', 'app-sync')]) {
    if (!existsSync(path)) throw new Error(`${path} has not been built. "npm run dev" builds it first.`)
  }
}

/**
 * Takes a data root for this process alone, then loads the application. A second start on the same root ends here,
 * before it has loaded the rest.
 */
export async function launch(
  desktop: Desktop,
  locations: Locations,
  loadStart: (dataRoot: string) => Promise<(options: HostOptions) => unknown>,
): Promise<void> {
  const { application, dialogs } = desktop
  const environment = process.env
  try {
    if (!application.packaged) {
      application.name = environment.QUORLIN_DEV_NAME?.trim() || application.name
      requireBuiltParts(locations)
    }
    const dataRoot = prepareDataRoot(application, environment)
    application.paths.data = join(dataRoot, 'desktop')
    if (!(await application.requestSingleInstanceLock({ dataRoot }))) return application.exit(0)
    const start = await loadStart(dataRoot)
    start({ desktop, locations, dataRoot })
  } catch (error) {
    console.error(error)
    await dialogs.errorBox('Quorlin could not start', errorMessage(error)).catch(() => {
      // Without a display the console has to do.
    })
    application.exit(1)
  }
}
