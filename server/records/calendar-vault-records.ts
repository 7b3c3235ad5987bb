/*
 * Keeps what each vault imports from calendars: its settings and version numbers, its rules, the
 * calendars it reads with their cursors, and the users' sealed connections to providers. Each
 * method runs one or two statements that were prepared when the object was made, so the tables
 * must exist by then. Rows come back as plain objects whose fields match the stored interfaces
 * through column aliases. Callers usually read an object, copy it with changes and put it back
 * whole. Where several such calls belong together, they go inside the transaction method.
 */
import type { CalendarProvider } from "../../shared/calendar/constants";
import type { RecordsDatabase } from "./database";
import { clockAt } from "./stream-records";

export interface StoredCalendarVault {
  /** As JSON. */
  readonly settings: string;
  /**
   * Only rises in restartFeeds, by at least one. In putVault it is stored as given, so the caller
   * must not hand back an older number.
   */
  readonly feedVersion: number;
  /** Who stands before it has missed changes that nobody knows any more. */
  readonly resetBefore: number;
  readonly policyVersion: number;
}

export interface StoredRule {
  readonly ruleId: string;
  readonly provider: CalendarProvider;
  readonly calendarId: string;
  readonly seriesId: string;
  readonly title: string;
}

export interface StoredSource {
  readonly sourceId: number;
  readonly vaultId: string;
  readonly provider: CalendarProvider;
  readonly calendarId: string;
  /** Where the provider goes on to tell what changed. Null until all was read. */
  readonly cursor: string | null;
  /** Between these moments. */
  readonly readFrom: number;
  readonly readTo: number;
  readonly label: string;
  readonly timezone: string | null;
  /**
   * Null in a new row, since the column has no default.
   */
  readonly lastSuccessAt: number | null;
}

export interface StoredConnection {
  readonly userId: string;
  readonly provider: CalendarProvider;
  readonly sealedToken: Uint8Array;
  /**
   * 0 or 1, as SQLite has no booleans and better-sqlite3 throws when it is asked to bind one.
   */
  readonly isRefused: number;
  readonly connectedAt: number;
}

/**
 * One object stands for all vaults without a row, so nobody may change it; readonly guards that at
 * compile time only. The zeros equal the column defaults of calendar_vaults.
 */
const NOTHING_CHOSEN: StoredCalendarVault = { settings: "", feedVersion: 0, resetBefore: 0, policyVersion: 0 };

/** What vaults import, from where, and what they leave out. */
export class CalendarVaultRecords {
  private readonly statements: Statements;

  constructor(private readonly database: RecordsDatabase) {
    this.statements = prepareStatements(database);
  }

  /** Writes all or nothing. */
  transaction<Result>(work: () => Result): Result {
    // Takes the write lock before the work starts, so what the work reads cannot be changed by
    // another process before it writes. The work must be synchronous: the transaction commits as
    // soon as it returns, and rolls back if it throws.
    return this.database.transaction(work).immediate();
  }

  /** A vault about which nothing is known yet has empty settings. */
  vault(vaultId: string): StoredCalendarVault {
    return this.statements.vault.get(vaultId) ?? NOTHING_CHOSEN;
  }

  putVault(vaultId: string, vault: StoredCalendarVault): void {
    // Replaces the whole row, so the version numbers must be carried over from a vault read in the
    // same transaction. The vaultId stands after the spread so that it wins over a field of that
    // name.
    this.statements.putVault.run({ ...vault, vaultId });
  }

  allVaults(): readonly string[] {
    // Only vaults that were put at least once; one that merely has rules or sources is not among
    // them.
    return this.statements.allVaults.all();
  }

  /** After a backup was put back, whoever read the feeds before starts anew, and so does the server with the providers. */
  restartFeeds(now: number): void {
    // Both columns get the same number, because SQLite computes them from the row as it was. With
    // a feed version of 7 and a least of 5 both become 8; with a least of 20 both become 20.
    this.statements.liftFeeds.run({ least: clockAt(now) });
    // Without a cursor a calendar counts as never read. The days, label and last success stay as
    // they were.
    this.statements.forgetCursors.run();
  }

  rules(vaultId: string): readonly StoredRule[] {
    // Sorted by title byte by byte, so "Zoo" comes before "apple"; the rule's id settles equal
    // titles, which keeps the order stable.
    return this.statements.rules.all(vaultId);
  }

  addRule(vaultId: string, rule: StoredRule): void {
    // A plain insert: an id that the vault already has throws instead of replacing the rule.
    this.statements.addRule.run({ ...rule, vaultId });
  }

  removeRule(vaultId: string, ruleId: string): void {
    this.statements.removeRule.run(vaultId, ruleId);
  }

  /** The calendar of a vault, which is made when it is new. */
  source(vaultId: string, provider: CalendarProvider, calendarId: string): StoredSource {
    const { source, addSource } = this.statements;
    const known = source.get(vaultId, provider, calendarId);
    if (known) return known;
    addSource.run(vaultId, provider, calendarId);
    // Read again to learn the new id and the defaults: no cursor, 0 for both days, an empty label.
    // The insert throws or leaves a row, hence the exclamation mark.
    return source.get(vaultId, provider, calendarId)!;
  }

