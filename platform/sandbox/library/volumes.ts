import { existsSync } from 'node:fs'
import { mkdir, readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { Labels, VolumeRecord, Volumes } from '../sandbox.ts'
import { runHelper } from './helper.ts'
import { checkedName, homeFolder, readRecord, writeRecord } from './home.ts'
import { SandboxError } from './sandbox-error.ts'

interface StoredVolume {
  kind: 'disk' | 'directory'
  sizeMib: number
  labels: Labels
  /** A disk image can't grow beyond its size; a plain folder has to be measured. */
  storage: 'image' | 'folder'
}

const RECORD = 'volume.json'

export function volumeFolder(name: string): string {
  return join(homeFolder('volumes'), checkedName(name))
}

export async function storedVolume(name: string): Promise<StoredVolume> {
  const stored = await readRecord<StoredVolume>(join(volumeFolder(name), RECORD))
  if (!stored) throw new SandboxError(`There is no volume ${name}`, 'volumeNotFound')
  return stored
}

function describe(name: string, { kind, sizeMib, labels }: StoredVolume): VolumeRecord {
  const isDisk = kind === 'disk'
  return {
    name,
    kind,
    labels,
    quotaMib: isDisk ? null : sizeMib,
    capacityBytes: isDisk ? sizeMib * 1024 * 1024 : null,
    diskFormat: isDisk ? 'raw' : null,
    filesystem: isDisk ? 'ext4' : null,
  }
}

export const Volume: Volumes = {
  async list() {
    const names = await readdir(homeFolder('volumes')).catch(() => [])
    const found = await Promise.all(
      names.map(async (name) => {
        const stored = await readRecord<StoredVolume>(join(homeFolder('volumes'), name, RECORD))
        return stored && describe(name, stored)
      }),
    )
    return found.filter((volume) => volume !== null)
  },

  async get(name) {
    return describe(name, await storedVolume(name))
  },

  async create(options) {
    const folder = volumeFolder(options.name)
    await mkdir(homeFolder('volumes'), { recursive: true, mode: 0o700 })
    // A creation that was killed leaves a folder without a record.
    if (!existsSync(join(folder, RECORD))) await rm(folder, { recursive: true, force: true })
    await mkdir(folder, { mode: 0o700 })
    const sizeMib = options.kind === 'disk' ? options.sizeMib : options.quotaMib
    // Only root can have the kernel mount an image; through FUSE an install takes many times as long.
    const storage = options.kind === 'disk' || process.getuid?.() === 0 ? 'image' : 'folder'
    try {
      if (storage === 'image') await runHelper('format-disk', join(folder, 'disk.raw'), String(sizeMib))
      else await mkdir(join(folder, 'files'), { mode: 0o755 })
      const record: StoredVolume = { kind: options.kind, sizeMib, labels: options.labels, storage }
      // Without its record the app's data would be lost, so it must survive a power cut.
      await writeRecord(join(folder, RECORD), record, { flush: true })
    } catch (error) {
      await rm(folder, { recursive: true, force: true })
      throw error
    }
    return Volume.get(options.name)
  },

  async remove(name) {
    await storedVolume(name)
    // Other guest users than the app's may own files in it.
    await runHelper('layer', 'remove', volumeFolder(name))
  },
}
