/*
 * Pins the exact npm package of each engine for each kind of device and picks the one that fits.
 * `thisDevice` describes the computer, `cliTarget` turns that into a key such as `linux-x64`, and
 * `selectCliRelease` looks the key up and adds the file names. The digests belong to one version
 * each, so a version and all digests of its provider have to change together. A device without an
 * entry gets an error, not a near match.
 */
import { readFileSync } from 'node:fs'
import { userError } from '../../core/coded-error.ts'
import { ENGINES, PINNED_ENGINE_VERSIONS, type ProviderId } from './engine-catalog.ts'

/** The npm package that holds an engine for one kind of device. */
export interface CliPackage {
  /** Name and version, as npm takes them. */
  package: string
  /** The tarball's digest: `npm view <package> dist.integrity`. */
  integrity: string
  /** The folder in the tarball that holds the engine and its helpers. */
  folder: string
  /** The digest of the engine's executable, from `manifest.json` of the Claude agent SDK. */
  binarySha256?: string
}

/**
 * The inner keys are what `cliTarget` returns; an entry under any other spelling is never found.
 */
export type CliReleaseManifest = Record<ProviderId, { version: string; targets: Record<string, CliPackage> }>

export interface Device {
  platform: NodeJS.Platform
  arch: string
  musl: boolean
}

/**
 * Builds one manifest entry. Codex keeps its targets under one package name and tells them apart
 * by a suffix to the version, as in `<version>-linux-x64`. The triple only names the folder inside
 * the tarball.
 */
function codex(target: string, triple: string, integrity: string): [string, CliPackage] {
  const name = `@openai/codex@${PINNED_ENGINE_VERSIONS.codex}-${target}`
  return [target, { package: name, integrity, folder: `package/vendor/${triple}/bin` }]
}

/**
 * Here the target is part of the package name and the version is that of the SDK, not of Claude
 * Code itself. These entries also carry a digest of the executable, which Codex's lack.
 */
function claude(target: string, integrity: string, binarySha256: string): [string, CliPackage] {
  const name = `@anthropic-ai/claude-agent-sdk-${target}@${PINNED_ENGINE_VERSIONS.claudeSdk}`
  return [target, { package: name, integrity, folder: 'package', binarySha256 }]
}

/**
 * Each `version` here must equal the one in `ENGINES`, or `selectCliRelease` refuses every target
 * of that provider. The package names take theirs from `PINNED_ENGINE_VERSIONS`, so an update
 * touches both. Only the `anthropic` list has `-musl` keys. The freeze is shallow: it fixes the
 * two provider entries, not the objects within them.
 */
export const CLI_RELEASE_MANIFEST: CliReleaseManifest = Object.freeze({
  openai: {
    version: '0.163.0',
    targets: Object.fromEntries([
      codex(
        'darwin-arm64',
        'aarch64-apple-darwin',
        'sha512-i7Dzk2a5aGmuGM9aNZgaUVTojZ/4bc5lRfosz++Y7X2BGhDkz+cySgbD+NYS1pOxfm0VEbLi9PZ3pAulI4kchw==',
      ),
      codex(
        'darwin-x64',
        'x86_64-apple-darwin',
        'sha512-Ioj7h+B1ME9ZU1PH1ATfvFV5DiototEpFFaSSbg3kfDifB9djhl5fcJ++g5mpcL/+uVbcnReei+RiSXEx8o+kw==',
      ),
      codex(
        'linux-arm64',
        'aarch64-unknown-linux-musl',
        'sha512-IH2/R+4OarjGvsAf1ll3fdyLwrPgYLl3uzp6u9CyD9sj2Lw+ViDSe3QBZVHdcHJs0eIiZFg6Wprcuy4CRZaUGw==',
      ),
      codex(
        'linux-x64',
        'x86_64-unknown-linux-musl',
        'sha512-uwRaOsrYogLQhcxAM/GoeWrw0QIWEMRo7c9gM8sKAviVkZQHlu9kRLJ5PkufbV+ABGjyZgIwiFdJ0LCJ0N6e8w==',
      ),
      codex(
        'win32-arm64',
        'aarch64-pc-windows-msvc',
        'sha512-QnLn3gR2dExcdTThE/HAo5BrUq0/C8zDGQ0UZL3hNzfqt9ZklT6jGTyt8JhDyNZX4uSB4HhcJtbcOWucZGC0VQ==',
      ),
      codex(
        'win32-x64',
        'x86_64-pc-windows-msvc',
        'sha512-QQGQ/q9dCJ5C5jqhgFrwycpWG3szIyFNThMiKl6hYtu6N/eM3Qd7StesgnCFAfzVED8IkE3N3oH71szzcludqw==',
      ),
    ]),
  },
  anthropic: {
    version: '2.1.304',
    targets: Object.fromEntries([
      claude(
        'darwin-arm64',
        'sha512-DMKedNHwWt1bFOINlYAebabk1ZH4DLvu59GIg6c/GFZjdpLQKn0IOVQzLGo28XJPMRQNVcZ3Hqbv5WeS63kF6w==',
        'b9ac5374839f14abf3f1f45610637c332b5daee5ce0d1634726cef87aab78e6a',
      ),
      claude(
        'darwin-x64',
        'sha512-n/OleF2p7HK4NgvJmmDXkbcOzooVJZfj4IGZKTR0Siljodvk9e0M69TTTJfJK5dph9cczOlqdXlgKeeV4TQ0lA==',
        'f2ae409b46b1bdc1dec7afa12c6a094ff64e7d4ca272ca09f69dd0080c846703',
      ),
      claude(
        'linux-arm64',
        'sha512-xZtsRLVql1xtiAHhAX4l5ssMYN4r9hVW407+uazPajiVCKCvobOuQ2NAB7/QmKcRgiF18uWf1wluHT9gKZ0FJA==',
        'c487117526509ab6d2ee6013e14f181faf68d6d6afe6bb0d4b2b4a9feca5ecb3',
      ),
      claude(
        'linux-x64',
        'sha512-72SZA+TYtrDCXM7j8GNaoUpZrtysxw8FiunRv6C59wJRkhpxzlYLGrjser7vX6ivK+LiBkVU/V3wzEyfJqB4sA==',
        'ea0f135784631619a7a409d07322ecec964f9cc4fd377508ed1ba3f141f27912',
      ),
      claude(
        'linux-arm64-musl',
        'sha512-cV6+7CzCL+m2DdjrQK771vHunGAOz/AKanPUHaEMqQF5riLL3UvK1/TD1VjaseDzQdzeD9F1qJm1aUP1TtyhzA==',
        'd15758462f08940f6d2736cd422e291258b9bcaf09c013b63dcfca6cc69a5316',
      ),
      claude(
        'linux-x64-musl',
        'sha512-cNZvVaVw5ly/sduYj+c2ekrqnpzqUBLsQapvpXhVFy6hjdwXhj8gCNmr5Wta5tlTrNEo0C2kxvfFm+GjD7Tcvg==',
        'e11074c51f730bd91d0cd9568471d828d6552796b5dbcde10e7aaca19f1650c8',
      ),
      claude(
        'win32-x64',
        'sha512-3vzbMxaG//37gbuViXx46B5OKpIaPGxESQgELAqtoxLRR/4iy+ANjSQ1HeuCpLkLSJzesoQ2Ss3U5XSeHeCLCA==',
        '019e5174d5d954585edb1a946fe280e44a973050b4897034adf0e16306f85fdd',
      ),
      claude(
        'win32-arm64',
        'sha512-qzV7j4KP3QAWY5b1oOINNVoZzEFZy+Dbr4MBGoQpY2gycmyqEswhIP7SE0Q2meq8/WoVusLVNQ8irNwT/GRz9A==',
        'ac37b04c19f09bea6638d1b3ca40131566266fc7b599a405efd76cd04df9e9a7',
      ),
    ]),
  },
})

