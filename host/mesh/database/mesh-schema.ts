/**
 * Holds the SQL that lays out a workspace's Mesh database, for `openMeshDatabase` to run. The main
 * text runs only on an empty database, in one transaction with the version number; the added
 * tables run at every opening. The opener also takes its list of required tables from the main
 * text by matching `CREATE TABLE IF NOT EXISTS`, so that wording matters. A table newly put in the
 * main text would get existing databases refused, while one in the added text is created when they
 * are next opened. `IF NOT EXISTS` leaves an existing table's columns as they are.
 */
export const MESH_SCHEMA_VERSION = 10

/** Times are ISO texts, except `next_attempt_at` and the outbox's `mailbox_expires_at`: epoch milliseconds. */
export const MESH_SCHEMA_SQL = `
CREATE TABLE IF NOT EXISTS mesh_pending_operations (
  peer_id TEXT NOT NULL,
  operation_id TEXT NOT NULL,
  operation_json TEXT NOT NULL,
  frontier_json TEXT NOT NULL,
  generation INTEGER NOT NULL,
  enqueued_at TEXT NOT NULL,
  replay_page_id TEXT,
  shape_id TEXT,
  sync_schema_version INTEGER,
  PRIMARY KEY (peer_id, operation_id)
);
CREATE TABLE IF NOT EXISTS mesh_outbox (
  id TEXT NOT NULL,
  peer_id TEXT NOT NULL,
  type TEXT NOT NULL,
  envelope_json TEXT NOT NULL,
  attempts INTEGER NOT NULL DEFAULT 0,
  next_attempt_at INTEGER NOT NULL DEFAULT 0,
  last_error TEXT,
  reply_to TEXT,
  replay_page_id TEXT,
  mailbox_expires_at INTEGER,
  PRIMARY KEY (id, peer_id)
);
CREATE TABLE IF NOT EXISTS mesh_inbound (
  id TEXT NOT NULL,
  sender_id TEXT NOT NULL,
  type TEXT NOT NULL,
  envelope_json TEXT NOT NULL,
  persisted_at TEXT NOT NULL,
  admitted_at TEXT,
  applied INTEGER NOT NULL DEFAULT 0,
  state TEXT NOT NULL DEFAULT 'received',
  attempts INTEGER NOT NULL DEFAULT 0,
  last_error TEXT,
  committed_at TEXT,
  acked_at TEXT,
  next_attempt_at INTEGER NOT NULL DEFAULT 0,
  retries INTEGER NOT NULL DEFAULT 0,
  PRIMARY KEY (sender_id, id)
);
CREATE INDEX IF NOT EXISTS mesh_inbound_due ON mesh_inbound (next_attempt_at)
  WHERE state IN ('received','app-committed','ack-pending');
CREATE INDEX IF NOT EXISTS mesh_inbound_settled ON mesh_inbound (COALESCE(acked_at,committed_at,persisted_at), id)
  WHERE state IN ('acked','rejected');
CREATE TABLE IF NOT EXISTS mesh_frontiers (
  device_id TEXT PRIMARY KEY,
  frontier_json TEXT NOT NULL,
  updated_at TEXT NOT NULL
);
CREATE TABLE IF NOT EXISTS mesh_peer_state (
  device_id TEXT PRIMARY KEY,
  sync_protocol INTEGER,
  capability_source TEXT,
  first_known_at TEXT,
  last_compatible_at TEXT,
  repair_required INTEGER NOT NULL DEFAULT 0,
  updated_at TEXT NOT NULL
);
CREATE TABLE IF NOT EXISTS mesh_checkpoints (
  member_id TEXT NOT NULL,
  origin_device_id TEXT NOT NULL,
  generation INTEGER NOT NULL,
  contiguous_seq INTEGER NOT NULL,
  authenticated_at TEXT NOT NULL,
  PRIMARY KEY (member_id, origin_device_id, generation)
);
CREATE TABLE IF NOT EXISTS mesh_repairs (
  peer_id TEXT PRIMARY KEY,
  state TEXT NOT NULL,
  request_json TEXT,
  manifest_json TEXT,
  progress_json TEXT,
  evidence_id TEXT,
  confirmed_at TEXT,
  last_error TEXT,
  updated_at TEXT NOT NULL
);
CREATE TABLE IF NOT EXISTS mesh_replay_progress (
  peer_id TEXT PRIMARY KEY,
  generation INTEGER NOT NULL,
  authenticated_seq INTEGER NOT NULL,
  cursor TEXT,
  cursor_after INTEGER,
  page_id TEXT,
  page_from INTEGER,
  page_to INTEGER,
  has_more INTEGER NOT NULL DEFAULT 0,
  state TEXT NOT NULL,
  mailbox_expires_at TEXT,
  updated_at TEXT NOT NULL
);
CREATE TABLE IF NOT EXISTS mesh_shape_barriers (
  peer_id TEXT PRIMARY KEY,
  shape_id TEXT NOT NULL,
  sync_schema_version INTEGER NOT NULL,
  manifest_digest TEXT,
  state TEXT NOT NULL,
  source_digest TEXT,
  activated_at TEXT,
  last_error TEXT,
  updated_at TEXT NOT NULL
);
CREATE TABLE IF NOT EXISTS mesh_local_shapes (
  shape_id TEXT PRIMARY KEY,
  sync_schema_version INTEGER NOT NULL,
  state TEXT NOT NULL,
  manifest_digest TEXT,
  source_digest TEXT,
  runtime_ready INTEGER NOT NULL DEFAULT 0,
  activated_at TEXT NOT NULL,
  retired_at TEXT
);
CREATE TABLE IF NOT EXISTS mesh_meta (
  key TEXT PRIMARY KEY,
  value TEXT NOT NULL
);
CREATE TABLE IF NOT EXISTS mesh_generation (
  id INTEGER PRIMARY KEY CHECK(id=1),
  generation INTEGER NOT NULL,
  baseline_id TEXT,
  certificate_json TEXT,
  activated_at TEXT NOT NULL
);
CREATE TABLE IF NOT EXISTS mesh_generation_acks (
  generation INTEGER NOT NULL,
  device_id TEXT NOT NULL,
  acknowledged_at TEXT NOT NULL,
  PRIMARY KEY (generation, device_id)
);
CREATE TABLE IF NOT EXISTS mesh_generation_baselines (
  generation INTEGER PRIMARY KEY,
  baseline_json TEXT NOT NULL,
  retained INTEGER NOT NULL DEFAULT 1,
  created_at TEXT NOT NULL
);
CREATE TABLE IF NOT EXISTS mesh_file_jobs (
  hash TEXT PRIMARY KEY,
  bytes INTEGER NOT NULL,
  attempts INTEGER NOT NULL DEFAULT 0,
  next_attempt_at INTEGER NOT NULL DEFAULT 0,
  last_error TEXT,
  updated_at TEXT NOT NULL
);
CREATE TABLE IF NOT EXISTS mesh_quarantine (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  generation INTEGER,
  sender_id TEXT,
  envelope_json TEXT NOT NULL,
  reason TEXT NOT NULL,
  quarantined_at TEXT NOT NULL
);
INSERT OR IGNORE INTO mesh_generation(id,generation,activated_at) VALUES(1,1,datetime('now'));
`

