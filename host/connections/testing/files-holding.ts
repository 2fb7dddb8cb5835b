import { readdirSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'

const DISK_IMAGE_BYTES = 256 * 1024 * 1024

/** The files below a folder that hold one of these texts or byte strings. Disk images are left out. */
export function filesHolding(folder: string, ...sought: (string | Buffer)[]): string[] {
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name))
    .filter((path) => statSync(path).size < DISK_IMAGE_BYTES)
    .filter((path) => {
      const content = readFileSync(path)
      return sought.some((bytes) => content.includes(bytes))
    })
}
