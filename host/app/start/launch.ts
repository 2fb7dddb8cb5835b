import { existsSync, mkdirSync } from 'node:fs'
import { join, resolve } from 'node:path'
import type { Desktop, DesktopApplication } from '../../../platform/desktop/desktop.ts'
import { errorMessage, hasErrorCode, userError } from '../../core/coded-error.ts'
import { startFailureReason } from '../failure-dialogs.ts'
import type { HostOptions } from './create-host.ts'
import type { Locations } from './locations.ts'

/** A development run reads what the set-up has built, and says so before it half starts. */
function requireBuiltParts({ compiledRoot, workspaceTemplate }: Locations): void {
  for (const path of [workspaceTemplate, join(compiledRoot, 'runtime', 'app-sync')]) {
    if (!existsSync(path)) throw new Error(`${path} has not been built. "npm run dev" builds it first.`)
  }
}

/**
 * Chooses and creates the folder that holds everything of this installation, and tells every later reader, child
 * processes included, through the environment.
 */
export function prepareDataRoot(
  application: Pick<DesktopApplication, 'name' | 'packaged' | 'paths'>,
  environment: NodeJS.ProcessEnv,
): string {
  const ownName = application.packaged ? application.name : 'quorlin'
  const usual = join(application.paths.applicationData, ownName)
  const given = environment.QUORLIN_DATA_DIR?.trim() || environment.QUORLIN_GLOBAL_ROOT?.trim()
  const root = given ? resolve(given) : usual
  makeDataRoot(root)
  environment.QUORLIN_CUSTOM_DATA_ROOT = root === usual ? '0' : '1'
  environment.QUORLIN_GLOBAL_ROOT = root
  return root
}

function makeDataRoot(root: string): void {
  try {
    mkdirSync(root, { recursive: true, mode: 0o700 })
  } catch (cause) {
    if (!hasErrorCode(cause, 'EEXIST', 'ENOTDIR')) throw cause
    const message = `A file is in the way of Quorlin’s folder. Move it to another place and try again.\n\n${root}`
    throw userError('NO_DATA_ROOT', message, { cause })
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
    await start({ desktop, locations, dataRoot })
  } catch (error) {
    console.error(error)
    const reason = startFailureReason(error) ?? errorMessage(error)
    await dialogs.errorBox('Quorlin could not start', reason).catch(() => {
      // Without a display the console has to do.
    })
    application.exit(1)
  }
}
