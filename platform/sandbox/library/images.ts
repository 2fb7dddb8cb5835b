/*
 * Looks up images in the library's cache; nothing here fetches one. A reference leads to its
 * record, and the record's digest to the folder with the layers. `storedImage` takes both steps,
 * so a record whose layers are gone counts as not cached, just like a missing record.
 */
import { createHash } from 'node:crypto'
import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { Images } from '../sandbox.ts'
import { homeFolder, readRecord } from './home.ts'
import { SandboxError } from './sandbox-error.ts'

export interface StoredImage {
  reference: string
  digest: string
  /** What the image itself gives to every process. */
  env: Record<string, string>
}

export const Image: Images = {
  async inspect(reference) {
    return { manifestDigest: (await storedImage(reference)).digest }
  },
}

export async function storedImage(reference: string): Promise<StoredImage> {
  // Hashed, because a reference can hold slashes and colons that don't fit in a file name.
  const file = `${createHash('sha256').update(reference).digest('hex')}.json`
  const record = await readRecord<StoredImage>(join(homeFolder('cache'), 'references', file))
  if (!record) throw new SandboxError(`image not cached: ${reference}`, 'image')
  await systemFolder(record.digest)
  return record
}

/** The folder with the image's layers. */
export async function systemFolder(digest: string): Promise<string> {
  // The digest `sha256:ab12` leads to `images/ab12/system`.
  const folder = join(homeFolder('cache'), 'images', digest.replace('sha256:', ''), 'system')
  const found = await stat(folder).catch(() => null)
  if (!found) throw new SandboxError(`image not cached: ${digest}`, 'image')
  return folder
}
