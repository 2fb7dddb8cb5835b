import { readdirSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { hasErrorCode } from '../../core/coded-error.ts'

const DISK_IMAGE_BYTES = 256 * 1024 * 1024

/** The files below a folder that hold one of these texts or byte strings. Links and disk images are left out. */
export function filesHolding(folder: string, ...sought: (string | Buffer)[]): string[] {
  // Not `recursive`: that follows links, and the guest image's lead all over the machine.
  return readdirSync(folder, { withFileTypes: true }).flatMap((entry) => {
    const path = join(folder, entry.name)
    try {
      if (entry.isDirectory()) return filesHolding(path, ...sought)
      if (!entry.isFile() || statSync(path).size >= DISK_IMAGE_BYTES) return []
      const content = readFileSync(path)
      return sought.some((bytes) => content.includes(bytes)) ? [path] : []
    } catch (error) {
      // A browser or a guest that is still ending removes its own files.
      if (hasErrorCode(error, 'ENOENT')) return []
      throw error
    }
  })
}
