/*
 * Turns an app's UUID, optional volume sizes and two volume kinds into one frozen description of
 * its guest: mounts, volume names, size limits and environment. The checks of id, sizes and kinds
 * all come before the first volume is built, so bad input throws and never yields a partial
 * layout. The checked sizes are shared by the workspace, the volumes and the temporary folder, and
 * the lower-cased id goes into each volume name. The layout carries only its own environment; the
 * base environment is a separate export and is not merged in here.
 */
import { UUID_PATTERN } from '../../workspaces/paths.ts'

export const GUEST_WORKSPACE = '/workspace'
export const GUEST_STATE = '/state'
export const GUEST_APP_SYNC = '/opt/quorlin/app-sync'
/** Installed packages, as archives, that a new app unpacks in place of an installation. */
export const GUEST_PACKAGES = '/opt/quorlin/packages'
/** The app listens on every address of its guest; from outside only its published port is reached. */
export const GUEST_BIND_HOST = '0.0.0.0'
/** The search path without the folders that an app can write to. */
export const GUEST_SYSTEM_PATH = '/usr/local/sbin:/usr/local/bin:/usr/sbin:/usr/bin:/sbin:/bin'

const GUEST_HOME = '/home/quorlin'
const GUEST_CACHE = '/cache'

/**
 * Sizes in MiB. The keys also define VolumeSizes and drive the size checks below, so a new entry
 * becomes a size that callers can override, and the quota bounds then need an entry for it too.
 */
export const DEFAULT_VOLUME_MIB = {
  workspace: 1024,
  dependencies: 4096,
  state: 2048,
  home: 1024,
  cache: 2048,
  tmp: 512,
}

export type VolumeSizes = typeof DEFAULT_VOLUME_MIB
/**
 * Leaves out workspace and tmp: they have sizes as well, but the layout describes them as mounts
 * of their own, without a volume name.
 */
export type VolumeKey = 'dependencies' | 'state' | 'home' | 'cache'
export type VolumeKind = 'directory' | 'disk'

interface GuestMount {
  readonly guestPath: string
  readonly nosuid: true
  readonly nodev: true
}

export interface GuestBind extends GuestMount {
  readonly readonly: boolean
  readonly noexec: boolean
  readonly hostPermissions: 'private'
}

/**
 * The kind decides which size field exists: sizeMib for a disk, quotaMib for a directory. Code
 * that reads the size has to check the kind first.
 */
export type GuestVolume = GuestMount & { readonly key: VolumeKey; readonly name: string } & (
    | { readonly kind: 'directory'; readonly quotaMib: number }
    | { readonly kind: 'disk'; readonly sizeMib: number }
  )

export interface GuestLayout {
  readonly instanceId: string
  readonly workspace: GuestBind & { readonly quotaMib: number }
  readonly platform: { readonly appSync: GuestBind; readonly packages: GuestBind }
  readonly volumes: readonly GuestVolume[]
  readonly tmp: GuestMount & { readonly sizeMib: number }
  /**
   * The same names as in volumes, keyed for direct lookup; both come from one list, so they cannot
   * differ.
   */
  readonly names: Readonly<Record<VolumeKey, string>>
  readonly environment: Readonly<Record<string, string>>
}

/** The environment that every guest process has, whoever starts it. */
export const guestBaseEnv: Readonly<Record<string, string>> = Object.freeze({
  USER: 'quorlin',
  LOGNAME: 'quorlin',
  SHELL: '/bin/bash',
  PNPM_HOME: `${GUEST_HOME}/.local/share/pnpm`,
  APP_ROOT: GUEST_WORKSPACE,
  APP_DATA_DIR: GUEST_STATE,
  QUORLIN_APP_ROOT: GUEST_WORKSPACE,
  QUORLIN_APP_DATA_DIR: GUEST_STATE,
})

/**
 * In PATH the app's own node_modules/.bin comes first, so a tool that the app installs wins over a
 * system tool of the same name. The pnpm folder repeats PNPM_HOME from the base environment, and
 * the two have to change together.
 */