  sourcesOf(vaultId: string): readonly StoredSource[] {
    return this.statements.sourcesOf.all(vaultId);
  }

  putSource(source: StoredSource): void {
    // Finds the row by sourceId alone and leaves vault, provider and calendar id as they are. If
    // the source was removed meanwhile, nothing is written and it does not come back.
    this.statements.putSource.run(source);
  }

  removeSource(sourceId: number): void {
    // Rows of calendar_events with this id are not touched. AUTOINCREMENT never gives the id out
    // again, so a calendar that is added later cannot take them over.
    this.statements.removeSource.run(sourceId);
  }

  connection(userId: string, provider: CalendarProvider): StoredConnection | undefined {
    return this.statements.connection.get(userId, provider);
  }

  putConnection(connection: StoredConnection): void {
    // There is one connection for each user and provider. A new one replaces the token, the
    // refusal mark and the time together.
    this.statements.putConnection.run(connection);
  }

  removeConnection(userId: string, provider: CalendarProvider): void {
    this.statements.removeConnection.run(userId, provider);
  }
}

type Statements = ReturnType<typeof prepareStatements>;

/**
 * Shared by the two queries that give a StoredSource. A new column has to be added here, in the
 * interface and in putSource, as the type given to prepare is not checked against the rows.
 */
const SOURCE = `SELECT source_id AS sourceId, vault_id AS vaultId, provider, calendar_id AS calendarId, cursor,
  read_from AS readFrom, read_to AS readTo, label, timezone, last_success_at AS lastSuccessAt FROM calendar_sources`;

function prepareStatements(database: RecordsDatabase) {
  return {
    vault: database.prepare<[string], StoredCalendarVault>(
      `SELECT settings, feed_version AS feedVersion, reset_before AS resetBefore, policy_version AS policyVersion
        FROM calendar_vaults WHERE vault_id = ?`,
    ),
    putVault: database.prepare<[StoredCalendarVault & { readonly vaultId: string }]>(
      `INSERT OR REPLACE INTO calendar_vaults (vault_id, settings, feed_version, reset_before, policy_version)
        VALUES (@vaultId, @settings, @feedVersion, @resetBefore, @policyVersion)`,
    ),
    allVaults: database.prepare<[], string>("SELECT vault_id FROM calendar_vaults").pluck(),
    liftFeeds: database.prepare<[{ readonly least: number }]>(
      `UPDATE calendar_vaults
        SET feed_version = max(feed_version + 1, @least), reset_before = max(feed_version + 1, @least)`,
    ),
    forgetCursors: database.prepare<[]>("UPDATE calendar_sources SET cursor = NULL"),

    rules: database.prepare<[string], StoredRule>(
      `SELECT rule_id AS ruleId, provider, calendar_id AS calendarId, series_id AS seriesId, title
        FROM calendar_rules WHERE vault_id = ? ORDER BY title, rule_id`,
    ),
    addRule: database.prepare<[StoredRule & { readonly vaultId: string }]>(
      `INSERT INTO calendar_rules (vault_id, rule_id, provider, calendar_id, series_id, title)
        VALUES (@vaultId, @ruleId, @provider, @calendarId, @seriesId, @title)`,
    ),
    removeRule: database.prepare<[string, string]>("DELETE FROM calendar_rules WHERE vault_id = ? AND rule_id = ?"),

    source: database.prepare<[string, string, string], StoredSource>(
      `${SOURCE} WHERE vault_id = ? AND provider = ? AND calendar_id = ?`,
    ),
    sourcesOf: database.prepare<[string], StoredSource>(`${SOURCE} WHERE vault_id = ? ORDER BY provider, calendar_id`),
    addSource: database.prepare<[string, string, string]>(
      "INSERT INTO calendar_sources (vault_id, provider, calendar_id) VALUES (?, ?, ?)",
    ),
    putSource: database.prepare<[StoredSource]>(
      `UPDATE calendar_sources SET cursor = @cursor, read_from = @readFrom, read_to = @readTo, label = @label,
        timezone = @timezone, last_success_at = @lastSuccessAt WHERE source_id = @sourceId`,
    ),
    removeSource: database.prepare<[number]>("DELETE FROM calendar_sources WHERE source_id = ?"),

    connection: database.prepare<[string, string], StoredConnection>(
      `SELECT user_id AS userId, provider, sealed_token AS sealedToken, is_refused AS isRefused,
        connected_at AS connectedAt FROM calendar_connections WHERE user_id = ? AND provider = ?`,
    ),
    putConnection: database.prepare<[StoredConnection]>(
      `INSERT OR REPLACE INTO calendar_connections (user_id, provider, sealed_token, is_refused, connected_at)
        VALUES (@userId, @provider, @sealedToken, @isRefused, @connectedAt)`,
    ),
    removeConnection: database.prepare<[string, string]>(
      "DELETE FROM calendar_connections WHERE user_id = ? AND provider = ?",
    ),
  };
}
