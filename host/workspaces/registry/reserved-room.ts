import { randomBytes } from 'node:crypto'
import { rmSync, statfsSync } from 'node:fs'
import { rm, stat, writeFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import { promisify } from 'node:util'

/** For the databases and settings that an app writes as it opens. */
const ROOM_TO_OPEN = 4 * 2 ** 20
const RESERVED = 2 * ROOM_TO_OPEN
/** The reserve itself must not be what fills a disk. */
const PLENTY = 8 * RESERVED

function hasFree(folder: string, bytes: number): boolean {
  const { blocks, bavail, bsize } = statfsSync(folder)
  // Some file systems report no blocks at all.
  return blocks === 0 || bavail * bsize >= bytes
}

export const hasRoomToOpen = (folder: string) => hasFree(folder, ROOM_TO_OPEN)

/**
 * Takes up a few MiB that `giveUpRoom` leaves to a move to the Trash. A person with a full disk wants just that, and it
 * needs room: for the list of apps, and to open another one when the app is open.
 */
export async function reserveRoom(path: string): Promise<void> {
  try {
    if ((await stat(path).catch(() => null))?.size === RESERVED || !hasFree(dirname(path), PLENTY)) return
    // Random, since a file system may keep zeros without taking room for them.
    await writeFile(path, await promisify(randomBytes)(RESERVED), { mode: 0o600 })
  } catch {
    // Without a reserve, a full disk only refuses the move.
    await rm(path, { force: true }).catch(() => {})
  }
}

export function giveUpRoom(path: string): void {
  if (!hasRoomToOpen(dirname(path))) rmSync(path, { force: true })
}
