/*
 * Opens the SQLite database that the other record classes work on and brings its tables up to
 * date. The schema is a list of steps, and the database itself remembers in user_version how many
 * of them it has had. On opening, the connection is configured first, then the missing steps run
 * in one transaction, and only then does the caller get the database. Statements can therefore be
 * prepared against the newest tables right away. A separate check tells callers whether a failed
 * write was due to lack of room.
 */
import Database from "better-sqlite3";
import { CALENDAR_SCHEMA } from "./calendar-schema";
import { SHARE_SCHEMA } from "./share-schema";

export type RecordsDatabase = Database.Database;

/** Each entry brings the records from one version to the next. What stands here never changes. */
const SCHEMA = [
  `
  CREATE TABLE accounts (
    user_id TEXT PRIMARY KEY,
    email TEXT NOT NULL UNIQUE,
    email_verified_at INTEGER,
    sync_authorised INTEGER NOT NULL,
    password_version INTEGER NOT NULL,
    password_salt BLOB NOT NULL,
    password_hash BLOB NOT NULL,
    created_at INTEGER NOT NULL
  ) WITHOUT ROWID;

  CREATE TABLE sessions (
    session_id TEXT PRIMARY KEY,
    user_id TEXT NOT NULL,
    -- The newest tokens that were ever used. Older refresh tokens are gone.
    generation INTEGER NOT NULL,
    expires_at INTEGER NOT NULL
  ) WITHOUT ROWID;
  CREATE INDEX sessions_of_user ON sessions (user_id);
  CREATE TABLE session_tokens (
    token_hash BLOB PRIMARY KEY,
    session_id TEXT NOT NULL,
    is_refresh INTEGER NOT NULL,
    generation INTEGER NOT NULL,
    expires_at INTEGER NOT NULL
  ) WITHOUT ROWID;
  CREATE INDEX tokens_of_session ON session_tokens (session_id);

  CREATE TABLE mail_tokens (
    token_hash BLOB PRIMARY KEY,
    user_id TEXT NOT NULL,
    purpose TEXT NOT NULL,
    expires_at INTEGER NOT NULL
  ) WITHOUT ROWID;
  CREATE INDEX mail_tokens_of_user ON mail_tokens (user_id);
  CREATE TABLE pairing_codes (
    code_hash BLOB PRIMARY KEY,
    vault_id TEXT NOT NULL,
    uses_left INTEGER NOT NULL,
    expires_at INTEGER NOT NULL
  ) WITHOUT ROWID;
  CREATE INDEX pairing_codes_of_vault ON pairing_codes (vault_id);

  CREATE TABLE vaults (
    vault_id TEXT PRIMARY KEY,
    user_id TEXT NOT NULL,
    name TEXT NOT NULL,
    key_hash TEXT NOT NULL,
    wrapped_key TEXT NOT NULL,
    kdf_params TEXT NOT NULL,
    salt TEXT NOT NULL,
    stream_id INTEGER NOT NULL,
    created_at INTEGER NOT NULL
  ) WITHOUT ROWID;
  CREATE INDEX vaults_of_user ON vaults (user_id);

  -- A vault, or one key generation of a share.
  CREATE TABLE streams (
    stream_id INTEGER PRIMARY KEY AUTOINCREMENT,
    -- Whose room it takes. Nobody's streams wait to be taken away.
    user_id TEXT,
    clock INTEGER NOT NULL DEFAULT 0,
    used_bytes INTEGER NOT NULL DEFAULT 0,
    lifted_at INTEGER
  );
  CREATE INDEX streams_of_user ON streams (user_id);
  CREATE TABLE revisions (
    stream_id INTEGER NOT NULL,
    clock INTEGER NOT NULL,
    rev_id TEXT NOT NULL,
    address TEXT NOT NULL,
    parent_rev_id TEXT,
    merge_parent_rev_id TEXT,
    -- A deletion has neither of them.
    content_id INTEGER,
    blob_hash TEXT,
    meta TEXT NOT NULL,
    author TEXT NOT NULL,
    created_at INTEGER NOT NULL,
    repeat_hash BLOB NOT NULL,
    PRIMARY KEY (stream_id, clock)
  ) WITHOUT ROWID;
  CREATE UNIQUE INDEX revisions_by_repeat ON revisions (stream_id, repeat_hash);
  CREATE TABLE heads (
    stream_id INTEGER NOT NULL,
    address TEXT NOT NULL,
    clock INTEGER NOT NULL,
    -- How many revisions came here since the older ones were taken away.
    revisions INTEGER NOT NULL DEFAULT 1,
    PRIMARY KEY (stream_id, address)
  ) WITHOUT ROWID;
  CREATE INDEX heads_by_clock ON heads (stream_id, clock);
  CREATE INDEX long_histories ON heads (revisions) WHERE revisions > 600;

  CREATE TABLE contents (
    content_id INTEGER PRIMARY KEY,
    stream_id INTEGER NOT NULL,
    -- How many heads have it, and since when none does.
    heads INTEGER NOT NULL,
    unused_since INTEGER,
    bytes BLOB NOT NULL
  );
  CREATE INDEX contents_of_stream ON contents (stream_id);
  CREATE INDEX unused_contents ON contents (unused_since) WHERE unused_since IS NOT NULL;
  CREATE TABLE blobs (
    stream_id INTEGER NOT NULL,
    hash TEXT NOT NULL,
    size INTEGER NOT NULL,
    heads INTEGER NOT NULL,
    unused_since INTEGER,
    PRIMARY KEY (stream_id, hash)
  ) WITHOUT ROWID;
  CREATE INDEX unused_blobs ON blobs (unused_since) WHERE unused_since IS NOT NULL;
  `,
  CALENDAR_SCHEMA,
  SHARE_SCHEMA,
  `
  -- Whether a head has ever had it. The first revision of one that was sent long ago may still come.
  ALTER TABLE blobs ADD COLUMN was_used INTEGER NOT NULL DEFAULT 1;
  `,
  `
  -- Who was here before keeps the room of an account.
  ALTER TABLE accounts ADD COLUMN awaits_confirmation INTEGER NOT NULL DEFAULT 0;
  CREATE INDEX unconfirmed_accounts ON accounts (user_id) WHERE awaits_confirmation = 1;
  `,
];

