export interface ConnectionRequirement {
  slot: string
  provider: string
  operations: string[]
  reviewDigest: string | null
  state: string
  label: string
  reason: string
  custom?: { service: string; origins: string[] } & Record<string, unknown>
  connection?: Record<string, unknown> | null
}

export interface ConnectionAccount extends Record<string, unknown> {
  id: string
  provider: string
}

export interface ConnectionsStatus {
  requirements: ConnectionRequirement[]
  accounts: ConnectionAccount[]
  vault: { available: boolean }
}
