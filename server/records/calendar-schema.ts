/** Other people's calendars, as vaults import them. */
export const CALENDAR_SCHEMA = `
  -- Leave to read somebody's calendars, sealed with the server's key.
  CREATE TABLE calendar_connections (
    user_id TEXT NOT NULL,
    provider TEXT NOT NULL,
    sealed_token BLOB NOT NULL,
    -- The provider no longer takes the token.
    is_refused INTEGER NOT NULL DEFAULT 0,
    connected_at INTEGER NOT NULL,
    PRIMARY KEY (user_id, provider)
  ) WITHOUT ROWID;

  CREATE TABLE calendar_vaults (
    vault_id TEXT PRIMARY KEY,
    settings TEXT NOT NULL,
    feed_version INTEGER NOT NULL DEFAULT 0,
    -- Who stands before it has missed changes that nobody knows any more.
    reset_before INTEGER NOT NULL DEFAULT 0,
    policy_version INTEGER NOT NULL DEFAULT 0
  ) WITHOUT ROWID;
  CREATE TABLE calendar_rules (
    vault_id TEXT NOT NULL,
    rule_id TEXT NOT NULL,
    provider TEXT NOT NULL,
    calendar_id TEXT NOT NULL,
    series_id TEXT NOT NULL,
    title TEXT NOT NULL,
    PRIMARY KEY (vault_id, rule_id)
  ) WITHOUT ROWID;

  -- One calendar of one vault.
  CREATE TABLE calendar_sources (
    source_id INTEGER PRIMARY KEY AUTOINCREMENT,
    vault_id TEXT NOT NULL,
    provider TEXT NOT NULL,
    calendar_id TEXT NOT NULL,
    -- Where the provider goes on to tell what changed, and for which days. Null until all was read once.
    cursor TEXT,
    read_from INTEGER NOT NULL DEFAULT 0,
    read_to INTEGER NOT NULL DEFAULT 0,
    label TEXT NOT NULL DEFAULT '',
    timezone TEXT,
    last_success_at INTEGER,
    UNIQUE (vault_id, provider, calendar_id)
  );
  CREATE TABLE calendar_events (
    vault_id TEXT NOT NULL,
    -- UTF-16 with the high byte first: clients want the events in this order.
    event_key BLOB NOT NULL,
    -- 0 for what clients never heard of.
    feed_version INTEGER NOT NULL,
    -- shown, ignored or gone
    state TEXT NOT NULL,
    source_id INTEGER NOT NULL,
    series_id TEXT NOT NULL,
    -- How the provider names this very occurrence.
    provider_ref TEXT NOT NULL,
    starts_at INTEGER NOT NULL,
    ends_at INTEGER NOT NULL,
    first_seen_at INTEGER NOT NULL,
    changed_at INTEGER NOT NULL,
    content_hash BLOB,
    content TEXT,
    PRIMARY KEY (vault_id, event_key)
  );
  CREATE INDEX calendar_feed ON calendar_events (vault_id, feed_version);
  CREATE INDEX calendar_refs ON calendar_events (source_id, provider_ref);
  CREATE INDEX calendar_series ON calendar_events (source_id, series_id);
  CREATE INDEX calendar_ends ON calendar_events (ends_at) WHERE state <> 'gone';
  CREATE INDEX calendar_tombstones ON calendar_events (changed_at) WHERE state = 'gone';
`;
