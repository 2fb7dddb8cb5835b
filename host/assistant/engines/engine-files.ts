import { readFileSync } from 'node:fs'
import { userError } from '../../core/coded-error.ts'
import type { Engine, EngineRelease } from './engine.ts'

export interface Device {
  platform: NodeJS.Platform
  arch: string
  musl: boolean
}

let device: Device | undefined

export function thisDevice(): Device {
  const { platform, arch } = process
  device ??= { platform, arch, musl: platform === 'linux' && !runsOnGlibc() }
  return device
}

// Node's diagnostic report would tell as well, but holds the event loop while it is gathered.
function runsOnGlibc(): boolean {
  return /\/(?:libc\.so\.6|libc-[\d.]+\.so)\b/.test(readFileSync('/proc/self/maps', 'utf8'))
}

export function engineTarget({ separateMusl }: EngineRelease, { platform, arch, musl }: Device): string {
  return `${platform}-${arch}${separateMusl && musl ? '-musl' : ''}`
}

/** The file names of an engine and its helpers on a platform. */
export function engineFiles({ file, helpers }: EngineRelease, { platform }: Device) {
  const named = (name: string) => (platform === 'win32' ? `${name}.exe` : name)
  return { engine: named(file), helpers: helpers.map(named) }
}

/** What is fetched for a device, and the files in it. */
export function engineDownload({ name, release }: Pick<Engine, 'name' | 'release'>, on: Device) {
  const target = engineTarget(release, on)
  const found = release.packages[target]
  if (!found) throw userError('CLI_INSTALL_UNAVAILABLE', `No qualified ${name} download for ${target}.`)
  return { ...found, ...engineFiles(release, on), version: release.version, target }
}

export type EngineDownload = ReturnType<typeof engineDownload>
