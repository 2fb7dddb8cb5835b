/*
 * Stores outside accounts, reviewed declarations and OAuth setups in one SQLite database. An
 * account is identified by provider, provider account id and audience together, while its
 * connection id is the stable handle that the other methods take. Credentials arrive already
 * sealed and are never opened here. Writes check their input first, and those that change an
 * account read the row back, so callers receive what is really stored.
 */
import { randomUUID } from 'node:crypto'
import { basename } from 'node:path'
import type { DatabaseSync } from 'node:sqlite'
import type { CustomConnectionDeclaration, OAuthAuth } from '../../core/app-config/connection-declarations.ts'
import { openOrReplaceDatabase, runInTransaction } from '../../core/files/sqlite.ts'
import { plainObject, tryParseJson } from '../../core/loose-values.ts'
import type { AccountStatus } from '../../core/records/connection-records.ts'
import { SHA256_HEX_PATTERN } from '../../core/schema-checks.ts'
import { type ConnectionRecord, cleanedText, normalizeScopes, type Row, recordOf } from './account-rows.ts'
import { MAX_SEALED_BYTES } from './credential-vault.ts'

/**
 * Runs at each opening: `secure_delete` is a setting of the connection, and the tables are created
 * only where they are absent. The unique constraint on the three identity columns is what the
 * upsert's conflict clause refers to, so the two must change together.
 */
const SCHEMA = `
  PRAGMA secure_delete = ON;
  CREATE TABLE IF NOT EXISTS connections (
    connection_id TEXT PRIMARY KEY,
    provider_id TEXT NOT NULL,
    provider_account_id TEXT NOT NULL,
    audience TEXT NOT NULL,
    label TEXT,
    email TEXT,
    scopes_json TEXT NOT NULL,
    encrypted_bundle BLOB NOT NULL,
    status TEXT NOT NULL,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    UNIQUE(provider_id, provider_account_id, audience)
  );
  CREATE INDEX IF NOT EXISTS connections_provider_idx ON connections(provider_id, status);
  CREATE TABLE IF NOT EXISTS connection_reviews (
    digest TEXT PRIMARY KEY,
    declaration_json TEXT NOT NULL,
    reviewed_at TEXT NOT NULL
  );
  CREATE TABLE IF NOT EXISTS oauth_setups (
    audience TEXT PRIMARY KEY,
    auth_json TEXT NOT NULL,
    saved_at TEXT NOT NULL
  );
`

/**
 * On a conflict, `connection_id` and `created_at` are left out of the update and so survive. The
 * clause covers only the identity columns: a new identity under an id that is already taken fails
 * on the primary key instead.
 */
const UPSERT = `
  INSERT INTO connections (
    connection_id, provider_id, provider_account_id, audience, label, email,
    scopes_json, encrypted_bundle, status, created_at, updated_at
  ) VALUES (:id, :provider, :account, :audience, :label, :email, :scopes, :bundle, :status, :now, :now)
  ON CONFLICT (provider_id, provider_account_id, audience) DO UPDATE SET
    label = :label, email = :email, scopes_json = :scopes,
    encrypted_bundle = :bundle, status = :status, updated_at = :now
`

/**
 * Lower case only, as `randomUUID` produces it.
 */
const ID_PATTERN = /^[a-f0-9-]{36}$/
const PROVIDER_PATTERN = /^[a-z][a-z0-9-]{0,63}$/
const AUDIENCE_PATTERN = /^[a-z][a-z0-9:._/-]{0,127}$/

/** What tells one account from another. */
export interface AccountIdentity {
  provider: string
  providerAccountId: string
  audience: string
}

export interface AccountInput extends AccountIdentity {
  /**
   * Used only when the identity is new; an existing account keeps its own id.
   */
  connectionId?: string | null
  label?: string | null
  email?: string | null
  /**
   * Left out, it means no scopes in `upsert`, but the stored scopes in `rotateBundle`.
   */
  scopes?: readonly string[]
  encryptedBundle: Uint8Array
  status?: AccountStatus
}

export interface SealedAccount extends ConnectionRecord {
  encryptedBundle: Buffer
}

