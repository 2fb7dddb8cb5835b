import { nonEmptyString } from '../../core/loose-values.ts'
import type { BundleInput } from '../accounts/credential-bundle.ts'

/** What a sign-in has learnt, before anything is stored. */
export interface SignedInAccount {
  providerAccountId: string
  label: string | null
  email: string | null
  token: BundleInput
}

export function firstText(...values: unknown[]): string | null {
  return nonEmptyString(values.find((value) => nonEmptyString(value))) || null
}

/** Some providers number their accounts. */
export function firstId(...values: unknown[]): string | null {
  return firstText(...values.map((value) => (typeof value === 'number' ? String(value) : value)))
}
