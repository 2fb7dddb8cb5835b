import { runWithDeadline } from '../../core/async/deadline.ts'
import { CodedError, hasErrorCode } from '../../core/coded-error.ts'
import type { UpdateCandidate } from '../feed/download-store.ts'
import { check } from '../feed/update-checks.ts'
import type { Installer } from './installer.ts'

const START_LIMIT_MS = 30_000

/** What Windows has to do for an update. */
export interface WindowsInstallation {
  /** Answers what is wrong with the file's signature, or null when one of these publishers has signed it. */
  verifySignature(file: string, publisherNames: readonly string[]): Promise<string | null>
  /** Resolves once the installer runs, detached and told to start the application afterwards. */
  startInstaller(file: string): Promise<void>
}

export class VerifiedNsisUpdater implements Installer {
  readonly #windows: WindowsInstallation
  readonly #publisherNames: readonly string[]
  readonly #quit: () => void

  constructor(windows: WindowsInstallation, publisherNames: readonly string[], quit: () => void) {
    this.#windows = windows
    this.#publisherNames = publisherNames
    this.#quit = quit
  }

  async install({ file }: UpdateCandidate): Promise<void> {
    await this.#verifyInstallerPublisher(file)
    try {
      await runWithDeadline(() => this.#windows.startInstaller(file), {
        ms: START_LIMIT_MS,
        error: () => new Error('Installer did not start'),
      })
    } catch (cause) {
      if (hasErrorCode(cause, 'ENOENT'))
        throw new CodedError('QUORLIN_INSTALLER_MISSING', 'The installer is missing', { cause })
      throw cause instanceof Error ? cause : new Error('Installer handoff failed', { cause })
    }
    this.#quit()
  }

  async #verifyInstallerPublisher(file: string): Promise<void> {
    const problem = await this.#windows.verifySignature(file, this.#publisherNames)
    check(problem === null, 'Installer publisher verification failed')
  }
}