/**
 * Kept for the life of the process, since neither the platform nor the C library changes while it
 * runs.
 */
let device: Device | undefined

export function thisDevice(): Device {
  const { platform, arch } = process
  // `??=` skips its right side once the device is known, so the memory map is read at most once,
  // and only on Linux, where that file exists.
  device ??= { platform, arch, musl: platform === 'linux' && !runsOnGlibc() }
  return device
}

// Node's diagnostic report would tell as well, but holds the event loop while it is gathered.
function runsOnGlibc(): boolean {
  // Looks for glibc among the files mapped into this process. Both `/libc.so.6` and the older
  // style `/libc-2.31.so` match, while musl's loader, such as `/ld-musl-x86_64.so.1`, does not.
  return /\/(?:libc\.so\.6|libc-[\d.]+\.so)\b/.test(readFileSync('/proc/self/maps', 'utf8'))
}

/** Codex's Linux builds are static and serve every C library. */
export function cliTarget(provider: ProviderId, { platform, arch, musl }: Device): string {
  // On x64 Linux with musl this gives `linux-x64-musl` for `anthropic` but `linux-x64` for
  // `openai`. With glibc both get `linux-x64`.
  return `${platform}-${arch}${provider === 'anthropic' && platform === 'linux' && musl ? '-musl' : ''}`
}

/** The file names of an engine and its helpers on a platform. */
export function cliFiles(provider: ProviderId, platform: NodeJS.Platform) {
  // On Windows `tool` becomes `tool.exe`; elsewhere the name stays as it is. Helpers follow the
  // same rule as the engine.
  const named = (name: string) => (platform === 'win32' ? `${name}.exe` : name)
  const { file, helpers } = ENGINES[provider]
  return { engine: named(file), helpers: helpers.map(named) }
}

/**
 * Joins the package record, the file names, the version and the target into one object. `manifest`
 * can be passed in to select from another list, but its version is still held against `ENGINES`.
 */
export function selectCliRelease(provider: ProviderId, device: Device, manifest = CLI_RELEASE_MANIFEST) {
  const { version, targets } = manifest[provider]
  const target = cliTarget(provider, device)
  const record = targets[target]
  // A device that isn't listed, such as `freebsd-x64`, and a manifest whose version differs from
  // the catalog's end in the same error, so nothing is fetched under a version that the app
  // doesn't expect.
  if (!record || version !== ENGINES[provider].version) {
    throw userError(
      'CLI_INSTALL_UNAVAILABLE',
      `No qualified ${ENGINES[provider].name} download for ${target}.`,
    )
  }
  return { ...record, ...cliFiles(provider, device.platform), version, target }
}

/**
 * Derived from the function, so a field added to its result shows up here without a second edit.
 */
export type CliRelease = ReturnType<typeof selectCliRelease>
