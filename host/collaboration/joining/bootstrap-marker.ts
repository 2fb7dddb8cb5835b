/*
 * Stores the progress of a join in one JSON file and moves it through a chain of phases. Nothing
 * is cached: `begin`, `walkTo` and `end` each read the file, work out the next state and write the
 * whole marker again. `begin` has to come first, since `walkTo` throws without a marker, while
 * `end` then does nothing.
 */
import { z } from 'zod'
import { errorMessage } from '../../core/coded-error.ts'
import { advanceDurableState, type DurableState } from '../../core/durable-state-machines.ts'
import { readJsonFile, writeJsonAtomic } from '../../core/files/json-file.ts'

const PHASES = [
  'pending-control',
  'control-active',
  'shape-pending',
  'shape-active',
  'snapshot-pending',
  'completed',
] as const
const TERMINAL_STATES = new Set(['completed', 'failed', 'cancelled'])

export interface SharedBootstrapMarker {
  version: 2
  workspaceId: string
  requestId: string | null
  expectedOwnerDeviceId: string | null
  membershipKeyEpoch: number
  shapeId: string | null
  snapshotId: string | null
  snapshotFrontier: Record<string, number> | null
  state: string
  attempt: number
  previousTerminalState: string | null
  createdAt: string
  updatedAt: string
  terminalError: string | null
  failedAt?: string
  completedAt?: string
  /** The app already held its first data. */
  recovered?: true
}

type Fields = Partial<SharedBootstrapMarker>

/** The file that says how far a joining device has come in getting the owner's app and data. */
export class BootstrapMarker {
  readonly #path: string
  readonly #workspaceId: string

  constructor(path: string, workspaceId: string) {
    this.#path = path
    this.#workspaceId = workspaceId
  }

  read(): SharedBootstrapMarker | null {
    const file = this.#readFile()
    if (!file) return null
    const scope = z.object({
      version: z.literal(2),
      workspaceId: z.literal(this.#workspaceId),
      state: z.string(),
    })
    if (!scope.safeParse(file.value).success) throw new Error('Shared bootstrap state is invalid')
    return file.value as SharedBootstrapMarker
  }

  /**
   * A failed or cancelled attempt counts as pending too; only completion or a missing file ends
   * it.
   */
  get pending(): boolean {
    const marker = this.read()
    return marker !== null && marker.state !== 'completed'
  }

  /** An attempt that a kill cut short goes on. */
  begin(
    join: Pick<SharedBootstrapMarker, 'requestId' | 'expectedOwnerDeviceId' | 'membershipKeyEpoch'>,
  ): void {
    const previous = this.read()
    if (previous && !TERMINAL_STATES.has(previous.state)) return
    const now = new Date().toISOString()
    // A new attempt keeps the known Shape, snapshot and creation time. After a failed attempt 1,
    // it gets `attempt` 2 and `previousTerminalState` 'failed', while the old `failedAt` is
    // dropped.
    writeJsonAtomic(this.#path, {
      version: 2,
      workspaceId: this.#workspaceId,
      ...join,
      requestId: join.requestId ?? previous?.requestId ?? null,
      shapeId: previous?.shapeId ?? null,
      snapshotId: previous?.snapshotId ?? null,
      snapshotFrontier: previous?.snapshotFrontier ?? null,
      state: 'pending-control',
      attempt: (previous?.attempt ?? 0) + 1,
      previousTerminalState: previous?.state ?? null,
      createdAt: previous?.createdAt ?? now,
      updatedAt: now,
      terminalError: null,
    } satisfies SharedBootstrapMarker)
  }

  /** Moves forward to a phase, through those before it, and never back. */
  walkTo(target: (typeof PHASES)[number], fields: Fields = {}): void {
    const marker = this.read()
    if (!marker) throw new Error('Shared bootstrap has not begun')
    // From 'control-active' (index 1) to 'shape-active' (index 3), the slice from 2 to 4 gives
    // 'shape-pending' and 'shape-active'.
    const steps = PHASES.slice(
      (PHASES as readonly string[]).indexOf(marker.state) + 1,
      PHASES.indexOf(target) + 1,
    )
    // No steps and another state means that the marker is already past the target, so its fields
    // stay untouched. In the target phase itself, the new fields are still written.
    if (steps.length === 0 && marker.state !== target) return
    const completion = target === 'completed' && {
      completedAt: new Date().toISOString(),
      terminalError: null,
    }
    this.#advance(marker, steps, { ...fields, ...completion })
  }

  end(state: 'failed' | 'cancelled', error: unknown): void {
    const marker = this.read()
    if (!marker || TERMINAL_STATES.has(marker.state)) return
    const terminalError = errorMessage(error).slice(0, 500)
    this.#advance(marker, [state], { terminalError, failedAt: new Date().toISOString() })
  }

  #advance(marker: SharedBootstrapMarker, steps: DurableState<'bootstrap'>[], fields: Fields): void {
    // Each move is checked in turn, but only the last state reaches the file. Without steps, the
    // state stays as it is.
    const state = steps.reduce<string>((from, to) => advanceDurableState('bootstrap', from, to), marker.state)
    writeJsonAtomic(this.#path, { ...marker, ...fields, state, updatedAt: new Date().toISOString() })
  }

  #readFile(): { value: unknown } | null {
    try {
      // The wrapper tells a file that contains JSON `null`, which `read` refuses as invalid, from
      // no file at all.
      return readJsonFile(
        this.#path,
        z.transform((value) => ({ value })),
      )
    } catch (cause) {
      throw new Error('Shared bootstrap state is unreadable', { cause })
    }
  }
}
