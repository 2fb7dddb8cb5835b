import { createHash, hash } from 'node:crypto'
import { type BigIntStats, lstatSync, mkdirSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { canonicalSha256 } from '../../core/canonical-json.ts'
import { CodedError, hasErrorCode } from '../../core/coded-error.ts'
import { copyTree } from '../../core/files/copy-tree.ts'
import { fileSha256Sync } from '../../core/files/file-digest.ts'
import { SourceFolder } from '../../core/files/source-folder.ts'

const SHAPE_EXCLUDED_NAMES = new Set(['node_modules', '.git', 'dist', '.vite-cache'])
const DEPENDENCY_FILES = [
  'package.json',
  'package-lock.json',
  'npm-shrinkwrap.json',
  'pnpm-lock.yaml',
  'yarn.lock',
]

/** What a bundle holds: a Shape's source, and beside it the owner's signature. */
export const METADATA_FILE = 'shape.json'
export const SOURCE_FOLDER = 'source'

export const SHAPE_MAX_FILES = 20_000
export const SHAPE_MAX_FILE_BYTES = 25 * 1_048_576
export const SHAPE_MAX_TOTAL_BYTES = 100 * 1_048_576
export const SHAPE_CHUNK_BYTES = 256 * 1024

/** Fixed, because the order is part of the Shape id: the process's own language would give one source two ids. */
export const collatePaths = (left: string, right: string): number => left.localeCompare(right, 'en')

export interface ShapeFile {
  path: string
  bytes: number
  sha256: string
}

/** Files by their path and status, as last read. One whose status is unchanged need not be read again. */
export type KnownFiles = Map<string, ShapeFile>

type Entry = { folder: SourceFolder; name: string; path: string; stats: BigIntStats }

const isExcluded = (name: string) => SHAPE_EXCLUDED_NAMES.has(name) || name.startsWith('.env')
const unsafeLink = (path: string) =>
  new CodedError('SHAPE_NOT_SHAREABLE', 'Shape source contains an unsafe link', {
    userMessage: `“${path}” can’t be shared because it is a link. Ask the assistant to replace it with a copy.`,
  })

const statusOf = ({ path, stats }: Entry) =>
  [path, stats.size, stats.ino, stats.nlink, stats.mtimeNs, stats.ctimeNs].join(':')

/** Visits all but folders, excluded names and what vanishes meanwhile. Folders that the app has locked are unlocked. */
function walk(root: string, visit: (entry: Entry) => void): void {
  const descend = (folder: SourceFolder, prefix: string) => {
    for (const { name, kind } of folder.entries()) {
      if (isExcluded(name)) continue
      if (kind === 'folder') {
        using child = folder.folder(name, { unlock: true })
        if (child) descend(child, `${prefix}${name}/`)
      } else {
        const stats = folder.exactStat(name)
        if (stats) visit({ folder, name, path: prefix + name, stats })
      }
    }
  }
  using source = SourceFolder.open(root, { unlock: true })
  descend(source, '')
}

function withRegularFile<T>(
  { folder, name, path, stats }: Entry,
  use: (file: string | Buffer) => T,
): T | null {
  if (!stats.isFile()) throw unsafeLink(path)
  return folder.withFile(name, (file, { nlink }) => {
    if (nlink > 1) throw unsafeLink(path)
    return use(file)
  })
}

export function readShapeSource(root: string, known: KnownFiles = new Map()): KnownFiles {
  const files: KnownFiles = new Map()
  walk(root, (entry) => {
    const status = statusOf(entry)
    const file =
      known.get(status) ??
      withRegularFile(entry, (opened) => ({ path: entry.path, ...fileSha256Sync(opened) }))
    if (file) files.set(status, file)
  })
  return files
}

function inPathOrder(files: Iterable<ShapeFile>): ShapeFile[] {
  return [...files].sort((a, b) => collatePaths(a.path, b.path) || (a.path < b.path ? -1 : 1))
}

export function shapeSourceInventory(root: string): ShapeFile[] {
  return inPathOrder(readShapeSource(root).values())
}

export function shapeIdOf(files: Iterable<ShapeFile>): string {
  return canonicalSha256(inPathOrder(files))
}

/** Changes whenever a file is touched. It tells whether a cache is valid, never which Shape this is. */
export function shapeSourceSignature(root: string): string {
  const items: string[] = []
  walk(root, (entry) => items.push(statusOf(entry)))
  return signatureOf(items)
}

/** A digest, since it goes to the main loop: the paths of many deep files are hundreds of megabytes. */
export function signatureOf(statuses: Iterable<string>): string {
  const signature = createHash('sha256')
  for (const status of [...statuses].sort()) signature.update(`${status}\0`)
  return signature.digest('base64url')
}

export function copyShapeSource(from: string, to: string): void {
  // `copyTree` would give it the mode of `from`, and a folder without the right to write can't be moved.
  mkdirSync(to, { recursive: true })
  copyTree(from, to, {
    accepts: (name) => !isExcluded(name),
    check(path, kind, stats) {
      if (kind === 'link' || kind === 'other' || (stats && stats.nlink > 1)) throw unsafeLink(path)
    },
  })
}

/** Equal for two sources that need the same packages installed. */
export function sourceDependencyDigest(root: string): string {
  using source = SourceFolder.open(root)
  const content = (name: string) => source.withFile(name, (file) => readFileSync(file)) ?? Buffer.alloc(0)
  const pieces = DEPENDENCY_FILES.flatMap((name) => [Buffer.from(`${name}\0`), content(name), Buffer.of(0)])
  return hash('sha256', Buffer.concat(pieces))
}

/** The paths of those files that are not in the folder with their size and digest. */
export function mismatchingFiles(root: string, files: ShapeFile[]): string[] {
  const matches = ({ path, bytes, sha256 }: ShapeFile) => {
    try {
      const found = fileSha256Sync(join(root, path))
      return found.bytes === bytes && found.sha256 === sha256
    } catch (error) {
      if (hasErrorCode(error, 'ENOENT', 'ENOTDIR', 'EISDIR')) return false
      throw error
    }
  }
  return files.filter((file) => !matches(file)).map(({ path }) => path)
}

/** All that travels of a bundle: its metadata and its source. */
export function bundleFiles(bundleDir: string): ShapeFile[] {
  const files: ShapeFile[] = []
  let totalBytes = 0
  const add = (path: string) => {
    const stats = lstatSync(join(bundleDir, path))
    if (!stats.isFile() || stats.nlink > 1 || stats.size > SHAPE_MAX_FILE_BYTES) {
      throw new Error('Shape bundle contains an unsafe or oversized file')
    }
    totalBytes += stats.size
    if (files.length === SHAPE_MAX_FILES || totalBytes > SHAPE_MAX_TOTAL_BYTES) {
      throw new Error('Shape bundle exceeds transfer limits')
    }
    files.push({ path, ...fileSha256Sync(join(bundleDir, path)) })
  }
  const addFolder = (folder: string) => {
    for (const entry of readdirSync(join(bundleDir, folder), { withFileTypes: true })) {
      if (entry.isDirectory()) addFolder(`${folder}/${entry.name}`)
      else add(`${folder}/${entry.name}`)
    }
  }
  add(METADATA_FILE)
  addFolder(SOURCE_FOLDER)
  return inPathOrder(files)
}
