import { lstatSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { dirname, join, relative, resolve, sep } from 'node:path'
import { CodedError } from '../../core/coded-error.ts'
import { isInside } from '../../core/files/is-inside.ts'
import { writeJsonAtomic } from '../../core/files/json-file.ts'
import { readUntrustedFile } from '../../core/files/untrusted-file.ts'
import { requireRecord } from './record-checks.ts'

/**
 * The files of an app's source. Its agent wrote them, so no link is ever followed: a path that is one, that
 * leads through one, or that shares its content with a file elsewhere is refused.
 */

const ESCAPED = 'Design pack path escaped workspace'
const INVALID_METADATA = 'Invalid design workspace metadata'
const MAX_FILE_BYTES = 8 * 1024 * 1024

/** The absolute path of a file in the source at `root`, which need not exist. */
export function designPackPath(root: string, path: string): string {
  const base = resolve(root)
  const target = resolve(base, path)
  if (!isInside(target, base)) throw new Error(ESCAPED)
  let current = base
  for (const step of relative(base, target).split(sep)) {
    current = join(current, step)
    const status = lstatSync(current, { throwIfNoEntry: false })
    if (!status) break
    // Writing to a named pipe would block until someone reads it.
    if (!status.isDirectory() && !(status.isFile() && status.nlink === 1)) throw new Error(ESCAPED)
  }
  return target
}

/** Null when there is no such file. */
export function readAppText(root: string, path: string): string | null {
  const bytes = readUntrustedFile(resolve(root), path, { maxBytes: MAX_FILE_BYTES, refusal: ESCAPED })
  return bytes === null ? null : bytes.toString('utf8')
}

/** The first characters of a file of any size. */
export function readAppTextStart(root: string, path: string, characters: number): string | null {
  // No UTF-16 unit takes more than three bytes of UTF-8.
  const options = { maxBytes: characters * 3, truncate: true, refusal: ESCAPED }
  return readUntrustedFile(resolve(root), path, options)?.toString('utf8').slice(0, characters) ?? null
}

export function requireAppText(root: string, path: string): string {
  const text = readAppText(root, path)
  if (text === null) throw new CodedError('ENOENT', `The app has no ${path}`)
  return text
}

export function readAppJson(root: string, path: string): Record<string, unknown> {
  return requireRecord(JSON.parse(requireAppText(root, path)), INVALID_METADATA)
}

export function writeAppText(root: string, path: string, content: string | Buffer): void {
  const target = designPackPath(root, path)
  mkdirSync(dirname(target), { recursive: true })
  writeFileSync(target, content)
}

export function writeAppJson(root: string, path: string, value: unknown): void {
  writeJsonAtomic(designPackPath(root, path), value)
}

export function removeAppPath(root: string, path: string): void {
  rmSync(designPackPath(root, path), { recursive: true, force: true })
}

export function appHas(root: string, path: string): boolean {
  return lstatSync(designPackPath(root, path), { throwIfNoEntry: false }) !== undefined
}

/** Copies a file or a tree of the application's own into the source, over what is there. */
export function copyIntoApp(root: string, path: string, from: string): void {
  if (statSync(from).isDirectory()) {
    for (const entry of readdirSync(from)) copyIntoApp(root, join(path, entry), join(from, entry))
  } else {
    writeAppText(root, path, readFileSync(from))
  }
}
