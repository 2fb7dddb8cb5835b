/*
 * Works out how much of a computer one app may use. Host figures are filled in and raised to
 * minimums, defaults are derived from them, and overrides then replace single values within fixed
 * bounds. Last, processor and memory values are compared with what this host can spare, whether
 * they came from a default or an override. A value out of range throws instead of being trimmed,
 * and the result is frozen.
 */
import { availableParallelism, totalmem } from 'node:os'
import { CodedError } from '../../core/coded-error.ts'
import { isRecord } from '../../core/loose-values.ts'
import { DEFAULT_VOLUME_MIB, type VolumeSizes } from './guest-layout.ts'

const MIB = 1024 ** 2
const GIB = 1024 ** 3

type Bounds = readonly [min: number, max: number]

/**
 * Both ends are allowed. The volume minimums also serve as the floor for derived defaults, and the
 * type check at the end demands bounds for each volume key.
 */
export const RUNTIME_QUOTA_BOUNDS = {
  cpus: [1, 8],
  memoryMiB: [512, 8192],
  maxProcesses: [64, 1024],
  commandTimeoutMs: [5000, 600_000],
  commandOutputBytes: [65_536, 4_194_304],
  maxLogEntries: [100, 10_000],
  volumesMib: {
    workspace: [256, 16_384],
    dependencies: [512, 16_384],
    state: [512, 16_384],
    home: [256, 8192],
    cache: [256, 8192],
    tmp: [64, 2048],
  },
} as const satisfies Record<string, Bounds | Record<keyof VolumeSizes, Bounds>>

export interface QuotaValues {
  cpus: number
  memoryMiB: number
  maxProcesses: number
  commandTimeoutMs: number
  commandOutputBytes: number
  maxLogEntries: number
}

export type RuntimeQuotas = Readonly<QuotaValues> & {
  readonly volumesMib: Readonly<VolumeSizes>
  /**
   * Not open to overrides: it copies commandOutputBytes after those are applied.
   */
  readonly maxLogBytes: number
  readonly derivedFromHost: {
    readonly cpuClass: number
    readonly memoryClassMiB: number
    readonly diskClassMiB: number
  }
}

export type QuotaOverrides = Partial<QuotaValues> & { volumesMib?: Partial<VolumeSizes> }

export interface HostFigures {
  cpus?: number
  memoryBytes?: number
  /** Size of the file system that holds the workspaces. */
  fileSystemBytes?: number
}

/** What one app gets on a computer of this size when nobody says otherwise. */
export function hostQuotaDefaults({
  cpus,
  memoryBytes,
  fileSystemBytes,
}: Required<HostFigures>): QuotaValues & { volumesMib: VolumeSizes } {
  // 131,072 MiB is 128 GiB, from which size on volumes get their full defaults. 64 GiB gives 0.5,
  // and at 32 GiB or less the scale stays at 0.25.
  const scale = Math.max(0.25, Math.min(1, fileSystemBytes / MIB / 131_072))
  const smallest = RUNTIME_QUOTA_BOUNDS.volumesMib
  const volumesMib = { ...DEFAULT_VOLUME_MIB }
  for (const key of Object.keys(volumesMib) as (keyof VolumeSizes)[]) {
    // Rounds down to a multiple of 64 MiB: on 50 GiB the scale is about 0.39, so 1024 becomes 400
    // and then 384.
    volumesMib[key] = Math.max(smallest[key][0], Math.floor((volumesMib[key] * scale) / 64) * 64)
  }
  // A quarter of the processors, an eighth of the memory and 32 processes per processor, each held
  // between two limits. Six processors give 1 and 192 processes; 12 GiB gives 1536 MiB.
  return {
    cpus: Math.max(1, Math.min(2, Math.floor(cpus / 4))),
    memoryMiB: Math.max(768, Math.min(2048, Math.floor(memoryBytes / MIB / 8))),
    maxProcesses: Math.max(128, Math.min(256, cpus * 32)),
    commandTimeoutMs: 120_000,
    commandOutputBytes: 524_288,
    maxLogEntries: 2000,
    volumesMib,
  }
}

function invalid(message: string): CodedError {
  return new CodedError('RUNTIME_QUOTA_INVALID', message)
}

