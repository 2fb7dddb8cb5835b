import { stableStringify } from '../protocol/canonical.mts'
import { FILE_REFERENCE_KIND } from '../protocol/file-reference.mts'
import type { FieldClock } from '../protocol.mts'
import type { StoreDatabase } from './database.mts'
import { referencesIn } from './files/file-mentions.mts'
import { EXISTENCE, emptyState, mergeState, type RecordState } from './record-state.mts'

export type RecordRow = {
  collection: string
  id: string
  present: number | null
  document: string
  clocks: string
}

/** A record as it was read, to be changed and saved again. */
export type LoadedRecord = { state: RecordState; text: string; wasPresent: boolean }

export function newRecord(): LoadedRecord {
  return { state: emptyState(), text: '', wasPresent: false }
}

type PackedClock = [lamport: number, device: number]

/** Device ids are long and stand in every clock: the tables hold a short number for each. */
export class Devices {
  readonly #database: StoreDatabase
  readonly #names = new Map<number, string>()
  readonly #numbers = new Map<string, number>()

  constructor(database: StoreDatabase) {
    this.#database = database
    for (const row of database.all<{ number: number; device_id: string }>('SELECT * FROM devices')) {
      this.#names.set(row.number, row.device_id)
      this.#numbers.set(row.device_id, row.number)
    }
  }

  number(deviceId: string): number {
    let number = this.#numbers.get(deviceId)
    if (number === undefined) {
      this.#database.run('INSERT INTO devices (device_id) VALUES (?)', deviceId)
      number = this.#database.get<{ number: number }>('SELECT last_insert_rowid() AS number')
        ?.number as number
      this.#names.set(number, deviceId)
      this.#numbers.set(deviceId, number)
    }
    return number
  }

  name(number: number): string {
    return this.#names.get(number) as string
  }
}

export function unpackClocks(text: string, devices: Devices): Record<string, FieldClock> {
  const clocks = JSON.parse(text)
  for (const name of Object.keys(clocks)) {
    const [lamport, device] = clocks[name] as PackedClock
    const clock: FieldClock = { lamport, deviceId: devices.name(device) }
    if (name === '__proto__') Object.defineProperty(clocks, name, { value: clock })
    else clocks[name] = clock
  }
  return clocks
}

/** One clock stands for all that share it, as most fields of a record do. */
function packClocks({ clocks }: RecordState, devices: Devices): string {
  const names = Object.keys(clocks)
  const base = clocks[''] ?? clocks[EXISTENCE] ?? clocks[names[0] as string]
  if (!base) return '{}'
  const parts = [`"":[${base.lamport},${devices.number(base.deviceId)}]`]
  for (const name of names) {
    const clock = clocks[name] as FieldClock
    if (name === '' || (clock.lamport === base.lamport && clock.deviceId === base.deviceId)) continue
    parts.push(`${JSON.stringify(name)}:[${clock.lamport},${devices.number(clock.deviceId)}]`)
  }
  return `{${parts.join(',')}}`
}

export function stateOf(row: RecordRow, devices: Devices): RecordState {
  return {
    present: row.present === null ? null : row.present === 1,
    document: JSON.parse(row.document),
    clocks: unpackClocks(row.clocks, devices),
  }
}

type TableName = 'records' | 'provisional_records'

function statementsFor(table: TableName) {
  const insert = `INSERT INTO ${table} (collection, id, present, document, clocks) VALUES (?, ?, ?, ?, ?)`
  return {
    row: `SELECT present, document, clocks FROM ${table} WHERE collection = ? AND id = ?`,
    list: (texts: number) =>
      `SELECT id, document FROM ${table} WHERE collection = ? AND present = 1
        ${'AND instr(document, ?) '.repeat(texts)} ORDER BY id LIMIT ?`,
    deleted: `SELECT id, document FROM ${table} WHERE collection = ? AND present = 0 ORDER BY id`,
    containing: `SELECT collection, id, document FROM ${table} WHERE present = 1 AND instr(document, ?)`,
    collections: `SELECT DISTINCT collection FROM ${table}`,
    insert: `${insert} ON CONFLICT DO NOTHING`,
    save: `${insert} ON CONFLICT DO UPDATE
      SET present = excluded.present, document = excluded.document, clocks = excluded.clocks`,
    clear: `DELETE FROM ${table}`,
  }
}

/** The records that devices share, or those that a store keeps for itself while it waits for them. */
export class RecordTable {
  readonly #database: StoreDatabase
  readonly #isShared: boolean
  readonly #sql: ReturnType<typeof statementsFor>

