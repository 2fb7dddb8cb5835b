import { randomUUID } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { readFile, rename, writeFile } from 'node:fs/promises'
import { join } from 'node:path'

export type HomeFolder = 'cache' | 'volumes' | 'snapshots' | 'logs' | 'sandboxes'

/** A folder of the library's home, where its configuration puts it. */
export function homeFolder(name: HomeFolder): string {
  const home = process.env.MSB_HOME
  if (!home) throw new Error('MSB_HOME names no home for sandboxes')
  // The configured path for sandboxes is a short one in /tmp, meant for sockets, not for layers of gigabytes.
  if (name === 'sandboxes') return join(home, name)
  const configured = readConfiguredPaths(process.env.MSB_CONFIG_PATH ?? join(home, 'config.json'))[name]
  return typeof configured === 'string' ? configured : join(home, name)
}

function readConfiguredPaths(path: string): Record<string, unknown> {
  try {
    return JSON.parse(readFileSync(path, 'utf8')).paths ?? {}
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return {}
    throw error
  }
}

/** A name becomes a folder, so it must be one. */
export function checkedName(name: string): string {
  if (!/^[A-Za-z0-9][A-Za-z0-9._-]{0,127}$/.test(name)) throw new Error(`"${name}" is no valid name`)
  return name
}

/** Null when there is none, or only the empty file that a power cut leaves of a new one. */
export async function readRecord<Record>(path: string): Promise<Record | null> {
  try {
    const text = await readFile(path, 'utf8')
    return text === '' ? null : (JSON.parse(text) as Record)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null
    throw error
  }
}

export async function writeRecord(path: string, record: object, { flush = false } = {}): Promise<void> {
  const staged = `${path}.${randomUUID()}`
  await writeFile(staged, `${JSON.stringify(record, null, 2)}\n`, { mode: 0o600, flush })
  await rename(staged, path)
}
