/*
 * Lists what a bundle folder holds for a transfer, `shape.json` and everything under `source`,
 * each with its path and digest. `bundleFiles` walks the tree synchronously and keeps one running
 * total, so a file that breaks a limit throws before it is digested.
 */
import { lstatSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { fileSha256Sync } from '../../core/files/file-digest.ts'
import { inPathOrder, type ShapeFile } from './shape-source.ts'

export const METADATA_FILE = 'shape.json'
export const SOURCE_FOLDER = 'source'

export const SHAPE_MAX_FILES = 20_000
export const SHAPE_MAX_FILE_BYTES = 25 * 1_048_576
export const SHAPE_MAX_TOTAL_BYTES = 100 * 1_048_576
export const SHAPE_CHUNK_BYTES = 256 * 1024

/** All that travels of a bundle: its metadata and its source. */
export function bundleFiles(bundleDir: string): ShapeFile[] {
  const files: ShapeFile[] = []
  let totalBytes = 0
  const add = (path: string) => {
    const stats = lstatSync(join(bundleDir, path))
    // `lstatSync` does not follow links, so a symbolic link is no file here, and a second hard
    // link shows in `nlink`.
    if (!stats.isFile() || stats.nlink > 1 || stats.size > SHAPE_MAX_FILE_BYTES) {
      throw new Error('Shape bundle contains an unsafe or oversized file')
    }
    totalBytes += stats.size
    // Tested before the push: file 20,000 is still accepted, the next one throws.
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
