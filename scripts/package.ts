/*
 * Packs the built application into one AppImage. The options and the update configuration make up
 * a release, which is checked before the long packing begins. `packApplication` then writes the
 * shared archive into a temporary folder, and `writePackagedFile` joins it with what belongs to
 * this release.
 */
import { mkdir, mkdtempDisposable, readFile } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { parseArgs } from 'node:util'
import { PRODUCT_VERSION } from '../host/core/product.ts'
import { DISABLED_UPDATES, validateUpdateConfig } from '../host/updates/feed/update-config.ts'
import { PACKAGED_FOLDER, packApplication } from './package/application-archive.ts'
import { checkRelease, productName, writePackagedFile } from './package/packaged-file.ts'

// npm run package -- [--version 1.2.0] [--update-config quorlin-update.json] [--name "Quorlin Trial"] [--level 1-19] [--out file]
const { values } = parseArgs({
  options: {
    version: { type: 'string', default: PRODUCT_VERSION },
    'update-config': { type: 'string' },
    name: { type: 'string' },
    level: { type: 'string', default: '15' },
    out: { type: 'string' },
  },
})
/**
 * `npm run` changes to the package's folder and keeps the caller's in `INIT_CWD`, so relative
 * paths mean what the person typed.
 */
const given = (path: string) => resolve(process.env.INIT_CWD ?? '', path)

const configFile = values['update-config']
const fields = configFile ? JSON.parse(await readFile(given(configFile), 'utf8')) : DISABLED_UPDATES
if (values.name && (!fields.enabled || fields.profile !== 'acceptance'))
  throw new Error('Only an acceptance build can have another name')
/**
 * The other name goes in before validation, so it is held to the same rules as one from the file.
 */
const config = validateUpdateConfig(values.name ? { ...fields, productName: values.name } : fields)
const release = { version: values.version, config }
checkRelease(release)

/**
 * For example, `Quorlin Trial` at 1.2.0 on x64 becomes `Quorlin-Trial-1.2.0-x64.AppImage`.
 */
const usualName = `${productName(release).replaceAll(' ', '-')}-${release.version}-${process.arch}.AppImage`
const target = values.out ? given(values.out) : join(PACKAGED_FOLDER, usualName)
await mkdir(PACKAGED_FOLDER, { recursive: true })
// Removed when the script ends, also after an error. It lies in the folder that `packApplication`
// leaves out, so the archive does not take in itself.
await using workplace = await mkdtempDisposable(join(PACKAGED_FOLDER, 'unfinished-'))
const archive = join(workplace.path, 'application')
console.log('Packing…')
await packApplication(archive, {
  level: Number(values.level),
  forProduction: config.enabled && config.profile === 'production',
})
await writePackagedFile(target, archive, release)
console.log(target)
