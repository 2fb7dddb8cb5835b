/*
 * Loads the transport's secret key from a JSON file, or generates and stores one when that file
 * doesn't exist. Without a path, the key is generated and not stored.
 */
import { readFileSync } from 'node:fs'
import { CodedError, hasErrorCode } from '../../core/coded-error.ts'
import { writeFileAtomic } from '../../core/files/atomic-file.ts'
import { nonEmptyString, plainObject } from '../../core/loose-values.ts'
import { restrictSecretFileMode } from '../../membership/device-identity.ts'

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
    // Only a file that doesn't exist counts as a first use. Any other read error, such as a denied
    // permission, has to throw, because a new key would change the endpoint id.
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
  // Awaited before the key is returned, so that no endpoint starts with a key that couldn't be
  // stored.
  await writeFileAtomic(path, `${JSON.stringify({ version: 1, iroh }, null, 2)}\n`)
  return key
}
