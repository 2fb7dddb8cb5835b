import { IDENTIFIER, isPlainObject, isProtocolTimestamp, isSafeInteger, matches, SHA256 } from './values.mts'

/** One rule for each member of a record, in the order in which the record is written. */
export type MemberRules<Value> = { readonly [Member in keyof Value]: (value: unknown) => boolean }

export const is = (expected: unknown) => (value: unknown) => value === expected
export const atLeast = (minimum: number) => (value: unknown) => isSafeInteger(value, minimum)
export const identifier = (value: unknown) => matches(value, IDENTIFIER)
export const digest = (value: unknown) => matches(value, SHA256)
export const flag = (value: unknown) => typeof value === 'boolean'
export const timestamp = (value: unknown) => isProtocolTimestamp(value)

/** A new object of exactly the members that have a rule, in their order; nothing when one is broken. */
export function rebuild<Value>(value: unknown, rules: MemberRules<Value>): Value | undefined {
  if (!isPlainObject(value)) return undefined
  const members = Object.entries<(value: unknown) => boolean>(rules)
  if (!members.every(([name, holds]) => holds(value[name]))) return undefined
  return Object.fromEntries(members.map(([name]) => [name, value[name]])) as Value
}
