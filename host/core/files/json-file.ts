import { readFileSync, renameSync } from 'node:fs'
import { isAbsolute } from 'node:path'
import type { z } from 'zod'
import { CodedError, hasErrorCode } from '../coded-error.ts'
import { formatSchemaError } from '../schema-checks.ts'

import { type AtomicWriteOptions, writeFileAtomicSync } from './atomic-file.ts'

/** Replaces a JSON file whole and durably: a reader sees the old content or the new, never a part. */
export function writeJsonAtomic(path: string, value: unknown, options?: AtomicWriteOptions): void {
  if (!isAbsolute(path)) throw new Error('Atomic JSON path must be absolute')
  writeFileAtomicSync(path, jsonFileText(value), options)
}

export function jsonFileText(value: unknown): string {
  const text = JSON.stringify(value, null, 2)
  if (text === undefined) throw new Error('Atomic JSON value has no JSON text')
  return `${text}\n`
}

/** The validated value of a JSON file, or null when there is no such file. */
export function readJsonFile<S extends z.ZodType>(path: string, schema: S): z.output<S> | null {
  let text: string
  try {
    text = readFileSync(path, 'utf8')
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return null
    throw new CodedError('FILE_UNREADABLE', `Could not read ${path}`, { cause: error })
  }
  let value: unknown
  try {
    value = JSON.parse(text)
  } catch (error) {
    throw new CodedError('INVALID_FILE', `${path} is not valid JSON`, { cause: error })
  }
  return validateFileValue(value, schema, path)
}

export function validateFileValue<S extends z.ZodType>(value: unknown, schema: S, path: string): z.output<S> {
  const result = schema.safeParse(value)
  if (result.success) return result.data
  throw new CodedError('INVALID_FILE', `${path} is invalid: ${formatSchemaError(result.error)}`, {
    cause: result.error,
  })
}

/** Moves a damaged file out of the way and returns its new path. */
export function setAsideCorruptFile(path: string): string {
  const aside = `${path}.corrupt-${Date.now()}`
  try {
    renameSync(path, aside)
  } catch (error) {
    throw new CodedError('FILE_UNREADABLE', `Could not set aside the corrupt file ${path}`, { cause: error })
  }
  return aside
}
