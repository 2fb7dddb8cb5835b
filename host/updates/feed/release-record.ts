/*
 * Checks a parsed release record against this build's config and, where given, the running app and
 * system versions. `validateReleaseRecord` goes from the outer record to the embedded update info,
 * then to its artifacts and the legacy file fields. The first rule broken throws, so a record is
 * accepted whole or not at all. The order matters, because later steps rely on types and
 * equalities that earlier ones have established.
 */
import coerce from 'semver/functions/coerce.js'
import lt from 'semver/functions/lt.js'
import prerelease from 'semver/functions/prerelease.js'
import valid from 'semver/functions/valid.js'
import type { ArtifactHash } from './artifact-hash.ts'
import {
  check,
  type Fields,
  hasOnly,
  isAbsent,
  isInteger,
  isList,
  matches,
  requireUpdateRecord,
} from './update-checks.ts'
import { approvedArtifactUrl, type EnabledUpdates } from './update-config.ts'
import { installationExtension, UPDATE_TARGETS, type UpdateTarget, WINDOWS_11 } from './update-targets.ts'

const MAX_ARTIFACT_BYTES = 20 * 1024 ** 3
/**
 * A field outside this list makes the whole record invalid. An installation with a shorter list
 * therefore refuses a release that carries a new field.
 */
const INFO_FIELDS = [
  'version',
  'minimumSystemVersion',
  'files',
  'releaseName',
  'releaseDate',
  'releaseNotes',
  'stagingPercentage',
  'path',
  'sha512',
]
const ARTIFACT_FIELDS = ['url', 'sha512', 'size', 'blockMapSize', 'isAdminRightsRequired']

export interface Artifact extends ArtifactHash {
  url: string
}

export interface UpdateInfo {
  version: string
  minimumSystemVersion: string
  files: Artifact[]
  releaseDate?: string | null
  releaseNotes?: string | null
  stagingPercentage?: number | null
}

export interface UpdateReleaseRecord extends UpdateTarget {
  schema: 1
  product: 'quorlin'
  version: string
  minimumOS: string
  updateInfo: UpdateInfo
}

/** What a release is held against. A check whose value is absent is skipped. */
export interface RunningVersions {
  currentVersion?: string
  osVersion?: string
}

/** `semver` alone would also take a leading "v" and white space. */
export const isVersion = (value: unknown): value is string =>
  matches(value, /^\d\S*$/) && valid(value) !== null

const isOptionalText = (value: unknown, limit: number) =>
  isAbsent(value) || (typeof value === 'string' && value.length <= limit)

function checkVersion(record: Fields, config: EnabledUpdates, currentVersion?: string): void {
  const { schema, product, platform, arch, channel, version } = record
  // A correctly formed release for another platform, architecture or channel is refused as well.
  const isForThisBuild = platform === config.platform && arch === config.arch && channel === config.channel
  check(
    schema === 1 && product === 'quorlin' && isForThisBuild && isVersion(version),
    'Update release target/version mismatch',
  )
  check(channel !== 'stable' || !prerelease(version), 'Prerelease in stable channel')
  // Only a lower version is a downgrade. With 1.4.0 running, a record for 1.4.0 passes and one for
  // 1.3.9 is rejected.
  check(!currentVersion || !lt(version, currentVersion), 'Application downgrade rejected')
}

/**
 * Takes `platform` from the record, which `checkVersion` has already matched to the config.
 */
function checkSystem({ minimumOS, platform }: Fields, osVersion?: string): void {
  check(matches(minimumOS, /^\d+\.\d+\.\d+$/) && valid(minimumOS), 'Invalid minimum OS')
  if (osVersion) {
    // System releases are often not plain semver: `coerce` makes 6.8.0 of "6.8.0-45-generic". If
    // it finds no number at all, the update is refused.
    const running = coerce(osVersion)
    check(running, 'Unknown OS version')
    check(!lt(running, minimumOS), 'Update requires a newer operating system')
  }
  // Holds the release itself to the Windows 11 minimum, whether or not the running version is
  // known.
  check(platform !== 'win32' || !lt(minimumOS, WINDOWS_11), 'Windows updates require Windows 11 or newer')
}

