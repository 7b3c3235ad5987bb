/** Folders that several people share. */
export const SHARE_SCHEMA = `
  CREATE TABLE sharing_keys (
    user_id TEXT PRIMARY KEY,
    key_version INTEGER NOT NULL,
    fingerprint TEXT NOT NULL,
    bundle TEXT NOT NULL,
    -- Since a new password, which doesn't open it.
    is_lost INTEGER NOT NULL DEFAULT 0,
    created_at INTEGER NOT NULL
  ) WITHOUT ROWID;

  CREATE TABLE shares (
    share_id TEXT PRIMARY KEY,
    user_id TEXT NOT NULL,
    vault_id TEXT NOT NULL,
    -- Of the key: active, rotation-required or rotating.
    status TEXT NOT NULL,
    generation INTEGER NOT NULL,
    stream_id INTEGER NOT NULL,
    -- No number comes twice. While the key rotates, this is the one that the owner fills.
    next_generation INTEGER NOT NULL,
    next_stream_id INTEGER,
    key_commitment TEXT,
    begun_at INTEGER,
    -- Grows with whatever members see of the share besides its files.
    control_version INTEGER NOT NULL,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL
  ) WITHOUT ROWID;
  CREATE INDEX shares_of_user ON shares (user_id);
  CREATE INDEX shares_of_vault ON shares (vault_id);
  CREATE INDEX rotating_shares ON shares (begun_at) WHERE begun_at IS NOT NULL;
  CREATE TABLE share_roots (
    share_id TEXT NOT NULL,
    root_id TEXT NOT NULL,
    metadata TEXT NOT NULL,
    -- What it held is in the stream until the key rotates, so that its id doesn't come again.
    is_removed INTEGER NOT NULL DEFAULT 0,
    PRIMARY KEY (share_id, root_id)
  ) WITHOUT ROWID;
  CREATE TABLE share_members (
    share_id TEXT NOT NULL,
    user_id TEXT NOT NULL,
    role TEXT NOT NULL,
    state TEXT NOT NULL,
    -- The share's key, wrapped for this key of the member. Null once the membership has ended.
    wrapping TEXT,
    key_version INTEGER NOT NULL,
    fingerprint TEXT NOT NULL,
    joined_at INTEGER NOT NULL,
    ended_at INTEGER,
    PRIMARY KEY (share_id, user_id)
  ) WITHOUT ROWID;
  CREATE INDEX shares_of_member ON share_members (user_id, share_id);

  CREATE TABLE share_invites (
    invite_id TEXT PRIMARY KEY,
    share_id TEXT NOT NULL,
    invitee_id TEXT NOT NULL,
    role TEXT NOT NULL,
    state TEXT NOT NULL,
    wrapping TEXT NOT NULL,
    sealed_note TEXT,
    expires_at INTEGER NOT NULL,
    created_at INTEGER NOT NULL,
    resolved_at INTEGER
  ) WITHOUT ROWID;
  CREATE INDEX invites_of_share ON share_invites (share_id);
  CREATE INDEX invites_of_invitee ON share_invites (invitee_id);
  CREATE TABLE pending_invites (
    pending_id TEXT PRIMARY KEY,
    share_id TEXT NOT NULL,
    email TEXT NOT NULL,
    role TEXT NOT NULL,
    expires_at INTEGER NOT NULL,
    created_at INTEGER NOT NULL,
    UNIQUE (share_id, email)
  ) WITHOUT ROWID;
  `;
