import { z } from 'zod'
import type { OsKeyring } from '../../app/os-keyring.ts'
import { SerialQueue } from '../../core/async/serial-queue.ts'
import { CodedError, hasErrorCode } from '../../core/coded-error.ts'
import { withFileLock } from '../../core/files/file-lock.ts'
import { readJsonFile, setAsideCorruptFile, writeJsonAtomic } from '../../core/files/json-file.ts'
import { registerSecretValue } from '../../core/redaction.ts'
import type { CorruptFileNotice } from '../../workspaces/config-store.ts'
import type { ProviderId } from '../engines/engine.ts'
import { ENGINES } from '../engines/engine-catalog.ts'

/** "sealed" in base64. It begins every sealed key, and no key of a provider. */
const SEALED_PREFIX = 'c2VhbGVk'

const entriesSchema = z.record(z.string(), z.unknown())
const credentialSchema = z.object({ type: z.literal('api_key'), key: z.string() })

type Entries = z.output<typeof entriesSchema>
export type ProviderCredential = z.output<typeof credentialSchema>

export interface ProviderCredentialOptions {
  keyring: Pick<OsKeyring, 'encryptString' | 'decryptString'>
  onCorruptFile?: (notice: CorruptFileNotice) => void
}

/** The person's API keys, one per provider, sealed by the keyring. */
export function createProviderCredentialStore(
  path: string,
  { keyring, onCorruptFile }: ProviderCredentialOptions,
) {
  const writes = new SerialQueue()

  const readEntries = (): Entries => readJsonFile(path, entriesSchema) ?? {}

  function loadLocked(): Entries {
    try {
      return readEntries()
    } catch (error) {
      if (!hasErrorCode(error, 'INVALID_FILE')) throw error
      const backupPath = setAsideCorruptFile(path)
      onCorruptFile?.({ path, backupPath, error })
      return {}
    }
  }

  function load(): Entries {
    try {
      return readEntries()
    } catch (error) {
      if (!hasErrorCode(error, 'INVALID_FILE')) throw error
      return withFileLock(path, loadLocked)
    }
  }

  async function seal(key: string): Promise<ProviderCredential> {
    registerSecretValue(key)
    const sealed = await keyring.encryptString(key)
    return { type: 'api_key', key: SEALED_PREFIX + sealed.toString('base64') }
  }

  /** Sets or removes one entry, and seals with it every key that someone has put into the file by hand. */
  async function write(provider: ProviderId, credential: ProviderCredential | undefined): Promise<void> {
    const sealedByKey = new Map<string, ProviderCredential>()
    for (;;) {
      const unsealed = withFileLock(path, () => {
        const entries = loadLocked()
        if (!credential && !(provider in entries)) return undefined
        entries[provider] = credential
        for (const [id, key] of plainKeys(entries)) {
          if (!sealedByKey.has(key)) return key
          entries[id] = sealedByKey.get(key)
        }
        writeJsonAtomic(path, entries)
        return undefined
      })
      if (unsealed === undefined) return
      // The lock can't be held while the keyring is asked, so the file is read again afterwards.
      sealedByKey.set(unsealed, await seal(unsealed))
    }
  }

  return {
    async read(provider: ProviderId): Promise<ProviderCredential | null> {
      const entry = load()[provider]
      if (entry === undefined) return null
      const stored = credentialSchema.safeParse(entry).data?.key
      if (stored === undefined)
        throw new CodedError('INVALID_FILE', 'Provider credential has an invalid stored format')
      const key = stored.startsWith(SEALED_PREFIX)
        ? await keyring.decryptString(Buffer.from(stored.slice(SEALED_PREFIX.length), 'base64'))
        : stored
      registerSecretValue(key)
      return { type: 'api_key', key }
    },

    async setApiKey(provider: ProviderId, key: string): Promise<void> {
      ENGINES[provider].signIn.checkApiKey?.(key)
      await writes.run(async () => write(provider, await seal(key)))
    },

    remove: (provider: ProviderId) => writes.run(() => write(provider, undefined)),

    flush: () => writes.settled(),
  }
}

export type ProviderCredentialStore = ReturnType<typeof createProviderCredentialStore>

function plainKeys(entries: Entries): [id: string, key: string][] {
  return Object.entries(entries).flatMap(([id, entry]) => {
    const key = credentialSchema.safeParse(entry).data?.key
    return key === undefined || key.startsWith(SEALED_PREFIX) ? [] : [[id, key]]
  })
}
