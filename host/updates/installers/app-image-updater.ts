import { dirname } from 'node:path'
import type { DesktopApplication } from '../../../platform/desktop/desktop.ts'
import { plainObject } from '../../core/loose-values.ts'
import type { UpdateCandidate } from '../feed/download-store.ts'
import { assertUpdatableAppImage, removeCutOffReplacements, replaceAppImage } from './app-image.ts'
import type { Installer } from './installer.ts'
import { startDetached } from './start-detached.ts'

type Application = Pick<
  DesktopApplication,
  'releaseSingleInstanceLock' | 'requestSingleInstanceLock' | 'quit'
>

/** The packaged file that this process was started from, if any. */
export function runningAppImage(platform: string, environment: NodeJS.ProcessEnv): string | null {
  return (platform === 'linux' && environment.APPIMAGE) || null
}

function spawnAppImage(path: string): Promise<void> {
  return startDetached(path, [], {
    cwd: dirname(path),
    env: { ...process.env, APPIMAGE_SILENT_INSTALL: 'true' },
  })
}

/** The new process would take itself for a second instance, and end, if this one still held the lock. */
export async function relaunchAppImage(path: string, application: Application): Promise<void> {
  await application.releaseSingleInstanceLock()
  try {
    await spawnAppImage(path)
  } catch (error) {
    await application.requestSingleInstanceLock(null)
    throw error
  }
}

export class VerifiedAppImageUpdater implements Installer {
  readonly #appImage: string
  readonly #application: Application
  /** A second replacement would keep the new release as the previous one. */
  #replacementInstalled = false

  constructor(appImage: string, application: Application) {
    this.#appImage = appImage
    this.#application = application
  }

  cleanUp(): Promise<void> {
    return removeCutOffReplacements(this.#appImage)
  }

  preflight(): void {
    assertUpdatableAppImage(this.#appImage)
  }

  async install({ file, expected }: UpdateCandidate): Promise<void> {
    try {
      if (!this.#replacementInstalled) await replaceAppImage(this.#appImage, file, expected)
      this.#replacementInstalled = true
    } catch (error) {
      this.#replacementInstalled = plainObject(error).replacementCompleted === true
      throw error
    }
    await relaunchAppImage(this.#appImage, this.#application)
    this.#application.quit()
  }
}
