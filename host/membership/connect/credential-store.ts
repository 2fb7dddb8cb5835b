/*
 * Stores one device's Connect credential in a JSON file in which the token is sealed by the
 * keyring. `save` seals the token, replaces the file and then goes through `load`, so that what it
 * returns has been read back and unsealed. `load` tells three cases apart: null for no file, a
 * credential with a null token when the seal can't be opened, and an error for an unreadable file
 * or a missing keyring.
 */
import { existsSync, readFileSync, rmSync } from 'node:fs'
import { z } from 'zod'
import type { OsKeyring } from '../../app/os-keyring.ts'
import { CodedError, hasErrorCode } from '../../core/coded-error.ts'
import { writeJsonAtomic } from '../../core/files/json-file.ts'
import { registerSecretValue } from '../../core/redaction.ts'
import { parseConnectResponse } from './connect-records.ts'

export type CredentialKeyring = Pick<OsKeyring, 'available' | 'encryptString' | 'decryptString'>

/**
 * A loose object lets extra keys pass, such as the `savedAt` that `save` writes and this schema
 * doesn't list.
 */
const credentialFile = z.looseObject({
  version: z.literal(1),
  baseUrl: z.string(),
  signingKeyFingerprint: z.string(),
  deviceId: z.string(),
  encryptedAuthToken: z.string(),
})

/** The plain `authToken` exists only in memory. */
export interface ConnectCredential {
  baseUrl: string
  signingKeyFingerprint: string
  deviceId: string
  authToken: string
}

/** Without a token when a keyring sealed it that is gone, as after a reset or a move to another computer. */
export type SavedCredential = Omit<ConnectCredential, 'authToken'> & { authToken: string | null }

/** Keeps the device's bearer token sealed by the keyring, so that a copy of the file is useless elsewhere. */
export class ConnectCredentialStore {
  readonly #file: string
  readonly #keyring: CredentialKeyring

  constructor({ file, keyring }: { file: string; keyring: CredentialKeyring }) {
    if (!file) throw new Error('Connect credential path is required')
    this.#file = file
    this.#keyring = keyring
  }

  available(): Promise<boolean> {
    // `Promise.try` also catches a keyring that throws synchronously, so either kind of failure
    // reads as false.
    return Promise.try(() => this.#keyring.available()).catch(() => false)
  }

  async assertAvailable(): Promise<void> {
    if (await this.available()) return
    throw new CodedError('KEYRING_UNAVAILABLE', 'Secure Connect credential storage is unavailable')
  }

  async load(): Promise<SavedCredential | null> {
    // Comes before the keyring check, so a device that has saved nothing gets null even when its
    // keyring is locked.
    if (!existsSync(this.#file)) return null
    await this.assertAvailable()
    const record = parseConnectResponse(credentialFile, this.#read(), 'Connect credential file')
    const authToken = await this.#unseal(record.encryptedAuthToken)
    if (authToken !== null) registerSecretValue(authToken)
    return { ...record, authToken }
  }

  async save({
    baseUrl,
    signingKeyFingerprint,
    deviceId,
    authToken,
  }: ConnectCredential): Promise<ConnectCredential> {
    await this.assertAvailable()
    registerSecretValue(authToken)
    const encryptedAuthToken = (await this.#keyring.encryptString(authToken)).toString('base64')
    const savedAt = new Date().toISOString()
    writeJsonAtomic(this.#file, {
      version: 1,
      baseUrl,
      signingKeyFingerprint,
      deviceId,
      encryptedAuthToken,
      savedAt,
    })
    // Reading back proves both the file and the seal. A token that comes back as null or changed
    // fails here, while the caller still holds the plain one.
    const saved = await this.load()
    if (saved?.authToken !== authToken) throw new Error('Connect credential file was not persisted')
    return { ...saved, authToken }
  }

  clear(): void {
    rmSync(this.#file, { force: true })
  }

  async #unseal(sealed: string): Promise<string | null> {
    try {
      return await this.#keyring.decryptString(Buffer.from(sealed, 'base64'))
    } catch (error) {
      // Just this code means that the seal can't be opened. Other keyring errors are rethrown, so
      // that a passing failure isn't taken for a lost token.
      if (hasErrorCode(error, 'SEALED_DATA')) return null
      throw error
    }
  }

  #read(): unknown {
    try {
      return JSON.parse(readFileSync(this.#file, 'utf8'))
    } catch (cause) {
      throw new CodedError('CONNECT_CREDENTIAL_INVALID', 'Connect credential file is unreadable', { cause })
    }
  }
}