export interface ConnectionRepositoryOptions {
  dbPath: string
  /**
   * The clock and the id source can be replaced; a custom id must still match `ID_PATTERN`.
   */
  now?: () => Date
  createId?: () => string
}

/** The device's outside accounts with their sealed credentials, and the declarations that the person reviewed. */
export class ConnectionRepository {
  readonly #db: DatabaseSync
  readonly #now: () => string
  readonly #createId: () => string

  constructor({ dbPath, now = () => new Date(), createId = randomUUID }: ConnectionRepositoryOptions) {
    if (!dbPath) throw new Error('Connection database path is required')
    const { db, damage } = openOrReplaceDatabase(dbPath, (db) => db.exec(SCHEMA))
    this.#db = db
    if (damage) {
      // Only the file's name is logged, not its whole path.
      const name = basename(damage.backupPath)
      console.error(`Outside accounts were damaged and set aside as ${name}; connect them again.`)
    }
    // ISO strings in UTC sort as text in order of time, which the ordering in `list` relies on.
    this.#now = () => now().toISOString()
    this.#createId = createId
  }

  /** The most recently updated account comes first. */
  list({ provider = null }: { provider?: string | null } = {}): ConnectionRecord[] {
    // A null provider makes the condition true for every row.
    return this.#db
      .prepare(
        'SELECT * FROM connections WHERE :provider IS NULL OR provider_id = :provider ORDER BY updated_at DESC',
      )
      .all({ provider })
      .map(recordOf)
  }

  get(id: string): ConnectionRecord | null {
    const row = this.#row(id)
    return row ? recordOf(row) : null
  }

  /**
   * The only method that returns the sealed bytes; the others give records without them. A
   * malformed id gives null, just like an unknown one.
   */
  getInternal(id: string): SealedAccount | null {
    const row = ID_PATTERN.test(id) ? this.#row(id) : undefined
    if (!row) return null
    const sealed = row.encrypted_bundle
    if (!(sealed instanceof Uint8Array)) throw new Error('Encrypted credential column is invalid')
    return { ...recordOf(row), encryptedBundle: Buffer.from(sealed) }
  }

  /**
   * Cleans the provider's account id as `upsert` does before storing it. Without that, an id with
   * stray spaces would miss its own row.
   */
  find({ provider, providerAccountId, audience }: AccountIdentity): ConnectionRecord | null {
    const row = this.#db
      .prepare('SELECT * FROM connections WHERE provider_id = ? AND provider_account_id = ? AND audience = ?')
      .get(provider, cleanedText(providerAccountId), audience)
    return row ? recordOf(row) : null
  }

