/*
 * Command line for the update feed: `key` creates a signing key and `feed` publishes a packaged
 * file with it. Anything else, or too few paths, prints the usage and exits with 1.
 */
import { readFile, writeFile } from 'node:fs/promises'
import { resolve } from 'node:path'
import { parseArgs } from 'node:util'
import { publishRelease } from './package/publish.ts'
import { createSigningKey, publicKeyOf } from './package/signed-feed.ts'

const USAGE = `npm run release -- key <new key file>
npm run release -- feed <key file> <packaged file> <feed folder> [--notes file] [--staging 0-100] [--minimum-os 5.10.0]`

const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: { notes: { type: 'string' }, staging: { type: 'string' }, 'minimum-os': { type: 'string' } },
})
/**
 * Relative paths start from where npm was called, or from the current folder without npm.
 */
const given = (path: string) => resolve(process.env.INIT_CWD ?? '', path)
const [command, ...paths] = positionals
const [keyFile, packagedFile, folder] = paths.map(given)

if (command === 'key' && keyFile) {
  const key = createSigningKey()
  // `wx` fails if the file exists, so an earlier key is not overwritten, and only the owner may
  // read it.
  await writeFile(keyFile, key, { flag: 'wx', mode: 0o600 })
  console.log(`Keep ${keyFile} secret. Its public half, for "keys" in the update configuration:`)
  // As a JSON string the key's line breaks become `\n`, ready to paste into the configuration.
  console.log(JSON.stringify(publicKeyOf(key)))
} else if (command === 'feed' && keyFile && packagedFile && folder) {
  // An option not given stays undefined; `Number(undefined)` would make the staging share `NaN`.
  const facts = {
    releaseNotes: values.notes && (await readFile(given(values.notes), 'utf8')),
    stagingPercentage: values.staging === undefined ? undefined : Number(values.staging),
    minimumOS: values['minimum-os'],
  }
  console.log(await publishRelease(packagedFile, folder, await readFile(keyFile, 'utf8'), facts))
} else {
  console.error(USAGE)
  process.exitCode = 1
}
