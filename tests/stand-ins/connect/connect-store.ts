/*
 * Holds the service's state in one SQLite database and gives the routes a thin layer for running
 * statements with bound values. Opening creates the tables where they are lacking, then loads the
 * signing key or makes one, and derives the public key and the signer from it. Row types are casts
 * that nothing checks at run time, so the columns of a SELECT must match the type its caller
 * names.
 */
import { createPrivateKey, createPublicKey, generateKeyPairSync, type KeyObject, sign } from 'node:crypto'
import { DatabaseSync, type SQLInputValue } from 'node:sqlite'
import { openSqliteDatabase, runInTransaction } from '../../../host/core/files/sqlite.ts'
import type { SigningIdentity } from '../../../runtime/app-sync/protocol/signed-record.mts'

/** Columns are named as the answers name them. Times are epoch milliseconds; records are JSON texts. */
const SCHEMA = `
CREATE TABLE IF NOT EXISTS service (privateKeyPem TEXT NOT NULL);
CREATE TABLE IF NOT EXISTS devices (
  deviceId TEXT PRIMARY KEY, publicKeyPem TEXT NOT NULL, keyAgreementPublicKeyPem TEXT NOT NULL, tokenHash TEXT
);
CREATE TABLE IF NOT EXISTS nonces (nonce TEXT PRIMARY KEY, timestamp INTEGER NOT NULL);
CREATE TABLE IF NOT EXISTS workspaces (
  workspaceId TEXT PRIMARY KEY, ownerDeviceId TEXT NOT NULL, keyEpoch INTEGER NOT NULL DEFAULT 1,
  generation INTEGER NOT NULL DEFAULT 1, deliveryPolicy TEXT
);
CREATE TABLE IF NOT EXISTS members (
  workspaceId TEXT NOT NULL, deviceId TEXT NOT NULL, role TEXT NOT NULL, revoked INTEGER NOT NULL DEFAULT 0,
  acknowledgedEpoch INTEGER NOT NULL, acknowledgedGeneration INTEGER NOT NULL DEFAULT 1,
  endpoint TEXT, endpointEpoch INTEGER, seenAt INTEGER NOT NULL DEFAULT 0,
  PRIMARY KEY (workspaceId, deviceId)
);
CREATE TABLE IF NOT EXISTS invites (
  inviteId TEXT PRIMARY KEY, codeHash TEXT NOT NULL UNIQUE, workspaceId TEXT NOT NULL, expiresAt INTEGER NOT NULL
);
CREATE TABLE IF NOT EXISTS joins (
  id TEXT PRIMARY KEY, inviteId TEXT NOT NULL UNIQUE, workspaceId TEXT NOT NULL, deviceId TEXT NOT NULL,
  capabilities TEXT NOT NULL, status TEXT NOT NULL DEFAULT 'pending', package TEXT, approvalDigest TEXT
);
CREATE TABLE IF NOT EXISTS transitions (
  workspaceId TEXT NOT NULL, newEpoch INTEGER NOT NULL, transitionId TEXT NOT NULL, digest TEXT NOT NULL,
  record TEXT NOT NULL, PRIMARY KEY (workspaceId, newEpoch), UNIQUE (workspaceId, transitionId)
);
CREATE TABLE IF NOT EXISTS generations (
  workspaceId TEXT NOT NULL, generation INTEGER NOT NULL, transitionId TEXT NOT NULL, digest TEXT NOT NULL,
  record TEXT NOT NULL, PRIMARY KEY (workspaceId, generation), UNIQUE (workspaceId, transitionId)
);
CREATE TABLE IF NOT EXISTS mailbox (
  position INTEGER PRIMARY KEY AUTOINCREMENT, id TEXT NOT NULL UNIQUE, workspaceId TEXT NOT NULL,
  senderDeviceId TEXT NOT NULL, recipientDeviceId TEXT NOT NULL, idempotencyKey TEXT NOT NULL,
  expiresAt INTEGER NOT NULL, envelope TEXT NOT NULL,
  UNIQUE (workspaceId, recipientDeviceId, senderDeviceId, idempotencyKey)
);
CREATE INDEX IF NOT EXISTS mailbox_order ON mailbox (workspaceId, recipientDeviceId, position);
CREATE INDEX IF NOT EXISTS mailbox_expiry ON mailbox (expiresAt);
`

/** The service's data and its signing key: in a file, or in memory when none is given. */
export class ConnectStore {
  readonly publicKeyPem: string
  /**
   * Signs under the fixed device id "connect" with the key whose public half is `publicKeyPem`.
   */
  readonly signer: SigningIdentity
  readonly #db: DatabaseSync

  constructor(file?: string) {
    this.#db = file ? openSqliteDatabase(file) : new DatabaseSync(':memory:')
    // People are told to keep the one file. With write-ahead logging the latest changes would lie beside it.
    this.#db.exec('PRAGMA journal_mode = DELETE')
    // Each statement has IF NOT EXISTS, so reopening a file keeps its rows. For the same reason, a
    // column added to the schema does not reach a table that already exists.
    this.#db.exec(SCHEMA)
    // Must come after the schema, because it reads and may fill the `service` table.
    const key = this.#signingKey()
    this.publicKeyPem = createPublicKey(key).export({ type: 'spki', format: 'pem' }).toString()
    // Ed25519 has its hashing built in, so `sign` takes null in place of a digest name.
    this.signer = { deviceId: 'connect', sign: (text) => sign(null, Buffer.from(text), key) }
  }

  get<Row>(sql: string, ...values: SQLInputValue[]): Row | undefined {
    return this.#db.prepare(sql).get(...values) as Row | undefined
  }

  /**
   * Reads rows as they are asked for, so a caller that stops at a full page does not load the
   * rest.
   */
  rows<Row>(sql: string, ...values: SQLInputValue[]): IteratorObject<Row> {
    return this.#db.prepare(sql).iterate(...values) as IteratorObject<Row>
  }

  all<Row>(sql: string, ...values: SQLInputValue[]): Row[] {
    return this.#db.prepare(sql).all(...values) as Row[]
  }

  /** The number of rows that changed. */
  run(sql: string, ...values: SQLInputValue[]): number {
    // SQLite's count can be typed as a bigint, hence the conversion. An INSERT OR IGNORE that
    // meets an existing row gives 0, which callers can use as "was already there".
    return Number(this.#db.prepare(sql).run(...values).changes)
  }

  /**
   * The service runs its route handlers through this, so the several writes of one commit share a
   * transaction.
   */
  transaction<T>(change: () => T): T {
    return runInTransaction(this.#db, change)
  }

  close(): void {
    // Closing a database that is not open would throw, so a second call does nothing.
    if (this.#db.isOpen) this.#db.close()
  }

  /**
   * A key made on first opening is stored before it is used. With a file, later starts therefore
   * keep the same key and fingerprint; in memory, each store gets its own.
   */
  #signingKey(): KeyObject {
    const stored = this.get<{ privateKeyPem: string }>('SELECT privateKeyPem FROM service')
    if (stored) return createPrivateKey(stored.privateKeyPem)
    const { privateKey } = generateKeyPairSync('ed25519')
    this.run('INSERT INTO service VALUES (?)', privateKey.export({ type: 'pkcs8', format: 'pem' }))
    return privateKey
  }
}
