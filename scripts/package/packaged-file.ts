/*
 * Writes and reads the single executable file in which a release is handed out. It has three parts
 * in a row: a shell script filled in from `head.sh`, the application's archive, and a small
 * archive of the files that differ between releases. An id computed from both contents goes into
 * the head and into the name of a marker file. `readRelease` gets the release back from a comment
 * line in the head.
 */
import { createHash } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { mkdir, mkdtempDisposable, readFile, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { stringify } from 'yaml'
import { writeFileAtomic } from '../../host/core/files/atomic-file.ts'
import { fileSha256 } from '../../host/core/files/file-digest.ts'
import { isVersion } from '../../host/updates/feed/release-record.ts'
import {
  UPDATE_CONFIG_FILE,
  type UpdateConfiguration,
  validateUpdateConfig,
} from '../../host/updates/feed/update-config.ts'
import { PACKAGED_UPDATER_FILE } from '../../host/updates/installers/choose-installer.ts'
import { CANNOT_RUN_APPS } from '../setup/doctor.mjs'
import { NO_DISPLAY } from '../setup/goals.mjs'
import {
  APPLICATION_PACKAGES,
  FIND_MISSING,
  INSTALL,
  LACKING,
  packageTable,
} from '../setup/system-packages.mjs'
import { packArchive } from './application-archive.ts'

/** All that tells one packaged file of this code from another. */
export interface Release {
  version: string
  config: UpdateConfiguration
}

export const productName = ({ config }: Release) => (config.enabled ? config.productName : 'Quorlin')

export function checkRelease({ version, config }: Release): void {
  if (!isVersion(version)) throw new Error(`${version} is not a version`)
  validateUpdateConfig(config)
  // The head names its sandbox package by this computer's `process.arch`, so a configuration for
  // another one would not match. Without updates there is no target to compare.
  if (config.enabled && (config.platform !== process.platform || config.arch !== process.arch)) {
    throw new Error(`A file for ${config.platform}-${config.arch} must be packed on such a computer`)
  }
}

function resourcesOf(release: Release): Record<string, string> {
  const { version, config } = release
  // Without updates the updater's file is still written, as an empty mapping.
  const resources = {
    'host/release.json': JSON.stringify({ name: productName(release), version }),
    [UPDATE_CONFIG_FILE]: JSON.stringify(config, null, 2),
    [PACKAGED_UPDATER_FILE]: stringify(
      config.enabled ? { url: config.feedUrl, channel: config.channel } : {},
    ),
  }
  // An identity of its own lets the environment point a build at other services. The product never has one.
  if (!config.enabled || config.profile !== 'acceptance') return resources
  return { ...resources, 'quorlin-identity.json': JSON.stringify({ appId: config.appId }) }
}

async function packResources(resources: Record<string, string>): Promise<Buffer> {
  await using folder = await mkdtempDisposable(join(tmpdir(), 'quorlin-resources-'))
  // `writeFile` makes no folders, and `host/release.json` needs this one.
  await mkdir(join(folder.path, 'host'))
  for (const [name, content] of Object.entries(resources)) await writeFile(join(folder.path, name), content)
  const archive = join(folder.path, 'archive')
  // The names are listed one by one, so `archive`, which lies in the same folder, is not packed
  // into itself.
  await packArchive(archive, ['-C', folder.path, ...Object.keys(resources)], 3)
  // Without `await` here, the folder would be removed before the file is read.
  return await readFile(archive)
}

/**
 * Within single quotes a shell takes all but the quote itself literally, so each quote closes the
 * word, adds an escaped one and opens it again: `it's` becomes `'it'\''s'`.
 */
const shellWord = (value: string) => `'${value.replaceAll("'", `'\\''`)}'`

async function headOf(release: Release, id: string): Promise<string> {
  const values: Record<string, string> = {
    RELEASE: JSON.stringify(release),
    ID: id,
    NAME: shellWord(productName(release)),
    FIND_MISSING_PACKAGES: (await readFile(FIND_MISSING, 'utf8')).trimEnd(),
    PACKAGES: packageTable(APPLICATION_PACKAGES.filter(({ onlyToBuild }) => !onlyToBuild)),
    LACKING: shellWord(LACKING),
    INSTALL: shellWord(INSTALL),
    CANNOT_RUN_APPS: shellWord(CANNOT_RUN_APPS),
    NO_DISPLAY: shellWord(NO_DISPLAY),
    SANDBOX: `microsandbox-linux-${process.arch}-gnu`,
  }
  const template = await readFile(join(import.meta.dirname, 'head.sh'), 'utf8')
  const head = template.replace(/@([A-Z_]+)@/g, (placeholder, name) => values[name] ?? placeholder)
  return head.replace('@FIRST_PACKED_LINE@', String(head.split('\n').length))
}

/** Joins the head, the archive of `packApplication` and the release's own resources into one executable file. */
export async function writePackagedFile(
  target: string,
  applicationArchive: string,
  release: Release,
): Promise<void> {
  checkRelease(release)
  const resources = resourcesOf(release)
  // The resources include the version and the update configuration, so a change in either gives
  // another id even when the application is the same.
  const contents = JSON.stringify([await fileSha256(applicationArchive), resources])
  const id = createHash('sha256').update(contents).digest('hex').slice(0, 16)
  // The pieces are made as they are written, so the application's archive passes through in parts
  // of 1 MiB and is never held whole.
  async function* pieces() {
    yield await headOf(release, id)
    yield* createReadStream(applicationArchive, { highWaterMark: 1024 * 1024 })
    // The marker joins only here, since the id is computed from `resources` and cannot cover its
    // own name.
    yield await packResources({ ...resources, [`.id-${id}`]: '' })
  }
  await writeFileAtomic(target, pieces(), { mode: 0o755 })
}

/** Reads the note in a packaged file's head, without running it. */
export async function readRelease(packagedFile: string): Promise<Release> {
  // Only the start of the file is read, so the note must lie within about the first 64 KiB.
  // `JSON.stringify` without indentation keeps it on one line.
  const note = /^# release: (.+)$/m.exec(await text(createReadStream(packagedFile, { end: 64 * 1024 })))?.[1]
  if (!note) throw new Error(`${packagedFile} is not a packaged Quorlin`)
  return JSON.parse(note)
}
