/*
 * Makes and opens the header that carries an archive's data key. A random data key is encrypted
 * with AES-256-GCM under a wrapping key that scrypt derives from the password, so opening an
 * archive takes the password and the salt and costs stored in its header. `createArchiveHeader`
 * writes those and `unlockArchiveHeader` checks each one before it spends time on scrypt. Both
 * hand the data key to the caller, who has to dispose it; the password copy and the wrapping key
 * are wiped here.
 */
import { createCipheriv, createDecipheriv, randomBytes, scrypt } from 'node:crypto'
import { ensureKnown, recoveryFailure } from '../recovery-failures.ts'
import { ensure, readInteger, readObject } from '../stored-values.ts'
import { NOT_A_RECORD, TAG_BYTES } from './archive-format.ts'

export const CIPHER = 'aes-256-gcm'

const MIB = 1024 * 1024
const KEY_BYTES = 32
const SALT_BYTES = 16
const IV_BYTES = 12
const MAX_PASSWORD_BYTES = 1024
/**
 * Authenticated with the wrapped key but not stored in the header. Changing a byte of it would
 * make existing archives fail as if the password were wrong.
 */
const KEY_WRAP_LABEL = Buffer.from('quorlin-recovery/key-wrap/v1')
const FORMAT = { format: 'quorlin-recovery', version: 1 } as const
const FRAMING = { compression: 'gzip', framing: 'records-v1' } as const

interface ScryptCost {
  N: number
  r: number
  p: number
  maxmem: number
}

/**
 * The table takes 128 * N * r bytes, here 128 * 32,768 * 8 = 32 MiB, half of `maxmem`. New values
 * must stay within the bounds of `parseArchiveKdf`, or new archives could not be opened.
 */
const WRITTEN_COST: ScryptCost = { N: 32_768, r: 8, p: 1, maxmem: 64 * MIB }

export interface RecoveryArchiveHeader {
  format: typeof FORMAT.format
  version: typeof FORMAT.version
  kdf: ScryptCost & { name: 'scrypt'; salt: string }
  keyWrap: { algorithm: typeof CIPHER; iv: string; tag: string; ciphertext: string }
  payload: typeof FRAMING & { algorithm: typeof CIPHER; iv: string }
}

/** Key material that is overwritten at the end of its `using` scope. */
export type Secret = Buffer & Disposable

/**
 * The disposer is attached to the given buffer itself, not to a copy, so disposing wipes the
 * memory that was passed in.
 */
function secret(bytes: Buffer): Secret {
  return Object.assign(bytes, { [Symbol.dispose]: () => void bytes.fill(0) })
}

const encode = (bytes: Buffer) => bytes.toString('base64url')

/**
 * Node skips characters that are not base64url instead of throwing, so the length check is what
 * refuses damaged text. A value that is not a string becomes zero bytes and fails the same check.
 */
function decode(value: unknown, length: number, message: string): Buffer {
  const bytes = Buffer.from(typeof value === 'string' ? value : '', 'base64url')
  ensure(bytes.length === length, message)
  return bytes
}

export function assertArchivePassword(password: string): void {
  // Counted in bytes, not characters: 513 times "ä" is 1026 bytes and too long.
  const length = Buffer.byteLength(password)
  if (length >= 1 && length <= MAX_PASSWORD_BYTES) return
  throw recoveryFailure('RECOVERY_PASSWORD_INVALID', 'Recovery password must contain 1-1024 UTF-8 bytes')
}

async function deriveKey(password: string, salt: Buffer, { N, r, p, maxmem }: ScryptCost): Promise<Secret> {
  assertArchivePassword(password)
  using bytes = secret(Buffer.from(password))
  const derived = Promise.withResolvers<Buffer>()
  // OpenSSL counts its few working blocks beside the table, so a table of exactly `maxmem` bytes would be refused.
  scrypt(bytes, salt, KEY_BYTES, { N, r, p, maxmem: maxmem + MIB }, (error, key) =>
    error ? derived.reject(error) : derived.resolve(key),
  )
  return secret(await derived.promise)
}

