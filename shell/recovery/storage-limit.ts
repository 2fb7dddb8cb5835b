export const GIB = 2 ** 30
export const LIMIT_RANGE_GB = { min: 1, max: 1_048_576 }

const USUAL_LIMITS_GB = [2, 4, 8]

/** The number that was typed for this limit: 1.3 GB is no whole number of bytes. */
export function limitGigabytes(limitBytes: number): number {
  return Number((limitBytes / GIB).toFixed(6))
}

export function limitChoices(currentGigabytes: number): number[] {
  return [...new Set([...USUAL_LIMITS_GB, currentGigabytes])]
}

/** The bytes that a typed number of gigabytes stands for, or null when it is no allowed limit. */
export function parseLimitBytes(typed: string): number | null {
  const gigabytes = Number(typed)
  return gigabytes >= LIMIT_RANGE_GB.min && gigabytes <= LIMIT_RANGE_GB.max
    ? Math.round(gigabytes * GIB)
    : null
}
