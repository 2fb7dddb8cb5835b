import { createHash } from 'node:crypto'
import { lstatSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { GENERATED, root, runScript, SetupFailure } from './programs.mjs'
import { onceFor } from './stamp.mjs'

/** Changes whenever a source file does: size and time of each, read in a few milliseconds. */
function sourceSignature() {
  const hash = createHash('sha256')
  const visit = (path) => {
    const state = lstatSync(path)
    if (!state.isDirectory()) {
      hash.update(`${path}\0${state.size}\0${state.mtimeMs}\n`)
      return
    }
    for (const name of readdirSync(path).sort()) {
      if (!GENERATED.has(name)) visit(join(path, name))
    }
  }
  visit(root)
  return hash.digest('hex')
}

/** Brings `dist/` up to date, after the work that must come before. Tells whether it wasn't. */
export function buildApplication(beforehand = () => {}) {
  return onceFor(join(root, 'dist', '.built'), sourceSignature(), () => {
    beforehand()
    if (!runScript('scripts/build.ts'))
      throw new SetupFailure('Quorlin could not be built. The reason stands above.')
  })
}
