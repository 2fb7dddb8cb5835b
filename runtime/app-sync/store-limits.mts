export const MAX_RECORD_BYTES = 262_144
export const MAX_SPARSE_RECEIPTS_PER_ORIGIN = 2_048
/** How far above its origin's frontier an operation may be received. */
export const MAX_SEQUENCE_GAP = 100_000

export const MAX_SNAPSHOT_COMPLETIONS = 100_000
export const MAX_ACTIVE_SNAPSHOT_IMPORTS = 64
export const MAX_ACTIVE_SNAPSHOT_EXPORTS = 64
export const SNAPSHOT_COMPLETION_RETENTION_MS = 1_080 * 3_600_000
export const SNAPSHOT_IMPORT_RETENTION_MS = 744 * 3_600_000
/** After this time a pin counts as forgotten: it holds back neither a new pin nor compaction. */
export const SNAPSHOT_PIN_FORGOTTEN_MS = 744 * 3_600_000
