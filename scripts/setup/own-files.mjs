import { accessSync, constants, existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { root, SetupFailure } from './programs.mjs'

/** What every set-up writes, so that one by another account shows here. */
const WRITTEN = [
  '.',
  '.cache',
  'node_modules',
  'node_modules/.quorlin-lock',
  'dist',
  'dist/.built',
  'dist/.parts',
]

function isWritable(path) {
  try {
    accessSync(path, constants.W_OK)
    return true
  } catch (error) {
    // No owner could write there either.
    if (error.code === 'EROFS') throw error
    return false
  }
}

/** A run with `sudo` leaves files that the person's next one can't replace. */
export function requireOwnFiles() {
  const caches = join(process.env.XDG_CACHE_HOME || join(homedir(), '.cache'), 'quorlin')
  const places = [
    { folder: root, paths: WRITTEN.map((name) => join(root, name)) },
    { folder: caches, paths: [caches, join(caches, 'guest-image'), join(caches, 'engines')] },
  ]
  const closed = places.filter(({ paths }) => paths.some((path) => existsSync(path) && !isWritable(path)))
  if (closed.length === 0) return
  const folders = closed.map(({ folder }) => `'${folder.replace(/\/$/, '')}'`).join(' ')
  throw new SetupFailure(
    `Some of Quorlin's files belong to another account, as after a run with sudo. Make them yours, then start again:\n  sudo chown -R $(id -u) ${folders}`,
  )
}