/** The records of a server, in a file, or in memory for `":memory:"` and for the bytes of a database. */
export function openRecords(source: string | Buffer): RecordsDatabase {
  // Creates the file if there is none. A Buffer is taken as the contents of a database and opened
  // in memory, so changes do not reach the place it came from.
  const database = new Database(source);
  try {
    database.pragma("journal_mode = WAL");
    // Beside the journal this is lower by default, and the last answers before a power cut would be forgotten.
    database.pragma("synchronous = FULL");
    // 64 MiB. After a burst of writes the log file would otherwise keep its largest size; with the
    // limit it is cut back once the log starts over.
    database.pragma("journal_size_limit = 67108864");
    // A command may be at work beside the server.
    database.pragma("busy_timeout = 10000");
    // The number of steps that were applied, which is 0 in a new database.
    const version = database.pragma("user_version", { simple: true }) as number;
    // Checked before any step runs, because this code does not know what later steps did to the
    // tables.
    if (version > SCHEMA.length) throw new Error("These records were written by a newer version of the server.");
    // The steps and the new number belong to one transaction, which SQLite allows for table
    // changes too. If a step fails, the tables and the number both stay as they were, and the next
    // start tries again from there.
    const update = database.transaction(() => {
      // The version doubles as the index of the first missing step. With five entries, a database
      // at version 3 runs those at index 3 and 4, the two that add columns, and ends at 5. So
      // entries may only be added at the end: one put in between would shift the others, and
      // existing databases would skip it or run a step twice.
      for (const step of SCHEMA.slice(version)) database.exec(step);
      database.pragma(`user_version = ${SCHEMA.length}`);
    });
    // Takes the write lock at once, and waits for it as long as the busy timeout allows. A
    // database that is up to date skips the transaction.
    if (version < SCHEMA.length) update.immediate();
    return database;
  } catch (error) {
    // The caller never gets the connection in this case, so nobody else could close it and free
    // the file.
    database.close();
    throw error;
  }
}

/** Whether a write failed because there is no room left for it. */
export function isFullError(error: unknown): boolean {
  // Anything can be thrown, also null or a string; those simply have no code and count as another
  // kind of error.
  const code = (error as { readonly code?: unknown } | null)?.code;
  // The first code comes from SQLite, the other two from the file system: a full disk and a
  // used-up quota. This way the check also fits writes of ordinary files.
  return code === "SQLITE_FULL" || code === "ENOSPC" || code === "EDQUOT";
}
