/*
 * Runs the life of an update as one status that is emitted at every change. A check fetches an
 * offer, a download turns the offer into a verified candidate, and a restart stops all work and
 * hands that candidate to the installer. Overlapping calls of the same operation share one run.
 * Once the lifecycle has blocked work, checks and downloads only answer the current status.
 */
import type { AppLifecycle } from '../app/app-lifecycle.ts'
import { SingleFlight } from '../core/async/single-flight.ts'
import { errorMessage, hasErrorCode } from '../core/coded-error.ts'
import type { UpdateStatus } from '../core/records/support-records.ts'
import { CheckSchedule } from './check-schedule.ts'
import { verifyDownloadedArtifact } from './feed/artifact-hash.ts'
import type { DownloadStore, UpdateCandidate } from './feed/download-store.ts'
import type { SignedUpdateProvider, UpdateOffer } from './feed/signed-update-provider.ts'
import type { Installer } from './installers/installer.ts'
import {
  readUpdatePreferences,
  type UpdatePreferences,
  writeUpdatePreferences,
} from './update-preferences.ts'

/**
 * After a check at 14:00, waking at 14:20 answers the known status and waking at 14:31 checks
 * again.
 */
const STALE_AFTER_MS = 30 * 60_000

export interface PlatformUpdater {
  provider: Pick<SignedUpdateProvider, 'getLatestVersion'>
  downloads: Pick<DownloadStore, 'download' | 'clear'>
  installer: Installer
}

export interface UpdateServiceOptions {
  updater: PlatformUpdater | { disabledReason: string }
  currentVersion: string
  preferencesPath: string
  lifecycle: Pick<AppLifecycle, 'prepare' | 'blocked' | 'restartNormally'>
  emit(status: UpdateStatus): void
  diagnose(error: unknown): void
}

/**
 * The order matters: the specific codes come before `blocked`, so a full disk is still named when
 * work has stopped.
 */
function failureText(error: unknown, blocked: boolean): string {
  if (hasErrorCode(error, 'OPERATION_IN_PROGRESS')) return errorMessage(error)
  if (hasErrorCode(error, 'ENOSPC'))
    return 'There is not enough free disk space to download the update. Free up space and try again.'
  if (hasErrorCode(error, 'UPDATE_FEED_UNAVAILABLE'))
    return 'Update information is not available right now. Try again later.'
  if (blocked) return 'Update preparation stopped. Restart Quorlin normally, or retry if installation failed.'
  return 'The update could not be completed. Check your connection and try again.'
}

/**
 * Decides when to look for a release, to download it and to install it. Each operation answers the status after it;
 * a failure becomes the state `error`.
 */
export class UpdateService {
  readonly #options: UpdateServiceOptions
  readonly #updater: PlatformUpdater | null
  /**
   * Scheduled checks are quiet, since nobody is waiting for their answer.
   */
  readonly #schedule = new CheckSchedule(() => this.check({ quiet: true }))
  readonly #checking = new SingleFlight<void>()
  readonly #downloading = new SingleFlight<void>()
  readonly #restarting = new SingleFlight<void>()
  #status: UpdateStatus
  /**
   * Outlives a failed check or download, so that either can be followed by another attempt at the
   * same release.
   */
  #offer: UpdateOffer | null = null
  /** A download that has passed its verification. */
  #candidate: UpdateCandidate | null = null
  #cancellation: AbortController | null = null

