import { runWithDeadline } from '../../core/async/deadline.ts'
import type { UpdateCandidate } from '../feed/download-store.ts'

const PREPARATION_LIMIT_MS = 120_000

/** The updater of macOS, which takes an archive from a local server and installs it as the application ends. */
export interface NativeUpdater {
  readonly holdsDownload: boolean
  /** Serves the archive to the system and resolves when that has taken it. */
  takeDownload(file: string, signal: AbortSignal): Promise<void>
  quitAndInstall(): void
  closeServer(): void
}

export async function installMacUpdate(native: NativeUpdater, { file }: UpdateCandidate): Promise<void> {
  if (!native.holdsDownload) {
    const deadline = {
      ms: PREPARATION_LIMIT_MS,
      error: () => new Error('Native update preparation timed out'),
    }
    await runWithDeadline((signal) => native.takeDownload(file, signal), deadline).catch((cause) => {
      throw cause instanceof Error ? cause : new Error('Native update preparation failed', { cause })
    })
  }
  native.quitAndInstall()
  native.closeServer()
}