  /** An account that exists keeps its id, so the bindings that name it stay valid. */
  upsert(input: AccountInput): ConnectionRecord {
    const { provider, audience, encryptedBundle, label = null, email = null, status = 'connected' } = input
    // Cleaned before the check, so an id of nothing but spaces is refused as empty.
    const account = cleanedText(input.providerAccountId)
    if (!PROVIDER_PATTERN.test(provider) || account === '' || !AUDIENCE_PATTERN.test(audience)) {
      throw new Error('Connection identity is invalid')
    }
    // The same upper limit that the vault applies on opening, so a bundle it would refuse for its
    // size is not stored.
    if (encryptedBundle.length === 0 || encryptedBundle.length > MAX_SEALED_BYTES) {
      throw new Error('Encrypted credential bundle is invalid')
    }
    // The stored id comes first, then the caller's, then a new one.
    const id = this.find(input)?.connectionId ?? input.connectionId ?? this.#createId()
    if (!ID_PATTERN.test(id)) throw new Error('Connection ID must be an opaque UUID')
    this.#db.prepare(UPSERT).run({
      id,
      provider,
      account,
      audience,
      label: cleanedText(label),
      email: cleanedText(email),
      scopes: JSON.stringify(normalizeScopes(input.scopes)),
      bundle: encryptedBundle,
      status,
      now: this.#now(),
    })
    // Read back rather than built from the input, since an existing row keeps its earlier creation
    // time.
    return this.#require(id)
  }

  rotateBundle(
    id: string,
    {
      encryptedBundle,
      scopes,
      status = 'connected',
    }: Pick<AccountInput, 'encryptedBundle' | 'scopes' | 'status'>,
  ): ConnectionRecord {
    if (!ID_PATTERN.test(id) || encryptedBundle.length === 0)
      throw new Error('Token rotation input is invalid')
    // The transaction ties the reading of the stored scopes to the update that may write them
    // back. An unknown id throws before anything is written.
    return runInTransaction(this.#db, () => {
      const stored = this.#require(id)
      this.#db
        .prepare(
          'UPDATE connections SET encrypted_bundle = ?, scopes_json = ?, status = ?, updated_at = ? WHERE connection_id = ?',
        )
        .run(
          encryptedBundle,
          JSON.stringify(normalizeScopes(scopes ?? stored.scopes)),
          status,
          this.#now(),
          id,
        )
      return this.#require(id)
    })
  }

  /**
   * Unlike `rotateBundle`, an unknown id is no error: the update matches no row and the result is
   * null.
   */
  setStatus(id: string, status: AccountStatus): ConnectionRecord | null {
    if (!ID_PATTERN.test(id)) throw new Error('Connection status update is invalid')
    this.#db
      .prepare('UPDATE connections SET status = ?, updated_at = ? WHERE connection_id = ?')
      .run(status, this.#now(), id)
    return this.get(id)
  }

  disconnect(id: string): void {
    if (!ID_PATTERN.test(id)) throw new Error('Connection ID is invalid')
    // An id without a row deletes nothing and passes quietly, so disconnecting twice is harmless.
    this.#db.prepare('DELETE FROM connections WHERE connection_id = ?').run(id)
    // Secure delete has zeroed the pages, but the write-ahead log still holds their earlier versions.
    this.#db.exec('PRAGMA wal_checkpoint(TRUNCATE)')
  }

  saveReview(digest: string, declaration: CustomConnectionDeclaration): { digest: string; reviewed: true } {
    if (!SHA256_HEX_PATTERN.test(digest)) throw new Error('Connection review digest is invalid')
    // Saving the same digest again replaces the declaration and the time of review.
    this.#db
      .prepare(
        'INSERT OR REPLACE INTO connection_reviews (digest, declaration_json, reviewed_at) VALUES (?, ?, ?)',
      )
      .run(digest, JSON.stringify(declaration), this.#now())
    return { digest, reviewed: true }
  }

  /**
   * Asks only whether the digest is stored; the saved declaration is not compared.
   */
  reviewed(digest: string): boolean {
    return this.#db.prepare('SELECT 1 FROM connection_reviews WHERE digest = ?').get(digest) !== undefined
  }

  /** Kept for refreshes, which must not depend on what an app declares by then. */
  saveOAuthSetup(audience: string, auth: OAuthAuth): void {
    if (!AUDIENCE_PATTERN.test(audience)) throw new Error('OAuth setup audience is invalid')
    // One setup for each audience: a later save replaces the earlier one.
    this.#db
      .prepare('INSERT OR REPLACE INTO oauth_setups (audience, auth_json, saved_at) VALUES (?, ?, ?)')
      .run(audience, JSON.stringify(auth), this.#now())
  }

  oauthSetup(audience: string): OAuthAuth | null {
    const row = this.#db.prepare('SELECT auth_json FROM oauth_setups WHERE audience = ?').get(audience)
    const auth = plainObject(tryParseJson(row?.auth_json))
    // Only the type and the token URL are checked, and a setup that fails either gives null. The
    // other fields are returned as they were stored.
    return auth.type === 'oauth' && typeof auth.tokenUrl === 'string' ? (auth as OAuthAuth) : null
  }

  close(): void {
    // Closing a closed `DatabaseSync` throws, so the check lets `close` be called again.
    if (this.#db.isOpen) this.#db.close()
  }

  #row(id: string): Row | undefined {
    return this.#db.prepare('SELECT * FROM connections WHERE connection_id = ?').get(id)
  }

  /**
   * Turns a missing account into an error, for methods that promise a record.
   */
  #require(id: string): ConnectionRecord {
    const record = this.get(id)
    if (!record) throw new Error('Connection not found')
    return record
  }
}
