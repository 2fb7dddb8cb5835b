import { mkdirSync } from 'node:fs'
import { join, resolve } from 'node:path'
import type { DesktopApplication } from '../../../platform/desktop/desktop.ts'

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
  mkdirSync(root, { recursive: true, mode: 0o700 })
  environment.QUORLIN_CUSTOM_DATA_ROOT = root === usual ? '0' : '1'
  environment.QUORLIN_GLOBAL_ROOT = root
  return root
}
