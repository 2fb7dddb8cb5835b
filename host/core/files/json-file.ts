import { randomUUID } from 'node:crypto'
import {
  closeSync,
  fchmodSync,
  fsyncSync,
  mkdirSync,
  openSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { dirname, isAbsolute } from 'node:path'
import type { z } from 'zod'
import { CodedError, hasErrorCode } from '../coded-error.ts'
import { formatSchemaError } from '../schema-checks.ts'

const POSIX = process.platform !== 'win32'

/** Replaces a JSON file whole and durably: a reader sees the old content or the new, never a part. */
export function writeJsonAtomic(
  path: string,
  value: unknown,
  { mode = 0o600 }: { mode?: number } = {},
): void {
  if (!isAbsolute(path)) throw new Error('Atomic JSON path must be absolute')
  const text = JSON.stringify(value, null, 2)
  if (text === undefined) throw new Error('Atomic JSON value has no JSON text')
  const folder = dirname(path)
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  const temporary = `${path}.${process.pid}.${randomUUID()}.tmp`
  try {
    const file = openSync(temporary, 'wx', mode)
    try {
      writeFileSync(file, `${text}\n`)
      if (POSIX) fchmodSync(file, mode)
      fsyncSync(file)
    } finally {
      closeSync(file)
    }
    renameSync(temporary, path)
  } catch (error) {
    rmSync(temporary, { force: true })
    throw error
  }
  if (POSIX) flushFolder(folder)
}

function flushFolder(folder: string): void {
  const handle = openSync(folder, 'r')
  try {
    fsyncSync(handle)
  } finally {
    closeSync(handle)
  }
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