  constructor(database: StoreDatabase, table: TableName) {
    this.#database = database
    this.#isShared = table === 'records'
    this.#sql = statementsFor(table)
  }

  /** `present` is 1 or 0 for a record that exists or was deleted, and null while only changes of it are known. */
  row(collection: string, id: string): RecordRow | undefined {
    return this.#database.get<RecordRow>(this.#sql.row, collection, id)
  }

  /**
   * The existing records of a collection in the order of their ids; all of them without a limit. Each of `texts`
   * stands in their JSON text.
   */
  list(
    collection: string,
    { limit = -1, texts = [] }: { limit?: number; texts?: readonly string[] } = {},
  ): Pick<RecordRow, 'id' | 'document'>[] {
    return this.#database.all(this.#sql.list(texts.length), collection, ...texts, limit)
  }

  deleted(collection: string): Pick<RecordRow, 'id' | 'document'>[] {
    return this.#database.all(this.#sql.deleted, collection)
  }

  /** The existing records in whose JSON text this text stands. */
  containing(text: string): Pick<RecordRow, 'collection' | 'id' | 'document'>[] {
    return this.#database.all(this.#sql.containing, text)
  }

  collections(): string[] {
    return this.#database.all<RecordRow>(this.#sql.collections).map(({ collection }) => collection)
  }

  clear(): void {
    this.#database.run(this.#sql.clear)
    if (this.#isShared) this.#database.run('DELETE FROM file_references')
  }

  load(collection: string, id: string, devices: Devices): LoadedRecord | undefined {
    const row = this.row(collection, id)
    return row && { state: stateOf(row, devices), text: row.document, wasPresent: row.present === 1 }
  }

  /** The common case of a new record, without reading first; false when there is a row already. */
  insert(collection: string, id: string, document: string, clock: FieldClock, devices: Devices): boolean {
    const clocks = `{"":[${clock.lamport},${devices.number(clock.deviceId)}]}`
    return this.#insertRow({ collection, id, present: 1, document, clocks })
  }

  #insertState(collection: string, id: string, state: RecordState, devices: Devices): boolean {
    const present = state.present === null ? null : Number(state.present)
    const document = stableStringify(state.document)
    return this.#insertRow({ collection, id, present, document, clocks: packClocks(state, devices) })
  }

  #insertRow({ collection, id, present, document, clocks }: RecordRow): boolean {
    const inserted = this.#database.run(this.#sql.insert, collection, id, present, document, clocks)
    if (inserted === 0) return false
    if (present === 1) this.#refer(collection, id, document, '')
    return true
  }

  /** Adds another device's writes; false when all of them were known or overwritten already. */
  merge(collection: string, id: string, writes: RecordState, devices: Devices): boolean {
    // What brings a creation along is most often new here.
    if (writes.present && this.#insertState(collection, id, writes, devices)) return true
    const before = this.load(collection, id, devices)
    if (!before) return this.#insertState(collection, id, writes, devices)
    if (!mergeState(before.state, writes)) return false
    this.save(collection, id, before, devices)
    return true
  }

  /** Saves a record whose state was changed since it was loaded. */
  save(
    collection: string,
    id: string,
    { state, text, wasPresent }: LoadedRecord,
    devices: Devices,
    document = stableStringify(state.document),
  ): void {
    this.#database.run(
      this.#sql.save,
      collection,
      id,
      state.present === null ? null : Number(state.present),
      document,
      packClocks(state, devices),
    )
    this.#refer(collection, id, state.present ? document : '', wasPresent ? text : '')
  }

  /** Makes the list of files anew from the records. */
  listFilesAgain(): void {
    this.#database.run('DELETE FROM file_references')
    const rows = this.containing(FILE_REFERENCE_KIND)
    for (const { collection, id, document } of rows) this.#refer(collection, id, document, '')
  }

  /** Keeps the list of files that existing records refer to. */
  #refer(collection: string, id: string, document: string, before: string): void {
    if (document === before || !this.#isShared) return
    for (const hash of referencesIn(before).keys()) {
      this.#database.run(
        'DELETE FROM file_references WHERE hash = ? AND collection = ? AND id = ?',
        hash,
        collection,
        id,
      )
    }
    for (const reference of referencesIn(document).values()) {
      this.#database.run(
        'INSERT INTO file_references (hash, collection, id, reference) VALUES (?, ?, ?, ?)',
        reference.hash,
        collection,
        id,
        JSON.stringify(reference),
      )
    }
  }
}
