/*
 * Refuses an app that could be saved but not sent, and estimates what sending it takes.
 * `assertShareable` checks an inventory's names, sizes, total and file list, while
 * `assertFitsOutbox` compares the sealed size for all receiving devices with the room left. Both
 * work before signing, so they count with fixed allowances for the metadata and the fields around
 * the content.
 */
import { SYNC_WIRE_LIMITS } from '../../../runtime/app-sync/protocol/wire.mts'
import { userError } from '../../core/coded-error.ts'
import { OUTBOX_MAX_BYTES } from '../../mesh/outbox/outbox-rows.ts'
import {
  collatePaths,
  SHAPE_CHUNK_BYTES,
  SHAPE_MAX_FILE_BYTES,
  SHAPE_MAX_TOTAL_BYTES,
  type ShapeFile,
  SOURCE_FOLDER,
} from './shape-files.ts'
import { isShapePath, totalBytesOf } from './shape-transfer.ts'

/** Upper bounds for what is not known before a bundle is signed and its frames are sealed. */
const METADATA_BYTES = 1024
const FRAME_FIELDS_BYTES = 512
const ENVELOPE_FIELDS_BYTES = 1536

const BASE64_GROWTH = 4 / 3

/**
 * Rounds up, so one byte more than 3 MiB is shown as 4 MiB.
 */
const mebibytes = (bytes: number) => `${Math.ceil(bytes / 1_048_576)} MiB`
const refusal = (sentence: string) => userError('SHAPE_NOT_SHAREABLE', sentence)

function manifestFrameBytes(files: ShapeFile[]): number {
  // Inventory paths are relative to the source, but in a bundle each begins with `source/`, which
  // adds 7 bytes per file.
  const prefixes = files.length * `${SOURCE_FOLDER}/`.length
  return Buffer.byteLength(JSON.stringify(files)) + prefixes + 2 * FRAME_FIELDS_BYTES
}

/** Refuses a source, given as its inventory, that could be saved as a bundle but never be sent. */
export function assertShareable(files: ShapeFile[]): void {
  for (const [index, { path, bytes }] of files.entries()) {
    if (!isShapePath(`${SOURCE_FOLDER}/${path}`)) {
      // A name with half a surrogate pair is among those refused, so it is made well formed before
      // it goes into the message.
      throw refusal(
        `The name “${path.toWellFormed()}” can’t be shared. Ask the assistant to rename the file.`,
      )
    }
    // Comparing neighbours is enough only because the inventory is in path order. Names can differ
    // in code units and still collate as equal, such as an “é” written as one character or as two,
    // and the manifest check refuses such a pair.
    const previous = files[index - 1]
    if (previous && collatePaths(previous.path, path) === 0) {
      throw refusal(`Two of this app’s files are both named “${path}”. Ask the assistant to rename one.`)
    }
    if (bytes > SHAPE_MAX_FILE_BYTES) {
      throw refusal(
        `“${path}” is too large to share: a file can have up to ${mebibytes(SHAPE_MAX_FILE_BYTES)}.`,
      )
    }
  }
  if (totalBytesOf(files) + METADATA_BYTES > SHAPE_MAX_TOTAL_BYTES) {
    throw refusal(
      `This app is too large to share: its files can have up to ${mebibytes(SHAPE_MAX_TOTAL_BYTES)} in all.`,
    )
  }
  const limit = SYNC_WIRE_LIMITS.logicalPayloadBytes
  if (manifestFrameBytes(files) > limit) {
    throw refusal(
      `This app has too many files to share: their list must fit into one message of ${mebibytes(limit)}, which holds about 5,000.`,
    )
  }
}

/** What the frames for one device take up in the outbox. Content is encoded twice: in its frame, and once sealed. */
export function sealedBytes(files: ShapeFile[]): number {
  const sealed = (payloadBytes: number) => payloadBytes * BASE64_GROWTH + ENVELOPE_FIELDS_BYTES
  // A file of 1 MiB named `picture` has 4 chunks. Each takes (512 + 7) × 4/3 + 1536 = 2228 bytes
  // beside its content, and the content grows by 16/9 to about 1,864,135, so the file needs some
  // 1,873,000 bytes. An empty file has no chunks.
  const chunks = ({ path, bytes }: Omit<ShapeFile, 'sha256'>) =>
    Math.ceil(bytes / SHAPE_CHUNK_BYTES) * sealed(FRAME_FIELDS_BYTES + Buffer.byteLength(path)) +
    bytes * BASE64_GROWTH ** 2
  const beside = sealed(manifestFrameBytes(files)) + chunks({ path: '', bytes: METADATA_BYTES })
  return files.reduce((sum, file) => sum + chunks(file), beside)
}

export function assertFitsOutbox(files: ShapeFile[], devices: number, roomBytes: number): void {
  const needed = sealedBytes(files) * devices
  // An exact fit is accepted. `roomBytes` may be negative, which the message shows as 0 free.
  if (needed <= roomBytes) return
  throw refusal(
    `This app is too large to send to ${devices === 1 ? 'another device' : `${devices} devices`}: that takes ${mebibytes(needed)} of the outbox, which holds ${mebibytes(OUTBOX_MAX_BYTES)} and has ${mebibytes(Math.max(0, roomBytes))} free.`,
  )
}
