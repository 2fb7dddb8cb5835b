import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { requireOwnFiles } from './own-files.mjs'

/** Does the work unless the stamp file says that it was finished for this signature. Tells whether it was done now. */
export function onceFor(stamp, signature, work) {
  if (existsSync(stamp) && readFileSync(stamp, 'utf8') === signature) return false
  requireOwnFiles()
  rmSync(stamp, { force: true })
  work()
  writeFileSync(stamp, signature)
  return true
}
