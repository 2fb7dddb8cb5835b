/*
 * Holds one app's settings, folder grants and connection bindings in memory and mirrors them to a
 * JSON file. Loading validates the file, starts with empty sections if there is none, or sets a
 * corrupt one aside. Changes edit the shared section objects in place and then write the whole
 * file; if that fails, the sections are put back from a copy of the last known file state.
 * Settings and folder grants are handed out as live objects, bindings as copies.
 */
import { z } from 'zod'
import { CodedError, hasErrorCode } from '../core/coded-error.ts'
import { readJsonFile, setAsideCorruptFile, writeJsonAtomic } from '../core/files/json-file.ts'
import { plainObject } from '../core/loose-values.ts'
import { RECOVERY_PREFERENCE_KEYS } from '../core/recovery-preference-keys.ts'

/**
 * Takes an object with whatever members it has and keeps them, so that a write does not drop
 * members this code does not know.
 */
const record = z.looseObject({})

// Defaults are made anew for each file: what a store holds is changed in place.
const workspaceConfigSchema = z.looseObject({
  settings: record.default(() => ({})),
  hostFolders: z
    .looseObject({ grants: z.record(z.string(), record).default(() => ({})) })
    .default(() => ({ grants: {} })),
  connections: z
    .looseObject({ bindings: z.record(z.string(), record).default(() => ({})) })
    .default(() => ({ bindings: {} })),
})

type WorkspaceConfig = z.output<typeof workspaceConfigSchema>
export type LooseRecord = Record<string, unknown>

export interface ConnectionBinding {
  slot: string
  connectionId: string
  provider: string
  /**
   * Sorted and without duplicates; empty once the binding is revoked.
   */
  operations: string[]
  reviewDigest?: string
  status: 'granted' | 'revoked'
  /**
   * Survives a new binding of the same slot, also after a revocation, but not the removal of the
   * entry.
   */
  createdAt: string
  updatedAt: string
  revokedAt?: string
}

export interface ConnectionBindingRequest {
  slot: string
  connectionId: string
  provider: string
  operations: string[]
  /**
   * Null and an empty string count as no digest.
   */
  reviewDigest?: string | null
}

export interface CorruptFileNotice {
  path: string
  backupPath: string
  error: unknown
}

export interface ConfigStoreOptions {
  configPath: string
  /**
   * Called while createConfigStore is still loading, so the callback cannot use the store yet.
   */
  onCorruptFile?: (notice: CorruptFileNotice) => void
}

/**
 * One to 64 characters, the first a lower-case letter: 'drive' and 'drive-2' fit, 'Drive' and
 * '2drive' do not.
 */
const SLOT_PATTERN = /^[a-z][a-z0-9_-]{0,63}$/
const CONNECTION_ID_PATTERN = /^[a-f0-9-]{36}$/
const MAX_OPERATIONS = 32

function load({ configPath, onCorruptFile }: ConfigStoreOptions): WorkspaceConfig {
  try {
    return readJsonFile(configPath, workspaceConfigSchema) ?? workspaceConfigSchema.parse({})
  } catch (error) {
    // Only invalid content is set aside and replaced by defaults. Any other error ends the
    // creation of the store, so that a passing failure is not taken for an empty config.
    if (!hasErrorCode(error, 'INVALID_FILE')) throw error
    const backupPath = setAsideCorruptFile(configPath)
    onCorruptFile?.({ path: configPath, backupPath, error })
    return workspaceConfigSchema.parse({})
  }
}

/**
 * Changes the object in place because others hold references to it. The two arguments must be
 * different objects: the members are deleted before the new ones are copied.
 */
function replaceMembers(record: LooseRecord, members: LooseRecord): void {
  for (const name of Object.keys(record)) delete record[name]
  Object.assign(record, members)
}

