/*
 * Brings a store file to the present schema through an ordered list of steps, each of which gets
 * the open database and changes it in place. The first two steps run the SQL texts, the third
 * works through RecordTable, and the fourth is a single statement. Since a store's version counts
 * the steps it has taken, a new step belongs at the end: moving, removing or inserting one would
 * shift the count for stores that exist.
 */
import type { StoreDatabase } from './database.mts'
import { RecordTable } from './record-table.mts'

/**
 * A change to this text reaches only stores created from then on, as the others took this step
 * already. The CHECK on its primary key holds replica to one row at most.
 */
const FIRST_TABLES = `
  CREATE TABLE replica (
    one INTEGER PRIMARY KEY CHECK (one = 1),
    workspace_id TEXT NOT NULL,
    device_id TEXT NOT NULL,
    data_generation INTEGER NOT NULL,
    incarnation_id TEXT NOT NULL,
    seq INTEGER NOT NULL,
    lamport INTEGER NOT NULL,
    bootstrapped INTEGER NOT NULL
  ) STRICT;
  CREATE TABLE devices (number INTEGER PRIMARY KEY, device_id TEXT NOT NULL) STRICT;
  CREATE TABLE records (
    collection TEXT NOT NULL,
    id TEXT NOT NULL,
    present INTEGER,
    document TEXT NOT NULL,
    clocks TEXT NOT NULL,
    PRIMARY KEY (collection, id)
  ) STRICT, WITHOUT ROWID;
  CREATE TABLE history (
    seq INTEGER PRIMARY KEY,
    lamport INTEGER NOT NULL,
    collection TEXT NOT NULL,
    id TEXT NOT NULL,
    present INTEGER,
    patch TEXT NOT NULL,
    written INTEGER NOT NULL
  ) STRICT;
  CREATE TABLE receipts (origin TEXT PRIMARY KEY, applied INTEGER NOT NULL, sparse TEXT NOT NULL) STRICT, WITHOUT ROWID;
  CREATE TABLE file_references (
    hash TEXT NOT NULL,
    collection TEXT NOT NULL,
    id TEXT NOT NULL,
    reference TEXT NOT NULL,
    PRIMARY KEY (hash, collection, id)
  ) STRICT, WITHOUT ROWID;
  CREATE TABLE unused_files (hash TEXT PRIMARY KEY, since INTEGER NOT NULL) STRICT, WITHOUT ROWID;
  CREATE TABLE snapshot_exports (id TEXT PRIMARY KEY, manifest TEXT NOT NULL, pinned_at INTEGER NOT NULL) STRICT;
  CREATE TABLE snapshot_imports (
    id TEXT PRIMARY KEY,
    manifest TEXT,
    received TEXT NOT NULL,
    activation TEXT,
    result TEXT,
    changed_at INTEGER NOT NULL
  ) STRICT;
`

/**
 * SQLite accepts a NOT NULL column on an existing table only with a default that is not null.
 */
const WAITING = `
  ALTER TABLE replica ADD COLUMN waiting INTEGER NOT NULL DEFAULT 0;
  CREATE TABLE provisional_records (
    collection TEXT NOT NULL,
    id TEXT NOT NULL,
    present INTEGER,
    document TEXT NOT NULL,
    clocks TEXT NOT NULL,
    PRIMARY KEY (collection, id)
  ) STRICT, WITHOUT ROWID;
`

/** The steps from an empty file to the present schema. A store's version is the number of steps it has taken. */
export const MIGRATIONS: readonly ((database: StoreDatabase) => void)[] = [
  (database) => database.exec(FIRST_TABLES),
  (database) => database.exec(WAITING),
  // References with further members count from here on.
  (database) => new RecordTable(database, 'records').listFilesAgain(),
  (database) => database.exec('ALTER TABLE replica ADD COLUMN moved TEXT'),
]
