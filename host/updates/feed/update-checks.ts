/*
 * Narrows unknown values for the validators of updates. The predicates only answer, while the
 * functions that throw use the caller's message as the whole error text.
 */
import { isRecord } from '../../core/loose-values.ts'

export type Fields = Record<string, unknown>

export function failUpdate(message: string): never {
  throw new Error(message)
}

export function check(condition: unknown, message: string): asserts condition {
  if (!condition) failUpdate(message)
}

export function requireUpdateRecord(value: unknown, message = 'Invalid update metadata'): Fields {
  check(isRecord(value), message)
  return value
}

export const matches = (value: unknown, pattern: RegExp): value is string =>
  typeof value === 'string' && pattern.test(value)

export const isOneOf = <T>(value: unknown, allowed: readonly T[]): value is T => allowed.includes(value as T)

/**
 * An empty list fails: with a limit of 8, lengths 1 to 8 pass, and Infinity leaves only the lower
 * bound.
 */
export const isList = (value: unknown, most: number): value is unknown[] =>
  Array.isArray(value) && value.length >= 1 && value.length <= most

export const isInteger = (value: unknown, least: number, most: number): value is number =>
  typeof value === 'number' && Number.isSafeInteger(value) && value >= least && value <= most

/**
 * Finds surplus names only. A missing field passes and needs a check of its own.
 */
export const hasOnly = (fields: Fields, names: readonly string[]) =>
  Object.keys(fields).every((name) => names.includes(name))

export const isAbsent = (value: unknown): value is null | undefined => value === undefined || value === null
