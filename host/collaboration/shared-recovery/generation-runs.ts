/*
 * Runs asynchronous work on generation jobs so that bodies with the same job id follow one
 * another, while those with different ids may overlap. Each body gets the Mesh found at its start,
 * an abort signal and a check to call again after it has awaited something, since nothing else
 * interrupts it. Draining aborts the signals and waits until the runs have settled.
 */
import { userError } from '../../core/coded-error.ts'
import type { SharedGenerationJob } from '../../mesh/generations/generation-coordinator.ts'
import type { MeshService } from '../../mesh/mesh-service.ts'
import type { SharingSession } from '../sharing-session.ts'
import { isOwnerJob } from './generation-details.ts'

export interface GenerationRun {
  mesh: MeshService
  signal: AbortSignal
  /** Throws once the run is aborted, or what it began under no longer holds. */
  assertCurrent(): void
}

/** Keeps one run for each generation job, under one Mesh and one key. */
export class GenerationRuns {
  readonly #session: SharingSession
  readonly #runs = new Map<string, { controller: AbortController; promise: Promise<unknown> }>()

  constructor(session: SharingSession) {
    this.#session = session
  }

  get size(): number {
    return this.#runs.size
  }

  current(jobId: string): Promise<unknown> | undefined {
    return this.#runs.get(jobId)?.promise
  }

  get isStopping(): boolean {
    return this.#session.paused || this.#session.meshStopping
  }

  requireMesh(): MeshService {
    const { mesh } = this.#session
    if (mesh && !this.isStopping) return mesh
    throw userError('WORKSPACE_STOPPING', 'Shared Recovery is unavailable while the workspace stops')
  }

  /** A body waits for the job's run in progress, so each caller gets the answer to its own question. */
  async run<T>(jobId: string, body: (run: GenerationRun) => Promise<T>): Promise<T> {
    // Several callers may wake from one run, and the first to go on registers its own, so the
    // others have to look again. Nothing awaits between here and the set below. A body that awaits
    // a run of its own job would wait for itself.
    while (this.#runs.has(jobId)) await Promise.allSettled([this.current(jobId)])
    const mesh = this.requireMesh()
    const job = mesh.generationJobs.require(jobId)
    const { keyEpoch } = this.#session
    const controller = new AbortController()
    const { signal } = controller
    const assertCurrent = () => {
      signal.throwIfAborted()
      if (!this.#stillHolds(mesh, keyEpoch, job)) {
        throw new Error('Workspace authority changed during shared Recovery')
      }
    }
    // The body starts in a later microtask, so the entry is in the map before finally can delete
    // it.
    const promise = Promise.resolve()
      .then(assertCurrent)
      .then(() => body({ mesh, signal, assertCurrent }))
      .finally(() => this.#runs.delete(jobId))
    this.#runs.set(jobId, { controller, promise })
    return promise
  }

  async drainGenerationRuns(reason: string): Promise<void> {
    const runs = [...this.#runs.values()]
    for (const { controller } of runs) controller.abort(new Error(reason))
    await Promise.allSettled(runs.map(({ promise }) => promise))
  }

  /**
   * Both generations count, since a run may itself move the Mesh on: from 1 to 2 the job still
   * holds, at 3 it doesn't.
   */
  #stillHolds(mesh: MeshService, keyEpoch: number, job: SharedGenerationJob): boolean {
    const session = this.#session
    return (
      session.mesh === mesh &&
      session.keyEpoch === keyEpoch &&
      (session.isOwner || !isOwnerJob(job)) &&
      session.access.remoteSyncAllowed &&
      [job.parentGeneration, job.generation].includes(mesh.currentGeneration())
    )
  }
}