function checkDescription(info: Fields): void {
  const { releaseName, releaseDate, releaseNotes, stagingPercentage } = info
  check(isOptionalText(releaseName, 200), 'Invalid release name')
  check(
    isAbsent(releaseDate) || (typeof releaseDate === 'string' && !Number.isNaN(Date.parse(releaseDate))),
    'Invalid release date',
  )
  check(hasOnly(info, INFO_FIELDS), 'Unexpected update metadata field')
  check(isOptionalText(releaseNotes, 50_000), 'Invalid release notes')
  check(isAbsent(stagingPercentage) || isInteger(stagingPercentage, 0, 100), 'Invalid rollout percentage')
}

function artifactUrl(entry: Fields, config: EnabledUpdates): URL {
  const { url, sha512, size, blockMapSize, isAdminRightsRequired } = entry
  // The 64 bytes of a SHA-512 hash make 86 base64 characters and two equals signs. These checks
  // come first because the blockmap limit below needs `size` to be a number.
  check(
    typeof url === 'string' &&
      matches(sha512, /^[A-Za-z0-9+/]{86}==$/) &&
      isInteger(size, 1, MAX_ARTIFACT_BYTES),
    'Invalid artifact hash/size',
  )
  check(hasOnly(entry, ARTIFACT_FIELDS), 'Unexpected artifact field')
  check(isAbsent(blockMapSize) || isInteger(blockMapSize, 1, size - 1), 'Invalid blockmap size')
  check(
    isAbsent(isAdminRightsRequired) || typeof isAdminRightsRequired === 'boolean',
    'Invalid installer permission metadata',
  )
  return approvedArtifactUrl(url, config)
}

/**
 * Applies `artifactUrl` to each entry, then the rules that concern the list as a whole: no query,
 * a file extension known for the platform, no URL twice, and one file to install.
 */
function checkArtifacts(files: unknown[], config: EnabledUpdates): void {
  const { extensions } = UPDATE_TARGETS[config.platform]
  const urls = new Set<string>()
  let installable = 0
  for (const entry of files) {
    // `href` is the normalised form, so two spellings of one URL count as a duplicate.
    const { href, search, pathname } = artifactUrl(requireUpdateRecord(entry), config)
    check(
      !search && extensions.some((extension) => pathname.endsWith(extension)) && !urls.has(href),
      'Invalid artifact name',
    )
    urls.add(href)
    // A platform may allow several extensions, but only the one this installation uses counts
    // here.
    if (pathname.endsWith(installationExtension(config))) installable++
  }
  check(installable === 1, 'Release must select exactly one installation artifact')
}

/** Older updaters read a single file from `path` and `sha512`; it must be one of the listed ones. */
function checkLegacyFile({ path, sha512 }: Fields, files: Artifact[]): void {
  check(isAbsent(sha512) || typeof sha512 === 'string', 'Invalid legacy artifact hash')
  // Without a `path`, the legacy hash is not compared with anything. With one, both must match the
  // same entry.
  check(
    isAbsent(path) || files.some((file) => file.url === path && file.sha512 === sha512),
    'Legacy metadata mismatch',
  )
}

export function validateReleaseRecord(
  value: unknown,
  config: EnabledUpdates,
  { currentVersion, osVersion }: RunningVersions = {},
): UpdateReleaseRecord {
  const record = requireUpdateRecord(value)
  checkVersion(record, config, currentVersion)
  checkSystem(record, osVersion)
  const info = requireUpdateRecord(record.updateInfo, 'Invalid embedded update metadata')
  // Version and minimum system are stated twice, and both copies must agree, since only the outer
  // ones went through the checks above.
  const agrees = info.version === record.version && info.minimumSystemVersion === record.minimumOS
  check(agrees && isList(info.files, 8) && isAbsent(info.packages), 'Invalid embedded update metadata')
  checkDescription(info)
  checkArtifacts(info.files, config)
  // The cast holds only after `checkArtifacts` has gone through the entries.
  checkLegacyFile(info, info.files as Artifact[])
  // Returns the object it was given, not a copy, so changing `value` later would change the
  // validated record.
  return value as UpdateReleaseRecord
}
