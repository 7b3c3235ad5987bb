import type { RecordsDatabase } from "./database";

export type EventState = "shown" | "ignored" | "gone";

export interface StoredEvent {
  readonly eventKey: string;
  /** The event's place in the feed; 0 when clients never heard of it. */
  readonly feedVersion: number;
  readonly state: EventState;
  readonly sourceId: number;
  readonly seriesId: string;
  /** How the provider names this very occurrence. */
  readonly providerRef: string;
  readonly startsAt: number;
  readonly endsAt: number;
  readonly firstSeenAt: number;
  readonly changedAt: number;
  /** By it, events are compared without reading them. */
  readonly contentHash: Uint8Array | null;
  /** Null once the event is gone. */
  readonly content: string | null;
}

interface EventRow extends Omit<StoredEvent, "eventKey"> {
  readonly eventKey: Uint8Array;
}

/** The events of all vaults, each with its newest change. */
export class CalendarEventRecords {
  private readonly statements: Statements;

  constructor(database: RecordsDatabase) {
    this.statements = prepareStatements(database);
  }

  event(vaultId: string, eventKey: string): StoredEvent | undefined {
    const row = this.statements.event.get(vaultId, toBytes(eventKey));
    return row && toEvent(row);
  }

  /** In the place of what was there. */
  put(vaultId: string, event: StoredEvent): void {
    this.statements.put.run({ ...event, vaultId, eventKey: toBytes(event.eventKey) });
  }

  /** The events whose key comes after that one, in the order of their keys. */
  *shownAfter(vaultId: string, eventKey: string): Generator<StoredEvent> {
    for (const row of this.statements.shownAfter.iterate(vaultId, toBytes(eventKey))) yield toEvent(row);
  }

  /** What changed since, in the order of the changes. */
  *changedAfter(vaultId: string, feedVersion: number): Generator<StoredEvent> {
    for (const row of this.statements.changedAfter.iterate(vaultId, feedVersion)) yield toEvent(row);
  }

  /** Those that the provider means by a name: of one occurrence, or of a whole series. */
  byProviderRef(sourceId: number, ref: string): readonly StoredEvent[] {
    return this.statements.byProviderRef.all({ sourceId, ref }).map(toEvent);
  }

  ofSeries(sourceId: number, seriesId: string): readonly StoredEvent[] {
    return this.statements.ofSeries.all(sourceId, seriesId).map(toEvent);
  }

  /** The keys of a calendar's events that aren't gone and end after that moment. */
  keysOfSource(vaultId: string, sourceId: number, endsAfter: number): readonly string[] {
    return this.statements.keysOfSource.all(vaultId, sourceId, endsAfter).map(fromBytes);
  }

  ignoredKeysOf(sourceId: number, seriesId: string, after: string, limit: number): readonly string[] {
    return this.statements.ignoredKeys.all(sourceId, seriesId, toBytes(after), limit).map(fromBytes);
  }

  /** Some events of a vault that ended before that moment. */
  endedBefore(vaultId: string, time: number, limit: number): readonly StoredEvent[] {
    return this.statements.endedBefore.all(vaultId, time, limit).map(toEvent);
  }

  /** Forgets some events that went before that moment, and gives for each its vault and its place in the feed. */
  forgetGone(before: number, limit: number): readonly { readonly vaultId: string; readonly feedVersion: number }[] {
    return this.statements.forgetGone.all(before, limit);
  }
}

function toEvent(row: EventRow): StoredEvent {
  return { ...row, eventKey: fromBytes(row.eventKey) };
}

function toBytes(text: string): Buffer {
  return Buffer.from(text, "utf16le").swap16();
}

function fromBytes(bytes: Uint8Array): string {
  return Buffer.from(bytes).swap16().toString("utf16le");
}

type Statements = ReturnType<typeof prepareStatements>;

const EVENT = `event_key AS eventKey, feed_version AS feedVersion, state, source_id AS sourceId,
  series_id AS seriesId, provider_ref AS providerRef, starts_at AS startsAt, ends_at AS endsAt,
  first_seen_at AS firstSeenAt, changed_at AS changedAt, content_hash AS contentHash, content`;

function prepareStatements(database: RecordsDatabase) {
  const events = <Parameters extends unknown[]>(condition: string) =>
    database.prepare<Parameters, EventRow>(`SELECT ${EVENT} FROM calendar_events WHERE ${condition}`);
  return {
    event: events<[string, Uint8Array]>("vault_id = ? AND event_key = ?"),
    put: database.prepare<[EventRow & { readonly vaultId: string }]>(
      `INSERT OR REPLACE INTO calendar_events (vault_id, event_key, feed_version, state, source_id, series_id,
        provider_ref, starts_at, ends_at, first_seen_at, changed_at, content_hash, content) VALUES (@vaultId, @eventKey,
        @feedVersion, @state, @sourceId, @seriesId, @providerRef, @startsAt, @endsAt, @firstSeenAt, @changedAt,
        @contentHash, @content)`,
    ),
    shownAfter: events<[string, Uint8Array]>("vault_id = ? AND event_key > ? AND state = 'shown' ORDER BY event_key"),
    changedAfter: events<[string, number]>("vault_id = ? AND feed_version > ? ORDER BY feed_version"),
    byProviderRef: events<[{ readonly sourceId: number; readonly ref: string }]>(
      "source_id = @sourceId AND (provider_ref = @ref OR series_id = @ref) AND state <> 'gone'",
    ),
    ofSeries: events<[number, string]>("source_id = ? AND series_id = ? AND state <> 'gone'"),
    keysOfSource: database
      .prepare<[string, number, number], Uint8Array>(
        `SELECT event_key FROM calendar_events
          WHERE vault_id = ? AND source_id = ? AND state <> 'gone' AND ends_at > ?`,
      )
      .pluck(),
    ignoredKeys: database
      .prepare<[number, string, Uint8Array, number], Uint8Array>(
        `SELECT event_key FROM calendar_events WHERE source_id = ? AND series_id = ? AND state = 'ignored'
          AND event_key > ? ORDER BY event_key LIMIT ?`,
      )
      .pluck(),
    endedBefore: events<[string, number, number]>("vault_id = ? AND state <> 'gone' AND ends_at <= ? LIMIT ?"),
    forgetGone: database.prepare<[number, number], { vaultId: string; feedVersion: number }>(
      `DELETE FROM calendar_events WHERE rowid IN
        (SELECT rowid FROM calendar_events WHERE state = 'gone' AND changed_at <= ? LIMIT ?)
        RETURNING vault_id AS vaultId, feed_version AS feedVersion`,
    ),
  };
}
