import { join } from 'node:path'

export const STORE_FILE = 'store.sqlite'
export const FILES_FOLDER = 'files'
export const SNAPSHOTS_FOLDER = 'snapshots'

/** The folder of the store, beside what the app itself keeps in its data folder. */
export function storeDirectory(environment: NodeJS.ProcessEnv = process.env): string {
  return join(environment.QUORLIN_APP_DATA_DIR || environment.APP_DATA_DIR || '/state', 'quorlin')
}