/** One app's settings, folder grants and connection bindings; the file is rewritten after every change. */
export function createConfigStore(options: ConfigStoreOptions) {
  if (!options.configPath) {
    throw new CodedError('INVALID_ARGUMENT', 'createConfigStore: configPath is required')
  }
  const config = load(options)
  // Both are references into config, so a change to them is part of what writeFile puts on disk.
  // Assigning a new object to config.hostFolders.grants would cut that link.
  const { grants } = config.hostFolders
  const { bindings } = config.connections

  // The order matters only in that `written` is a clone of this list, and a rollback pairs the two
  // by index.
  const sections: LooseRecord[] = [config.settings, grants, bindings]
  /** The sections as they are in the file. */
  let written = structuredClone(sections)
  let closed = false

  /** When the file can't be written, what it holds stays in force: a withdrawal that failed must not show as done. */
  function write(): void {
    try {
      writeFile()
    } catch (error) {
      // Restores from a fresh clone. If the saved copy itself went into the live sections, later
      // edits would change it too, and the next rollback would have nothing to return to.
      for (const [index, section] of sections.entries())
        replaceMembers(section, structuredClone(written[index]!))
      throw error
    }
    // Reached only after a successful write, so this copy does not run ahead of the file.
    written = structuredClone(sections)
  }

  function writeFile(): void {
    // The app may have been opened again, and its changes would be lost. Or it lies in the trash: then a write brings its
    // old folder back, which keeps it there.
    if (closed) throw new CodedError('SESSION_DISPOSED', 'These settings belong to an app that is closed')
    writeJsonAtomic(options.configPath, config)
  }

  // Puts the entry in place first, because write() saves whatever the sections hold. If the write
  // throws, the rollback removes the entry again and the caller gets no value.
  const store = (into: Record<string, LooseRecord>, key: string, value: LooseRecord): LooseRecord => {
    into[key] = value
    write()
    return value
  }

  return {
    path: options.configPath,

    /** The one settings object that store, kernel and assistant share. */
    getSettings: (): LooseRecord => config.settings,

    saveSettings(settings: unknown): LooseRecord {
      const given = plainObject(settings)
      // A caller may edit the shared object and pass it back; replacing its members with its own
      // would empty it. Any other object replaces the settings as a whole: saving { theme: 'x' }
      // over { zen: true } leaves only the theme.
      if (given !== config.settings) replaceMembers(config.settings, given)
      write()
      return config.settings
    },

    /** Takes up the preferences that a Recovery restore wrote, so that the next write does not undo it. */
    reloadPreferences(): LooseRecord {
      const stored: LooseRecord = readJsonFile(options.configPath, workspaceConfigSchema)?.settings ?? {}
      // Only these names follow the file, and one that is missing there is deleted here too. Other
      // settings keep their value in memory.
      for (const name of RECOVERY_PREFERENCE_KEYS) {
        if (name in stored) config.settings[name] = stored[name]
        else delete config.settings[name]
      }
      // Without this, a later failed write would roll back to the preferences from before the
      // restore.
      written = structuredClone(sections)
      return config.settings
    },

    listHostFolders({ grantedOnly = false } = {}): LooseRecord[] {
      // A grant with an empty or missing label is sorted by its id.
      const label = (grant: LooseRecord) => String(grant.label || grant.id)
      return Object.values(grants)
        .filter((grant) => !grantedOnly || grant.status !== 'revoked')
        .sort((a, b) => label(a).localeCompare(label(b)))
    },

    // Merges into an existing grant, but the path must be given each time. The mode is not
    // inherited: anything except 'write', also a missing mode, becomes 'read'. A missing status
    // becomes 'granted', so adding a revoked folder again puts it back in force.
    upsertHostFolder(grant: LooseRecord): LooseRecord {
      const id = String(grant.id ?? '').trim()
      if (id === '' || !grant.hostPath) {
        throw new CodedError('INVALID_INPUT', 'host folder grant id and path are required')
      }
      const now = new Date().toISOString()
      const existing = grants[id]
      return store(grants, id, {
        ...existing,
        ...grant,
        id,
        mode: grant.mode === 'write' ? 'write' : 'read',
        status: grant.status ?? 'granted',
        granted: grant.granted !== false,
        createdAt: existing?.createdAt ?? now,
        updatedAt: now,
      })
    },

    // The fixed members come after the caller's fields, so these can add a note but not undo the
    // revocation. An id without a grant gets an entry that is revoked from the start.
    revokeHostFolder(id: string, fields: LooseRecord = {}): LooseRecord {
      const now = new Date().toISOString()
      return store(grants, id, {
        ...grants[id],
        ...fields,
        id,
        granted: false,
        status: 'revoked',
        revokedAt: now,
        updatedAt: now,
      })
    },

    // A copy, since an edit to the live entries would take effect without being written.
    getConnectionBindings: () => structuredClone(bindings) as unknown as Record<string, ConnectionBinding>,

    connectionBinding: (slot: string) =>
      structuredClone(bindings[slot] ?? null) as unknown as ConnectionBinding | null,

    bindConnection(request: ConnectionBindingRequest): ConnectionBinding {
      const { slot, connectionId, reviewDigest = null } = request
      if (!SLOT_PATTERN.test(slot)) throw new CodedError('INVALID_INPUT', 'Connection slot is invalid')
      if (!CONNECTION_ID_PATTERN.test(connectionId)) {
        throw new CodedError('INVALID_INPUT', 'Connection ID is invalid')
      }
      // Duplicates go before the limit is checked, so 40 entries with 30 different names pass. An
      // empty result is accepted only together with a review digest.
      const operations = [...new Set(request.operations.map(String))].sort()
      if (operations.length > MAX_OPERATIONS || (operations.length === 0 && !reviewDigest)) {
        throw new CodedError('INVALID_INPUT', 'Connection grant operations are invalid')
      }
      const now = new Date().toISOString()
      // Built anew and not merged, so the revokedAt and digest of an earlier binding disappear.
      // Only createdAt is carried over.
      const binding = store(bindings, slot, {
        slot,
        connectionId,
        provider: String(request.provider),
        operations,
        ...(reviewDigest ? { reviewDigest } : {}),
        status: 'granted',
        createdAt: bindings[slot]?.createdAt ?? now,
        updatedAt: now,
      })
      return structuredClone(binding) as unknown as ConnectionBinding
    },

    // The entry stays, without operations, so that the slot still shows as revoked. An unknown
    // slot is reported as not revoked, and nothing is written.
    revokeConnection(slot: string): { slot: string; revoked: boolean } {
      const existing = bindings[slot]
      if (!existing) return { slot, revoked: false }
      const now = new Date().toISOString()
      store(bindings, slot, {
        ...existing,
        status: 'revoked',
        operations: [],
        revokedAt: now,
        updatedAt: now,
      })
      return { slot, revoked: true }
    },

    removeConnectionBinding(slot: string): { slot: string; removed: boolean } {
      const removed = slot in bindings
      delete bindings[slot]
      write()
      return { slot, removed }
    },

    /** Refuses every later change. */
    close(): void {
      closed = true
    },
  }
}

export type WorkspaceConfigStore = ReturnType<typeof createConfigStore>
