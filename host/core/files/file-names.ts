import { isUtf8 } from 'node:buffer'
import { type Dirent, readdirSync } from 'node:fs'

// A file name on Linux is any bytes, and Node decodes those that are not UTF-8 with loss. Here each non-ASCII byte of
// such a name becomes a lone surrogate (U+DC80 to U+DCFF, as in Python's "surrogateescape"), which no valid name has.
const ESCAPE_BASE = 0xdc00
const ESCAPED_BYTE = /([\udc80-\udcff])/u

export interface FolderEntry {
  /** As `decodeName` gives it: a path that contains it must pass `encodePath`. */
  name: string
  kind: 'file' | 'folder' | 'link' | 'other'
}

export function decodeName(bytes: Buffer): string {
  if (isUtf8(bytes)) return bytes.toString()
  return String.fromCharCode(...Array.from(bytes, (byte) => (byte < 0x80 ? byte : ESCAPE_BASE + byte)))
}

/** The path as `node:fs` must get it when a part of it came from `decodeName`. */
export function encodePath(path: string): string | Buffer {
  if (path.isWellFormed()) return path
  const pieces = path
    .split(ESCAPED_BYTE)
    .map((piece) =>
      ESCAPED_BYTE.test(piece) ? Buffer.of(piece.charCodeAt(0) - ESCAPE_BASE) : Buffer.from(piece),
    )
  return Buffer.concat(pieces)
}

export function listFolder(path: string): FolderEntry[] {
  return readdirSync(encodePath(path), { withFileTypes: true, encoding: 'buffer' }).map((entry) => ({
    name: decodeName(entry.name),
    kind: kindOf(entry),
  }))
}

function kindOf(entry: Dirent<Buffer>): FolderEntry['kind'] {
  if (entry.isFile()) return 'file'
  if (entry.isDirectory()) return 'folder'
  return entry.isSymbolicLink() ? 'link' : 'other'
}
