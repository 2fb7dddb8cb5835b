/*
 * Fetches one small metadata file out of an image tar without loading the archive: it steps from
 * header to header by file offset and reads content only for the member asked for. Malformed
 * headers, cut-off entries and a missing member end in IMAGE_CORRUPT, while errors of the file
 * system pass through as they are.
 */
import { closeSync, openSync, readSync } from 'node:fs'
import { CodedError } from '../../core/coded-error.ts'

const BLOCK = 512
const MAX_ENTRY_BYTES = 16 * 1024 * 1024

function corrupt(message: string): CodedError {
  return new CodedError('IMAGE_CORRUPT', message)
}

/**
 * Tar ends a short field with a NUL byte, but a value that fills its field has none, and then the
 * whole field counts.
 */
function fieldText(header: Buffer, start: number, end: number): string {
  const field = header.subarray(start, end)
  const length = field.indexOf(0)
  return field.toString('utf8', 0, length === -1 ? field.length : length)
}

/** One small member of an image archive, found by its name; everything else is skipped unread. */
export function readOciTarEntry(archivePath: string, name: string): Buffer {
  const wanted = name.replace(/^\.\//, '')
  const file = openSync(archivePath, 'r')
  try {
    const header = Buffer.alloc(BLOCK)
    for (let offset = 0; ; ) {
      const read = readSync(file, header, 0, BLOCK, offset)
      if (read > 0 && read < BLOCK) throw corrupt('Truncated OCI tar header')
      if (read === 0 || header.every((byte) => byte === 0)) throw corrupt(`OCI archive is missing ${wanted}`)
      const prefix = fieldText(header, 345, 500)
      const member = `${prefix ? `${prefix}/` : ''}${fieldText(header, 0, 100)}`.replace(/^\.\//, '')
      const sizeText = fieldText(header, 124, 136).trim()
      if (!/^[0-7]*$/.test(sizeText)) throw corrupt(`Invalid tar entry size: ${sizeText}`)
      const size = Number.parseInt(sizeText || '0', 8)
      if (member !== wanted) {
        // Content is padded to whole blocks: a size of 600 moves on by 512 + 1024 = 1536 bytes, a
        // size of 0 by 512.
        offset += BLOCK + Math.ceil(size / BLOCK) * BLOCK
        continue
      }
      // Checked before the buffer is allocated, because the size is whatever the archive claims.
      if (size > MAX_ENTRY_BYTES) throw corrupt(`Refusing oversized OCI metadata entry ${wanted}`)
      const content = Buffer.alloc(size)
      if (readSync(file, content, 0, size, offset + BLOCK) < size) {
        throw corrupt(`Truncated OCI tar entry ${wanted}`)
      }
      return content
    }
  } finally {
    closeSync(file)
  }
}