const layoutEnvironment: Readonly<Record<string, string>> = Object.freeze({
  HOME: GUEST_HOME,
  XDG_CACHE_HOME: GUEST_CACHE,
  npm_config_cache: `${GUEST_CACHE}/npm`,
  PIP_CACHE_DIR: `${GUEST_CACHE}/pip`,
  TMPDIR: '/tmp',
  TMP: '/tmp',
  TEMP: '/tmp',
  QUORLIN_APP_SYNC_RUNTIME_ROOT: GUEST_APP_SYNC,
  PATH: [
    `${GUEST_WORKSPACE}/node_modules/.bin`,
    `${GUEST_HOME}/.local/bin`,
    `${GUEST_HOME}/.local/share/pnpm`,
    GUEST_SYSTEM_PATH,
  ].join(':'),
})

/**
 * Checks at run time what the type promises only to the compiler: without it, any other string
 * would quietly become a directory volume, since only 'disk' is compared later.
 */
function requireKind(kind: string, label: string): VolumeKind {
  if (kind === 'directory' || kind === 'disk') return kind
  throw new Error(`${label} must be directory or disk`)
}

/** What one app's guest looks like from inside; the same on every computer but for the kinds of volumes. */
export function createGuestLayout(
  instanceId: string,
  {
    volumesMib = {},
    dependencyKind = 'directory',
    cacheKind = 'directory',
  }: { volumesMib?: Partial<VolumeSizes>; dependencyKind?: VolumeKind; cacheKind?: VolumeKind } = {},
): GuestLayout {
  // Lower-cased before the check and before naming, so that two spellings of one UUID lead to the
  // same volumes.
  const id = instanceId.toLowerCase()
  if (!UUID_PATTERN.test(id)) throw new Error('Guest layout requires an opaque instance UUID')
  const sizes = { ...DEFAULT_VOLUME_MIB }
  for (const key of Object.keys(sizes) as (keyof VolumeSizes)[]) {
    // Only a missing or null size falls back to the default. A zero is kept and then refused by
    // the range check, which accepts 64 and 65536 themselves.
    const size = volumesMib[key] ?? sizes[key]
    if (!Number.isInteger(size) || size < 64 || size > 65536) throw new Error(`${key} must be 64-65536 MiB`)
    sizes[key] = size
  }

  // Builds one frozen volume from the sizes checked above. The label, not the key, goes into the
  // name: a dependencies disk ends in "-deps-disk-v1", a dependencies directory in "-deps".
  const volume = (key: VolumeKey, label: string, guestPath: string, kind: VolumeKind): GuestVolume => {
    const common = { key, guestPath, nosuid: true, nodev: true } as const
    const name = `quorlin-${id}-${label}`
    return Object.freeze(
      kind === 'disk'
        ? { ...common, name, kind, sizeMib: sizes[key] }
        : { ...common, name, kind, quotaMib: sizes[key] },
    )
  }
  // A name tells the kind where both exist: a volume never changes from one to the other in place.
  const byKind = (label: string, kind: VolumeKind) => (kind === 'disk' ? `${label}-disk-v1` : label)
  const dependencies = requireKind(dependencyKind, 'dependencyKind')
  const cache = requireKind(cacheKind, 'cacheKind')
  // State is a disk and home a directory whatever the caller asks; only the other two vary. The
  // dependencies path lies inside the workspace, so it is a mount within a mount.
  const volumes = [
    volume('dependencies', byKind('deps', dependencies), `${GUEST_WORKSPACE}/node_modules`, dependencies),
    volume('state', 'state', GUEST_STATE, 'disk'),
    volume('home', 'home', GUEST_HOME, 'directory'),
    volume('cache', byKind('cache', cache), GUEST_CACHE, cache),
  ]
  const bind = { nosuid: true, nodev: true, hostPermissions: 'private' } as const
  const platformBind = (guestPath: string) =>
    Object.freeze({ ...bind, guestPath, readonly: true, noexec: true })
  // Object.freeze reaches one level only, which is why each nested object and the list are frozen
  // separately.
  return Object.freeze({
    instanceId: id,
    workspace: Object.freeze({
      ...bind,
      guestPath: GUEST_WORKSPACE,
      readonly: false,
      noexec: false,
      quotaMib: sizes.workspace,
    }),
    platform: Object.freeze({
      appSync: platformBind(GUEST_APP_SYNC),
      packages: platformBind(GUEST_PACKAGES),
    }),
    volumes: Object.freeze(volumes),
    tmp: Object.freeze({ guestPath: '/tmp', nosuid: true, nodev: true, sizeMib: sizes.tmp }),
    names: Object.freeze(
      Object.fromEntries(volumes.map(({ key, name }) => [key, name])) as Record<VolumeKey, string>,
    ),
    environment: layoutEnvironment,
  })
}
