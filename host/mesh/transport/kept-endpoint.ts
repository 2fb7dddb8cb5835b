import { randomInt } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { readFile, writeFile } from 'node:fs/promises'
import { CodedError, hasErrorCode } from '../../core/coded-error.ts'
import { writeFileAtomic } from '../../core/files/atomic-file.ts'
import { nonEmptyString, plainObject } from '../../core/loose-values.ts'
import { restrictSecretFileMode } from '../../membership/device-identity.ts'

const DYNAMIC_PORTS = { first: 49_152, end: 65_536 }
const FRESH_ATTEMPTS = 3

/** The key that fixes a device's endpoint id in one workspace. A damaged file is never replaced. */
export async function loadTransportSecretKey(
  path: string | undefined,
  generate: () => number[],
): Promise<number[]> {
  if (!path) return generate()
  const invalid = (problem: string, cause?: unknown) =>
    new CodedError(
      'TRANSPORT_SECRET_INVALID',
      `Sync transport secret ${problem}; preserve it and repair the workspace data: ${path}`,
      { cause },
    )

  let stored: unknown
  try {
    stored = JSON.parse(readFileSync(path, 'utf8'))
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return storeSecretKey(path, generate())
    // The parser's message would quote the key.
    throw error instanceof SyntaxError ? invalid('is not valid JSON') : invalid('is unreadable', error)
  }
  const secretKey = nonEmptyString(plainObject(plainObject(stored).iroh).secretKey)
  if (!secretKey) throw invalid('has no Iroh secret key')
  restrictSecretFileMode(path)
  return [...Buffer.from(secretKey, 'base64url')]
}

async function storeSecretKey(path: string, key: number[]): Promise<number[]> {
  const iroh = {
    version: 1,
    secretKey: Buffer.from(key).toString('base64url'),
    createdAt: new Date().toISOString(),
  }
  await writeFileAtomic(path, `${JSON.stringify({ version: 1, iroh }, null, 2)}\n`)
  return key
}

/**
 * Binds to the port that `file` names, or else to a new one, which it notes there. After a kill, a peer's Iroh dials
 * the port that it knew for a minute or more, whatever it is told. One fixed port would not do: a closed endpoint
 * keeps its socket until it is garbage-collected.
 */
export async function bindToRememberedPort<T>(
  file: string,
  bind: (addresses: string[]) => Promise<T>,
): Promise<T> {
  // The file is only a hint: without it, peers take longer to come back.
  const remembered = Number(await readFile(file, 'utf8').catch(() => ''))
  const fresh = Array.from({ length: FRESH_ATTEMPTS }, () =>
    randomInt(DYNAMIC_PORTS.first, DYNAMIC_PORTS.end),
  )
  for (const port of remembered ? [remembered, ...fresh] : fresh) {
    const bound = await bind([`0.0.0.0:${port}`, `[::]:${port}`])
      .catch(() => bind([`0.0.0.0:${port}`]))
      .catch(() => null)
    if (!bound) continue
    if (port !== remembered) await writeFile(file, String(port)).catch(() => {})
    return bound
  }
  return bind([])
}