function requireRecord(value: unknown, label: string): void {
  if (!isRecord(value)) throw invalid(`${label} must be an object`)
}

/**
 * Writes accepted overrides straight into values. The loop follows the keys of values, so unknown
 * names in given are ignored; undefined and null keep the default, while zero is checked like any
 * other number. The prefix makes a message name the full path, such as volumesMib.tmp.
 */
function override<K extends string>(
  values: Record<K, number>,
  given: Partial<Record<K, number | null>>,
  bounds: Record<K, Bounds>,
  prefix = '',
): void {
  for (const key of Object.keys(values) as K[]) {
    const value = given[key]
    if (value === undefined || value === null) continue
    const [min, max] = bounds[key]
    if (!Number.isInteger(value) || value < min || value > max) {
      throw invalid(`${prefix}${key} must be an integer from ${min} to ${max}`)
    }
    values[key] = value
  }
}

/**
 * Missing, zero and NaN all become the minimum, since NaN would otherwise pass through Math.max
 * and spoil each figure derived from it.
 */
function atLeast(minimum: number, value: number | undefined): number {
  return Math.max(minimum, value || minimum)
}

export function resolveRuntimeQuotas({
  overrides = {},
  ...host
}: HostFigures & { overrides?: QuotaOverrides } = {}): RuntimeQuotas {
  const cpus = atLeast(1, Math.trunc(host.cpus ?? availableParallelism()))
  const memoryBytes = atLeast(512 * MIB, host.memoryBytes ?? totalmem())
  // Without a known disk size 256 GiB is assumed, which gives full-sized volumes.
  const fileSystemBytes = atLeast(8 * GIB, host.fileSystemBytes ?? 256 * GIB)
  requireRecord(overrides, 'Runtime quota overrides')
  const { volumesMib: volumeOverrides = {}, ...valueOverrides } = overrides
  requireRecord(volumeOverrides, 'volumesMib overrides')

  // The defaults are new objects on each call, so changing them in place below does not reach
  // later calls.
  const { volumesMib, ...values } = hostQuotaDefaults({ cpus, memoryBytes, fileSystemBytes })
  override<keyof QuotaValues>(values, valueOverrides, RUNTIME_QUOTA_BOUNDS)
  override(volumesMib, volumeOverrides, RUNTIME_QUOTA_BOUNDS.volumesMib, 'volumesMib.')

  // Leaves one processor to the computer where it has more than one, and half of its memory: 8
  // processors and 12 GiB give ceilings of 7 and 6144 MiB.
  const ceilings = {
    cpus: Math.max(1, Math.min(8, cpus - 1)),
    memoryMiB: Math.max(512, Math.min(8192, Math.floor(memoryBytes / MIB / 2))),
  }
  // Has to run after the overrides, so that a lower memory override can still fit a small host
  // whose default would be refused.
  for (const key of ['cpus', 'memoryMiB'] as const) {
    if (values[key] > ceilings[key]) {
      throw invalid(`${key} exceeds this host's per-instance ceiling of ${ceilings[key]}`)
    }
  }
  return Object.freeze({
    ...values,
    volumesMib: Object.freeze(volumesMib),
    maxLogBytes: values.commandOutputBytes,
    derivedFromHost: Object.freeze({
      cpuClass: cpus,
      memoryClassMiB: Math.floor(memoryBytes / MIB),
      diskClassMiB: Math.floor(fileSystemBytes / MIB),
    }),
  })
}

/** What a person or the assistant reads when something outgrows its limit: what it is, and what helps. */
export const quotaMessages = {
  // Both figures are printed as bytes without conversion, so a limit held in MiB has to be
  // converted before the call.
  source: (used: number, limit: number) =>
    `Workspace write quota exceeded (${used} of ${limit} bytes). The app's source takes too much of the disk: delete or shrink files in it.`,
  output: (used: number, limit: number) =>
    `Command output quota exceeded (${used} of ${limit} bytes). Print less, or write the output to a file.`,
  disk: () => 'Guest disk quota reached. Remove app data, dependencies, or caches.',
  processes: (limit: number) =>
    `Guest process quota reached (${limit}). Stop background work, or run less at a time.`,
}
