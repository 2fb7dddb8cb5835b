import { createCipheriv, createDecipheriv, randomBytes, randomUUID } from 'node:crypto'
import { link, mkdir, readFile, rm, writeFile } from 'node:fs/promises'
import path from 'node:path'
import type { SecureStorage } from '../desktop.ts'
import { DesktopError } from '../desktop-error.ts'
import type { ExternalTools } from './external-tools.ts'

const MARK = Buffer.from('qk1')
const IV_BYTES = 12
const TAG_BYTES = 16
const QUESTION_TIMEOUT_MS = 10_000
/** The keyring agrees on a session key with each caller, and syncs its file after a change. */
const SECRET_TIMEOUT_MS = 20_000
const RECHECK_MS = 500
const SERVICE = 'org.freedesktop.secrets'
const SERVICE_OBJECT = '/org/freedesktop/secrets'
const NO_ITEMS = '(@ao [], @ao [])'

/**
 * Seals with AES-256-GCM under a random key that only the person's keyring holds. The data directory keeps the
 * key's name, so that each has a key of its own and takes it along when it is moved.
 */
export class KeyringStorage implements SecureStorage {
  #tools: ExternalTools
  #dataDirectory: () => string
  #key: Promise<Buffer> | undefined
  #lastNo = -Infinity

  constructor(tools: ExternalTools, dataDirectory: () => string) {
    this.#tools = tools
    this.#dataDirectory = dataDirectory
  }

  async isAvailable(): Promise<boolean> {
    if (this.#key) return true
    // Whoever waits for the keyring asks many times a second, and each look starts programs.
    if (performance.now() - this.#lastNo < RECHECK_MS) return false
    const open = await this.#keyringIsOpen().catch(() => false)
    if (!open) this.#lastNo = performance.now()
    return open
  }

  async encryptString(text: string): Promise<Buffer> {
    const iv = randomBytes(IV_BYTES)
    const cipher = createCipheriv('aes-256-gcm', await this.#openKey(), iv).setAAD(MARK)
    const sealed = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
    return Buffer.concat([MARK, iv, cipher.getAuthTag(), sealed])
  }

  async decryptString(sealed: Uint8Array): Promise<string> {
    const bytes = Buffer.from(sealed)
    const start = MARK.length + IV_BYTES + TAG_BYTES
    const refuse = (cause?: unknown) =>
      new DesktopError('SEALED_DATA', 'The data is damaged or was sealed with another key', { cause })
    if (bytes.length < start || !bytes.subarray(0, MARK.length).equals(MARK)) throw refuse()
    const key = await this.#openKey()
    const iv = bytes.subarray(MARK.length, MARK.length + IV_BYTES)
    const decipher = createDecipheriv('aes-256-gcm', key, iv, { authTagLength: TAG_BYTES }).setAAD(MARK)
    decipher.setAuthTag(bytes.subarray(MARK.length + IV_BYTES, start))
    try {
      return Buffer.concat([decipher.update(bytes.subarray(start)), decipher.final()]).toString('utf8')
    } catch (error) {
      throw refuse(error)
    }
  }

  #openKey(): Promise<Buffer> {
    if (!this.#key) {
      const key = this.#fetchKey()
      this.#key = key
      key.catch(() => {
        if (this.#key === key) this.#key = undefined
      })
    }
    return this.#key
  }

  async #fetchKey(): Promise<Buffer> {
    if (!(await this.#keyringIsOpen()))
      throw new DesktopError('NO_KEYRING', 'The keyring is missing or locked')
    const attributes = { application: 'quorlin', key: await this.#keyName() }
    const name = Object.entries(attributes).flat()
    const stored = await this.#lookUp(name)
    if (stored) return stored
    // A look-up that failed reads like one that found nothing, and a new key would replace the one that is there.
    const search = ['org.freedesktop.Secret.Service.SearchItems', JSON.stringify(attributes)]
    if ((await this.#ask(SERVICE, SERVICE_OBJECT, search)).trim() !== NO_ITEMS)
      throw new DesktopError('NO_KEYRING', 'The keyring did not give the key')
    const fresh = randomBytes(32)
    await this.#tools.run('secret-tool', ['store', '--label=Quorlin', ...name], {
      input: fresh.toString('base64url'),
      timeoutMs: SECRET_TIMEOUT_MS,
    })
    // Nothing may be sealed with a key that the keyring did not take.
    const kept = await this.#lookUp(name)
    if (!kept?.equals(fresh)) throw new DesktopError('NO_KEYRING', 'The keyring did not keep the key')
    return kept
  }

  async #lookUp(name: string[]): Promise<Buffer | undefined> {
    const { status, output } = await this.#tools.run('secret-tool', ['lookup', ...name], {
      timeoutMs: SECRET_TIMEOUT_MS,
    })
    const key = Buffer.from(output.trim(), 'base64url')
    return status === 0 && key.length === 32 ? key : undefined
  }

  async #keyName(): Promise<string> {
    const file = path.join(this.#dataDirectory(), 'key-name')
    const stored = await readFile(file, 'utf8').catch(() => '')
    if (stored) return stored
    const fresh = randomUUID()
    const draft = `${file}.${fresh}`
    await mkdir(this.#dataDirectory(), { recursive: true, mode: 0o700 })
    await writeFile(draft, fresh, { mode: 0o600, flush: true })
    try {
      await link(draft, file)
    } finally {
      await rm(draft)
    }
    return fresh
  }

  /** Asks only a keyring that runs, and only for its state: neither question starts or unlocks anything. */
  async #keyringIsOpen(): Promise<boolean> {
    const { DBUS_SESSION_BUS_ADDRESS, XDG_RUNTIME_DIR } = this.#tools.environment
    // Without an address the tool would start a bus of its own.
    if (!DBUS_SESSION_BUS_ADDRESS && !XDG_RUNTIME_DIR) return false
    const bus = await this.#ask('org.freedesktop.DBus', '/org/freedesktop/DBus', [
      'org.freedesktop.DBus.NameHasOwner',
      SERVICE,
    ])
    if (!bus.includes('true')) return false
    const alias = await this.#ask(SERVICE, SERVICE_OBJECT, [
      'org.freedesktop.Secret.Service.ReadAlias',
      'default',
    ])
    const collection = /'(\/[^']+)'/.exec(alias)?.[1]
    if (!collection) return false
    const locked = await this.#ask(SERVICE, collection, [
      'org.freedesktop.DBus.Properties.Get',
      'org.freedesktop.Secret.Collection',
      'Locked',
    ])
    return locked.includes('false')
  }

  async #ask(destination: string, object: string, method: string[]): Promise<string> {
    const parameters = [
      'call',
      '--session',
      `--dest=${destination}`,
      `--object-path=${object}`,
      '--method',
      ...method,
    ]
    return (await this.#tools.run('gdbus', parameters, { timeoutMs: QUESTION_TIMEOUT_MS })).output
  }
}
