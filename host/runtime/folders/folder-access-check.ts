/*
 * Finds out whether a folder can be read by letting a child process list it, and turns the outcome
 * into nothing or a coded error. `confirm` starts a timer for the notice, waits for the exit code
 * and translates it; `cancel` kills the child through an abort signal that both share. The listing
 * itself is thrown away, since only the exit code counts.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { homedir } from 'node:os'
import { posix } from 'node:path'
import { CodedError, errorMessage, userError } from '../../core/coded-error.ts'

export interface FolderAccessCheckOptions {
  /** True while macOS seems to be asking the person, false when that is over. */
  onWaiting: (waiting: boolean) => void
  homeDir?: string
  /**
   * A read that ends within this time is never announced. The default is 300 ms.
   */
  noticeDelayMs?: number
  /** The program that reads the folder. */
  listProgram?: string
}

export interface FolderAccessCheck {
  /**
   * Resolves when the folder could be read, and rejects with FOLDER_ACCESS_DENIED, CANCELLED or
   * FOLDER_ACCESS_CHECK_FAILED.
   */
  confirm(path: string): Promise<void>
  cancel(): void
}

function denialText(path: string, homeDir: string): string {
  const categories = [
    [posix.join(homeDir, 'Desktop'), 'Desktop Folder'],
    [posix.join(homeDir, 'Documents'), 'Documents Folder'],
    [posix.join(homeDir, 'Downloads'), 'Downloads Folder'],
    ['/Volumes', 'Removable Volumes or Network Volumes'],
  ]
  // The slash added to both sides keeps the match to whole names: `/Users/ada/Documents-2/` does
  // not start with `/Users/ada/Documents/`, while the folder itself does match.
  const category = categories.find(([folder]) =>
    `${path}/`.toLowerCase().startsWith(`${folder}/`.toLowerCase()),
  )?.[1]
  const remedy = category ? `turn on ${category} for Quorlin` : 'allow Quorlin there'
  return `macOS didn’t allow Quorlin to read this folder. To allow it, open System Settings → Privacy & Security → Files and Folders, ${remedy}, then add the folder again.`
}

/** macOS blocks the first read of a protected folder until the person answers, so a child process makes it. */
export function createFolderAccessCheck(options: FolderAccessCheckOptions): FolderAccessCheck {
  const { onWaiting, homeDir = homedir(), noticeDelayMs = 300, listProgram = '/bin/ls' } = options
  let cancellation = new AbortController()

  async function list(path: string): Promise<number | null> {
    // Taken before the wait, because `cancel` replaces the controller and the catch below must ask
    // the signal that this child was given.
    const { signal } = cancellation
    const child = spawn(listProgram, [path], { stdio: 'ignore', signal, killSignal: 'SIGKILL' })
    try {
      // `once` rejects when the child emits `error`, which happens both when the program can't
      // start and when the signal aborts.
      const [exitCode] = await once(child, 'exit')
      return exitCode
    } catch (cause) {
      if (signal.aborted) return null
      throw new CodedError('FOLDER_ACCESS_CHECK_FAILED', errorMessage(cause), { cause })
    }
  }

  return {
    async confirm(path) {
      let noticed = false
      const notice = setTimeout(() => {
        noticed = true
        onWaiting(true)
      }, noticeDelayMs)
      // Runs on success, failure and cancellation alike, so each `true` is followed by one
      // `false`, and a quick read reports neither.
      const exitCode = await list(path).finally(() => {
        clearTimeout(notice)
        if (noticed) onWaiting(false)
      })
      if (exitCode === null) throw new CodedError('CANCELLED', 'Folder access check was cancelled')
      if (exitCode !== 0) throw userError('FOLDER_ACCESS_DENIED', denialText(path, homeDir))
    },
    cancel() {
      // Ends all checks under way, as they share this controller. The new one is for later checks,
      // which would otherwise be cancelled at once.
      cancellation.abort()
      cancellation = new AbortController()
    },
  }
}
