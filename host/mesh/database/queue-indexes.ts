import type { MeshStore } from './mesh-store.ts'

/** Control messages, which others may be waiting for. Lower goes first. */
export const CONTROL_PRIORITIES = new Map([
  ['membership', 0],
  ['data-generation', 0],
  ['shape', 1],
  ['sync-control', 2],
])
const CONTROL_TYPES_SQL = `(${[...CONTROL_PRIORITIES.keys()].map((type) => `'${type}'`).join()})`
const UNSETTLED_STATES_SQL = "('received','applying','app-committed','ack-pending')"

/**
 * The deliveries that still wait, by rowid. A month of settled ones stays beside them, and as `state` stands behind the
 * envelope, a condition on it alone reads them all.
 */
export const UNSETTLED_INBOUND_SQL = `(SELECT rowid FROM mesh_inbound EXCEPT
  SELECT rowid FROM mesh_inbound INDEXED BY mesh_inbound_settled WHERE state IN ('acked','rejected'))`

export type Queue = 'outbox' | 'pending' | 'quarantine' | 'inbound-control' | 'inbound-ordinary'

export type QueueUsage = { rows: number; bytes: number }

type Tally = {
  table: string
  queue: string
  peer: string
  body: string
  counted: string
  /** Finds the same rows as `counted` among those that are stored already. */
  stored?: string
  changes?: string
}

/** `@` stands for the row. */
const TALLIES: Tally[] = [
  {
    table: 'mesh_outbox',
    queue: "'outbox'",
    peer: '@.peer_id',
    body: '@.envelope_json',
    counted: 'true',
    changes: 'envelope_json',
  },
  {
    table: 'mesh_pending_operations',
    queue: "'pending'",
    peer: '@.peer_id',
    body: '@.operation_json',
    counted: 'true',
  },
  {
    table: 'mesh_quarantine',
    queue: "'quarantine'",
    peer: "ifnull(@.sender_id, '')",
    body: '@.envelope_json',
    counted: 'true',
  },
  {
    table: 'mesh_inbound',
    queue: `iif(@.type IN ${CONTROL_TYPES_SQL}, 'inbound-control', 'inbound-ordinary')`,
    peer: '@.sender_id',
    body: '@.envelope_json',
    counted: `@.state IN ${UNSETTLED_STATES_SQL}`,
    stored: `stored.rowid IN ${UNSETTLED_INBOUND_SQL}`,
    changes: 'envelope_json, state',
  },
]

function tallySql({ table, queue, peer, body, counted, stored = counted, changes }: Tally): string {
  const add = (row: string, sign: number, rows = `WHERE ${counted}`) =>
    `INSERT INTO queue_totals SELECT ${queue}, ${peer}, ${sign}, ${sign} * octet_length(${body}) ${rows}
      ON CONFLICT DO UPDATE SET rows = rows + excluded.rows, bytes = bytes + excluded.bytes;`.replaceAll(
      '@',
      row,
    )
  const trigger = (name: string, event: string, steps: string) =>
    `CREATE TEMP TRIGGER ${table}_${name} AFTER ${event} ON ${table} BEGIN ${steps} END;`
  return [
    add('stored', 1, `FROM ${table} AS stored WHERE ${stored}`),
    trigger('added', 'INSERT', add('NEW', 1)),
    trigger('removed', 'DELETE', add('OLD', -1)),
    changes ? trigger('changed', `UPDATE OF ${changes}`, add('OLD', -1) + add('NEW', 1)) : '',
  ].join('\n')
}

/** A copy of a table's small columns under the same rowid, as `row`. */
function mirrorSql(name: string, table: string, columns: string[], indexes: string[]): string {
  const list = columns.join(', ')
  const copy = `INSERT INTO ${name} VALUES (NEW.rowid, ${columns.map((column) => `NEW.${column}`).join(', ')});`
  const drop = `DELETE FROM ${name} WHERE row = OLD.rowid;`
  return `
    CREATE TEMP TABLE ${name} (row INTEGER PRIMARY KEY, ${list});
    INSERT INTO ${name} SELECT rowid, ${list} FROM ${table};
    ${indexes.map((index, place) => `CREATE INDEX temp.${name}_${place} ON ${name} (${index});`).join('\n')}
    CREATE TEMP TRIGGER ${name}_added AFTER INSERT ON ${table} BEGIN ${copy} END;
    CREATE TEMP TRIGGER ${name}_removed AFTER DELETE ON ${table} BEGIN ${drop} END;
    CREATE TEMP TRIGGER ${name}_changed AFTER UPDATE OF ${list} ON ${table} BEGIN ${drop} ${copy} END;`
}

/**
 * The queues hold hundreds of megabytes, and any scan of them reads it all. So this connection keeps running totals
 * and the columns that are searched in temporary tables. Triggers maintain them, which makes them follow every writer
 * and every rollback.
 */
export function createQueueIndexes({ connection }: MeshStore): void {
  connection.exec(`
    PRAGMA temp_store=MEMORY;
    CREATE TEMP TABLE queue_totals (queue TEXT, peer_id TEXT, rows INTEGER, bytes INTEGER, PRIMARY KEY (queue, peer_id));
    ${TALLIES.map(tallySql).join('\n')}
    ${mirrorSql('pending_index', 'mesh_pending_operations', ['peer_id', 'replay_page_id'], ['peer_id, replay_page_id'])}
    ${mirrorSql(
      'outbox_index',
      'mesh_outbox',
      ['peer_id', 'type', 'attempts', 'next_attempt_at', 'reply_to', 'replay_page_id'],
      ['next_attempt_at', 'peer_id, type, reply_to', 'replay_page_id, peer_id'],
    )}`)
}

export function queueUsage(db: MeshStore, queue: Queue, peerId: string | null = null): QueueUsage {
  const { rows, bytes } = db.one(
    `SELECT COALESCE(SUM(rows), 0) AS rows, COALESCE(SUM(bytes), 0) AS bytes FROM queue_totals
      WHERE queue = ?1 AND (?2 IS NULL OR peer_id = ?2)`,
    { rows: 'integer', bytes: 'integer' },
    queue,
    peerId,
  )
  return { rows, bytes }
}

/** What is here from senders that are no members (yet). Connect could invent them without end. */
export function strangersUsage(
  db: MeshStore,
  queue: Queue,
  members: ReadonlyMap<string, unknown>,
): QueueUsage {
  return db.one(
    `SELECT COALESCE(SUM(rows), 0) AS rows, COALESCE(SUM(bytes), 0) AS bytes FROM queue_totals
      WHERE queue = ? AND peer_id NOT IN (SELECT value FROM json_each(?))`,
    { rows: 'integer', bytes: 'integer' },
    queue,
    JSON.stringify([...members.keys()]),
  )
}

export function outboxHolds(db: MeshStore, peerId: string, type: string): boolean {
  return db.has('outbox_index WHERE peer_id = ? AND type = ?', peerId, type)
}
