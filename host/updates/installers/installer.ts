import type { UpdateCandidate } from '../feed/download-store.ts'

/** How one platform puts a verified download in the running application's place. */
export interface Installer {
  /** Removes what an installation that was cut off has left behind. Called at the start, before any other. */
  cleanUp?(): Promise<void>
  /** Fails, while everything still works, when an installation could not succeed. */
  preflight?(): unknown
  /** Called once all work has stopped. When it resolves, the application is about to end. */
  install(candidate: UpdateCandidate): Promise<void>
}