/** Tables that a database of this version may still lack. */
export const MESH_ADDED_TABLES_SQL = `
CREATE TABLE IF NOT EXISTS mesh_transfer_jobs (
  id TEXT PRIMARY KEY,
  kind TEXT NOT NULL,
  peer_id TEXT NOT NULL,
  state TEXT NOT NULL,
  payload_digest TEXT NOT NULL,
  payload_json TEXT NOT NULL,
  last_error TEXT,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  completed_at TEXT
);
CREATE TABLE IF NOT EXISTS mesh_snapshot_transfers (
  peer_id TEXT NOT NULL,
  epoch INTEGER NOT NULL,
  generation INTEGER NOT NULL,
  snapshot_id TEXT NOT NULL,
  manifest_json TEXT NOT NULL,
  manifest_digest TEXT NOT NULL,
  shape_json TEXT,
  state TEXT NOT NULL,
  released INTEGER NOT NULL DEFAULT 0,
  manifest_delivery_id TEXT,
  queued_chunks INTEGER NOT NULL DEFAULT 0,
  created_at TEXT NOT NULL,
  completed_at TEXT,
  PRIMARY KEY (peer_id, epoch, generation, snapshot_id)
);
CREATE TABLE IF NOT EXISTS mesh_replica_incarnations (
  generation INTEGER NOT NULL,
  device_id TEXT NOT NULL,
  incarnation_id TEXT NOT NULL,
  state TEXT NOT NULL,
  announced_at TEXT NOT NULL,
  retired_at TEXT,
  PRIMARY KEY (generation, device_id, incarnation_id)
);
CREATE TABLE IF NOT EXISTS recovery_generation_jobs (
  id TEXT PRIMARY KEY,
  workspace_id TEXT NOT NULL,
  source_recovery_id TEXT NOT NULL,
  parent_generation INTEGER NOT NULL,
  generation INTEGER NOT NULL,
  state TEXT NOT NULL,
  request_digest TEXT NOT NULL,
  detail_json TEXT NOT NULL,
  last_error TEXT,
  published_at TEXT,
  completed_at TEXT,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
);
`