  constructor(options: UpdateServiceOptions) {
    const { updater, currentVersion, preferencesPath } = options
    const isDisabled = 'disabledReason' in updater
    this.#options = options
    this.#updater = isDisabled ? null : updater
    this.#status = {
      state: isDisabled ? 'disabled' : 'idle',
      currentVersion,
      availableVersion: null,
      ...readUpdatePreferences(preferencesPath),
      progress: null,
      lastChecked: null,
      message: isDisabled ? updater.disabledReason : null,
      restartRequired: false,
      releaseNotes: null,
    }
  }

  status(): UpdateStatus {
    // A copy, so that a caller can't change the service's own status.
    return { ...this.#status }
  }

  start(): void {
    if (!this.#updater) return
    this.#schedule.start()
    // Runs in the background; a failure is only diagnosed and doesn't hold up the start.
    this.#updater.installer.cleanUp?.().catch(this.#options.diagnose)
  }

  /** The computer has woken up. */
  async resume(): Promise<UpdateStatus> {
    // Set only by a check that succeeded, so after failures alone it is null and counts as stale.
    const { lastChecked } = this.#status
    const isStale = !lastChecked || Date.now() - Date.parse(lastChecked) > STALE_AFTER_MS
    return isStale ? this.check({ quiet: true }) : this.status()
  }

  stop(): void {
    this.#schedule.stop()
    this.cancel()
  }

  /** A quiet check keeps its failure from the person, who has not asked. */
  async check({ quiet = false } = {}): Promise<UpdateStatus> {
    const updater = this.#updater
    // A running download already owns the status, and a restart must not have its candidate
    // changed under it.
    if (!updater || this.#isRestarting() || this.#downloading.current) return this.status()
    // With a candidate the feed isn't asked. The state goes back to `ready`, which clears the
    // message of a refused restart.
    if (!this.#candidate) await this.#checking.run(() => this.#check(updater, quiet))
    else if (this.#status.state !== 'ready') this.#change({ state: 'ready', message: null })
    return this.status()
  }

  async download(): Promise<UpdateStatus> {
    const updater = this.#updater
    const offer = this.#offer
    if (!updater || this.#isRestarting()) return this.status()
    if (this.#candidate) this.#change({ state: 'ready', message: null })
    else if (offer) await this.#downloading.run(() => this.#download(updater, offer))
    return this.status()
  }

  cancel(): UpdateStatus {
    this.#cancellation?.abort()
    return this.status()
  }

  async restart(): Promise<UpdateStatus> {
    const updater = this.#updater
    const candidate = this.#candidate
    // An installation under way must not start twice. If it fails, the state becomes `error` while
    // the candidate stays, so a retry is possible.
    if (updater && candidate && this.#status.state !== 'installing') {
      // The run isn't awaited here, so its failure is caught inside. The next line waits for the
      // current run, whichever call began it, or goes straight on when there is none.
      this.#restarting.run(() => this.#restart(updater, candidate).catch((error) => this.#fail(error)))
    }
    await this.#restarting.current
    return this.status()
  }

  async restartNormally(): Promise<UpdateStatus> {
    await this.#options.lifecycle.restartNormally().catch((error) => this.#fail(error))
    return this.status()
  }

  preferences(preferences: UpdatePreferences): UpdateStatus {
    // Stored first, so a failed write throws before the status claims the new choice.
    writeUpdatePreferences(this.#options.preferencesPath, preferences)
    this.#change(preferences)
    // Not awaited: the answer comes back while a release that was waiting starts to download.
    if (preferences.automaticDownload && this.#status.state === 'available') void this.download()
    return this.status()
  }

  /**
   * The flight covers the time before work is blocked. `blocked` covers the time after a failed
   * preparation, when the flight is over.
   */
  #isRestarting(): boolean {
    return this.#options.lifecycle.blocked || this.#restarting.current !== null
  }

  /**
   * With automatic downloads the check also waits for the download, so its caller may get `ready`
   * back.
   */
  async #check({ provider, downloads }: PlatformUpdater, quiet: boolean): Promise<void> {
    this.#change({ state: 'checking', message: null })
    let offer: UpdateOffer | null
    try {
      offer = await provider.getLatestVersion()
    } catch (error) {
      this.#schedule.failed()
      // A quiet or overtaken check only diagnoses its failure. A quiet one then returns to
      // `available` if an earlier offer exists, otherwise to `idle`.
      if (!quiet && !this.#wasOvertaken()) return this.#fail(error)
      this.#options.diagnose(error)
      if (!this.#wasOvertaken()) this.#change({ state: this.#offer ? 'available' : 'idle' })
      return
    }
    this.#schedule.succeeded()
    // Drops the fresh answer, because a download of the earlier offer is already changing the
    // status.
    if (this.#wasOvertaken()) return
    this.#offer = offer
    this.#change({
      state: offer ? 'available' : 'idle',
      availableVersion: offer?.version ?? null,
      releaseNotes: offer?.releaseNotes ?? null,
      lastChecked: new Date().toISOString(),
    })
    // What an installed or withdrawn release has left behind is as large as the application.
    if (!offer) await downloads.clear().catch(this.#options.diagnose)
    else if (this.#status.automaticDownload) await this.download()
  }

  /** A download of the earlier offer has begun while the feed was asked, and the status is its to tell. */
  #wasOvertaken(): boolean {
    return this.#status.state !== 'checking'
  }

  async #download(updater: PlatformUpdater, { artifact }: UpdateOffer): Promise<void> {
    // An aborted controller stays aborted, so each download needs a new one.
    this.#cancellation = new AbortController()
    const { signal } = this.#cancellation
    this.#change({ state: 'downloading', progress: 0, message: null })
    try {
      const onProgress = (progress: number) => this.#change({ progress })
      const candidate = await updater.downloads.download(artifact, { signal, onProgress })
      // The candidate is set only after this passes, which is what lets other methods take a
      // non-null one as verified.
      await this.#verify(updater, candidate)
      this.#candidate = candidate
      this.#change({ state: 'ready', progress: 100 })
    } catch (error) {
      // A cancelled download isn't a failure: the offer still stands, so no message is shown.
      if (signal.aborted) this.#change({ state: 'available', progress: null })
      else this.#fail(error)
    }
  }

  async #verify({ downloads }: PlatformUpdater, { file, expected }: UpdateCandidate): Promise<void> {
    try {
      await verifyDownloadedArtifact(file, expected)
    } catch (error) {
      // Forgets the candidate and deletes the files before the error goes on, so the next attempt
      // can't pick up the same bad file.
      this.#candidate = null
      await downloads.clear()
      throw error
    }
  }

  /**
   * The first verification and the preflight come before work is stopped, so a bad file or an
   * unsuitable installation costs no one their session. The file could change during the
   * preparation, hence the second verification right before the installer.
   */
  async #restart(updater: PlatformUpdater, candidate: UpdateCandidate): Promise<void> {
    await this.#verify(updater, candidate)
    await updater.installer.preflight?.()
    this.#change({ state: 'preparing', message: null })
    const prepared = this.#options.lifecycle.prepare()
    // An accepted preparation has blocked all work by now, which the page must learn before the wait.
    this.#change({ state: 'preparing' })
    await prepared
    await this.#verify(updater, candidate)
    this.#change({ state: 'installing' })
    await updater.installer.install(candidate)
  }

  #fail(error: unknown): void {
    this.#options.diagnose(error)
    // Without an updater the state stays `disabled`. That case can occur when a normal restart
    // fails.
    if (this.#updater)
      this.#change({ state: 'error', message: failureText(error, this.#options.lifecycle.blocked) })
  }

  #change(fields: Partial<UpdateStatus>): void {
    // `restartRequired` is read anew from the lifecycle at each change and is placed last, so no
    // caller can override it.
    this.#status = { ...this.#status, ...fields, restartRequired: this.#options.lifecycle.blocked }
    this.#options.emit(this.status())
  }
}

export function createUpdateService(options: UpdateServiceOptions): UpdateService {
  return new UpdateService(options)
}
