import { existsSync, readFileSync } from 'node:fs'
import packageFile from '../../package.json' with { type: 'json' }

/** Every packaged file holds the same code. What tells one release from another lies beside the bundle. */
const releaseFile = new URL('release.json', import.meta.url)
const release: { name: string; version: string } = existsSync(releaseFile)
  ? JSON.parse(readFileSync(releaseFile, 'utf8'))
  : { name: 'Quorlin', version: packageFile.version }

export const PRODUCT_NAME = release.name
export const PRODUCT_VERSION = release.version
/** Of the product's own builds. One with another id may be pointed at other services. */
export const PRODUCT_APP_ID = 'tech.vesk.quorlin'

/** What an app is called until someone names it. */
export const UNTITLED_APP_NAME = 'Untitled app'