/** A header with a new data key, wrapped under the password. */
export async function createArchiveHeader(password: string) {
  const [salt, wrapIv, payloadIv] = [randomBytes(SALT_BYTES), randomBytes(IV_BYTES), randomBytes(IV_BYTES)]
  using wrappingKey = await deriveKey(password, salt, WRITTEN_COST)
  // Held without `using`, which would zero the buffer on return, before the caller could use it.
  const dataKey = secret(randomBytes(KEY_BYTES))
  const wrap = createCipheriv(CIPHER, wrappingKey, wrapIv).setAAD(KEY_WRAP_LABEL)
  // Has to come before the header object, because `getAuthTag` works only after `final`.
  const ciphertext = encode(Buffer.concat([wrap.update(dataKey), wrap.final()]))
  const header: RecoveryArchiveHeader = {
    ...FORMAT,
    kdf: { name: 'scrypt', ...WRITTEN_COST, salt: encode(salt) },
    keyWrap: { algorithm: CIPHER, iv: encode(wrapIv), tag: encode(wrap.getAuthTag()), ciphertext },
    payload: { algorithm: CIPHER, iv: encode(payloadIv), ...FRAMING },
  }
  return { header, dataKey, payloadIv }
}

/** Bounds what a stranger's header can make this computer spend. */
function parseArchiveKdf(kdf: Record<string, unknown>): ScryptCost {
  ensureKnown(kdf.name, 'scrypt', 'Recovery archive password KDF is unsupported')
  const readCost = (value: unknown, message: string, min: number, max: number) => {
    const cost = readInteger(value, message, min)
    // Too high a cost is reported as needing an update, since a newer writer may have chosen it.
    if (cost > max) throw recoveryFailure('RECOVERY_NEEDS_UPDATE', message)
    return cost
  }
  const badN = 'Recovery scrypt N is invalid'
  const N = readCost(kdf.N, badN, 16_384, 131_072)
  // A power of two shares no bit with the number below it: 32,768 & 32,767 is 0, but 32,769 &
  // 32,768 is not.
  ensure((N & (N - 1)) === 0, badN)
  const r = readCost(kdf.r, 'Recovery scrypt r is invalid', 1, 16)
  const p = readCost(kdf.p, 'Recovery scrypt p is invalid', 1, 4)
  return { N, r, p, maxmem: readCost(kdf.maxmem, 'Recovery scrypt memory is invalid', 32 * MIB, 256 * MIB) }
}

/**
 * A failed tag looks the same for both causes, so the message names both.
 */
function wrongPassword(cause: unknown): Error {
  const message = 'Recovery password is incorrect or the archive key wrapper was changed'
  return recoveryFailure('RECOVERY_PASSWORD_WRONG', message, cause)
}

function unwrapArchiveKey(value: unknown, wrappingKey: Buffer): Secret {
  const keyWrap = readObject(value, NOT_A_RECORD)
  ensureKnown(keyWrap.algorithm, CIPHER, 'Recovery archive key wrapper is unsupported')
  const iv = decode(keyWrap.iv, IV_BYTES, 'Recovery key-wrap IV is invalid')
  const tag = decode(keyWrap.tag, TAG_BYTES, 'Recovery key-wrap tag is invalid')
  const ciphertext = decode(keyWrap.ciphertext, KEY_BYTES, 'Recovery wrapped key is invalid')
  const unwrap = createDecipheriv(CIPHER, wrappingKey, iv).setAAD(KEY_WRAP_LABEL).setAuthTag(tag)
  // GCM gives out plaintext before the tag is checked. Until `final` succeeds this may be garbage,
  // so it is wiped on failure.
  const dataKey = secret(unwrap.update(ciphertext))
  try {
    unwrap.final()
  } catch (error) {
    dataKey.fill(0)
    throw wrongPassword(error)
  }
  return dataKey
}

export async function unlockArchiveHeader(value: unknown, password: string) {
  const header = readObject(value, NOT_A_RECORD)
  const unsupported = 'Recovery archive version is unsupported'
  // Before all else, which a newer version may have changed.
  for (const [name, known] of Object.entries(FORMAT)) ensureKnown(header[name], known, unsupported)
  const payload = readObject(header.payload, NOT_A_RECORD)
  const terms = { algorithm: CIPHER, ...FRAMING }
  for (const [name, known] of Object.entries(terms)) ensureKnown(payload[name], known, unsupported)
  const kdf = readObject(header.kdf, NOT_A_RECORD)
  const cost = parseArchiveKdf(kdf)
  const salt = decode(kdf.salt, SALT_BYTES, 'Recovery scrypt salt is invalid')
  const payloadIv = decode(payload.iv, IV_BYTES, 'Recovery payload IV is invalid')
  // `deriveKey` checks this too, but there the `catch` below would turn an invalid password into a
  // wrong one.
  assertArchivePassword(password)
  using wrappingKey = await deriveKey(password, salt, cost).catch((error) => {
    // Parameters that are each within bounds may not fit together; no writer chose those.
    throw wrongPassword(error)
  })
  return { dataKey: unwrapArchiveKey(header.keyWrap, wrappingKey), payloadIv }
}
