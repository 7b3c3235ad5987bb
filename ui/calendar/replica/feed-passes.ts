/*
 * Works through the feed in passes of limited length, each going on from what the store has kept.
 * Without an active state, or with a full read already begun, a pass reads the snapshot into a
 * generation of its own and switches to it at the end; otherwise it reads the changes after the
 * checkpoint. Both ways hand their changes to `take`, and move their stored position only after it
 * has resolved. A result of true asks the caller for another pass. Passes must not overlap, since
 * they write the same stored states.
 */
import {
  type CalendarBootstrapPage,
  type CalendarFeedChange,
  type CalendarTombstoneChange,
  eventKeyOfChange,
} from "../../../shared/calendar/feed-records";
import { type CalendarReconcileOperation, calendarChangeToOperation } from "../../../shared/calendar/operations";
import { untilAborted } from "../../../shared/until-aborted";
import { AccountError, type AccountErrorName } from "../../sync/account/account-error";
import { FEED_PAGE_ITEMS, MAX_IMPORTED_EVENTS, PAGES_PER_PASS } from "./constants";
import { CalendarFeedFailure, type CalendarReplicaPorts, type CalendarReplicaStatus } from "./contracts";
import type { CalendarActiveState, CalendarStagingState, ReplicaStore } from "./replica-store";

export interface FeedPassPorts extends Pick<CalendarReplicaPorts, "client" | "now" | "serverVaultId" | "session"> {
  readonly store: ReplicaStore;
  /** How far the vault had come when it forgot its events, if it did. */
  readonly followedTo: number | null;
  /** Resolves once the vault has taken all of them for good. */
  apply(operations: readonly CalendarReconcileOperation[]): Promise<void>;
  tell(change: Partial<CalendarReplicaStatus>): void;
}

/**
 * Brings the vault in line with the feed, a number of pages at a time. What a page says is kept first, then applied, and
 * only then counts as done: after a failure or a crash the same page comes once more, and finds its notes as they are.
 */
export class FeedPasses {
  constructor(
    private readonly ports: FeedPassPorts,
    private readonly signal: AbortSignal,
  ) {}

  /** Whether there is more to do. */
  async run(): Promise<boolean> {
    const { store } = this.ports;
    const active = await store.readActive();
    const staging = await store.readStaging(active);
    // A begun full read goes first, even if an active state exists, so an interrupted one is
    // finished before any news is read.
    return staging || !active ? this.readAll(active, staging) : this.readNews(active);
  }

  private async readAll(active: CalendarActiveState | null, begun: CalendarStagingState | null): Promise<boolean> {
    const { store, tell } = this.ports;
    tell({ phase: "bootstrapping" });
    let staging = begun;
    for (let pages = 0; pages < PAGES_PER_PASS; pages += 1) {
      // Looked at before a page is requested, because the last pass may have ended right after the
      // final page. With 20 pages, the first pass reads them all and the second one activates.
      if (staging?.done) {
        await this.activate(active, staging);
        // Changes made after the snapshot are still unread, so a pass for news has to follow.
        return true;
      }
      // A feed that ends at exactly 50,000 events has already been activated above; only one that
      // goes on from there is refused. This is thrown outside the `try`, so the staging state is
      // kept.
      if (staging && staging.events >= MAX_IMPORTED_EVENTS) {
        throw new CalendarFeedFailure("calendar-bootstrap-too-long", "The feed has more events than anybody can have.");
      }
      try {
        staging = await this.readPage(active, staging);
      } catch (error) {
        // The server may have let go of the snapshot, or tells another story. The next pass begins a new one.
        if (staging && isAboutSnapshot(error)) await store.forgetStaging();
        throw error;
      }
    }
    return true;
  }

  private async readPage(
    active: CalendarActiveState | null,
    before: CalendarStagingState | null,
  ): Promise<CalendarStagingState> {
    const { client, store } = this.ports;
    // On the first page both are null. The reply names the snapshot, and later pages ask for that
    // same one.
    const { snapshotVersion = null, cursor = null } = before ?? {};
    const page = await this.call((token, vaultId, options) =>
      client.getCalendarBootstrapPage(token, vaultId, { ...options, snapshotVersion, cursor }),
    );
    assertFollows(page, before);
    const staging = before ?? (await this.beginStaging(active, page));
    const { records, nextCursor, done } = page;
    const changes = records.map((record) => ({ kind: "upsert", feedVersion: record.feedVersion, record }) as const);
    // Must come before the new cursor is stored. If applying fails, the old cursor remains, the
    // same page is read again, and its records aren't counted twice in `events`.
    await this.take(staging, changes);
    const next = {
      ...staging,
      cursor: nextCursor,
      lastEventKey: records.at(-1)?.eventKey ?? staging.lastEventKey,
      events: staging.events + records.length,
      done,
    };
    await store.writeStaging(next);
    return next;
  }

  private async beginStaging(
    active: CalendarActiveState | null,
    { snapshotVersion }: CalendarBootstrapPage,
  ): Promise<CalendarStagingState> {
    const { store } = this.ports;
    // Picks the generation that isn't active: "b" while "a" is active, otherwise "a". The active
    // records stay readable for the comparison in `activate`.
    const generation = active?.generation === "a" ? "b" : "a";
    // Upserts left from an abandoned read would pass for present events in `activate`, and their
    // notes would never be reported as gone.
    await store.clear(generation);
    const place = { cursor: null, lastEventKey: null, events: 0, done: false };
    const staging = { version: 1, generation, snapshotVersion, ...place } as const;
    await store.writeStaging(staging);
    return staging;
  }

  /** All events are read: what the vault had before and isn't among them is gone. */
  private async activate(active: CalendarActiveState | null, staging: CalendarStagingState): Promise<void> {
    const { store, followedTo, tell, now } = this.ports;
    const { generation, snapshotVersion } = staging;
    if (active) {
      const present = new Set<string>();
      for await (const change of store.changes(generation)) {
        if (change.kind === "upsert") present.add(eventKeyOfChange(change));
      }
      const changedAt = new Date(now()).toISOString();
      let gone: CalendarTombstoneChange[] = [];
      for await (const change of store.changes(active.generation)) {
        this.signal.throwIfAborted();
        if (change.kind !== "upsert" || present.has(change.record.eventKey)) continue;
        const { eventKey, provider, calendarId, providerEventId, recurrenceId } = change.record;
        const identity = { eventKey, provider, calendarId, providerEventId, recurrenceId };
        // A snapshot version of 0 gives 1 here; 7 stays 7.
        const feedVersion = Math.max(1, snapshotVersion);
        gone.push({ version: 1, kind: "tombstone", feedVersion, changedAt, ...identity });
        if (gone.length < FEED_PAGE_ITEMS) continue;
        // The tombstones go into the new generation while the loop reads the old one. With 250
        // events gone, two batches of 100 leave here and the last 50 after the loop. If this is
        // interrupted, the finished staging state makes the next pass repeat it, and tombstones
        // don't count as present.
        await this.take(staging, gone);
        gone = [];
      }
      await this.take(staging, gone);
    }
    this.signal.throwIfAborted();
    // What was cancelled since the vault forgot its events is told by the news from then on alone.
    const checkpoint = active ? snapshotVersion : Math.min(snapshotVersion, followedTo ?? snapshotVersion);
    const place = { checkpoint, highWaterVersion: snapshotVersion };
    await store.activate({ version: 1, generation, ...place });
    tell(place);
    if (!active) return;
    // Whoever fills them next clears them first.
    await store.clear(active.generation).catch(() => console.warn("calendar old generation cleanup deferred"));
  }

  private async readNews(begun: CalendarActiveState): Promise<boolean> {
    const { client, store, tell } = this.ports;
    tell({ phase: "syncing", checkpoint: begun.checkpoint, highWaterVersion: begun.highWaterVersion });
    let active = begun;
    for (let pages = 0; pages < PAGES_PER_PASS; pages += 1) {
      const { checkpoint } = active;
      const page = await this.call((token, vaultId, options) =>
        client.getCalendarIncrementalPage(token, vaultId, { ...options, after: checkpoint }),
      );
      const isEmpty = page.kind === "incremental-page" && page.changes.length === 0;
      // The page has to start where it was asked to. An empty page that promises more is refused
      // as well.
      if (page.afterVersion !== checkpoint || (isEmpty && !page.done)) {
        throw new CalendarFeedFailure("calendar-incremental-invalid", "Invalid incremental calendar page.");
      }
      const highWaterVersion = Math.max(active.highWaterVersion, page.highWaterVersion);
      tell({ highWaterVersion });
      // Passes the active state on, so that `activate` can still find the events that have
      // disappeared.
      if (page.kind === "reset-required") return this.readAll({ ...active, highWaterVersion }, null);
      await this.take(active, page.changes);
      const next = { ...active, checkpoint: page.nextAfterVersion, highWaterVersion };
      // Skips the write when neither number has moved, as after an empty last page.
      if (next.checkpoint !== checkpoint || highWaterVersion !== active.highWaterVersion) await store.writeActive(next);
      active = next;
      tell({ checkpoint: active.checkpoint });
      if (page.done) return false;
    }
    return true;
  }

  private async take(
    { generation }: Pick<CalendarActiveState, "generation">,
    changes: readonly CalendarFeedChange[],
  ): Promise<void> {
    if (changes.length === 0) return;
    const { store, apply } = this.ports;
    await store.writeChanges(generation, changes);
    // A list may be longer than one batch: 250 changes are applied as 100, 100 and 50. An abort
    // takes effect between batches.
    for (let from = 0; from < changes.length; from += FEED_PAGE_ITEMS) {
      this.signal.throwIfAborted();
      await apply(changes.slice(from, from + FEED_PAGE_ITEMS).map(calendarChangeToOperation));
    }
  }

  private async call<T>(
    request: (
      token: string,
      vaultId: string,
      options: { readonly limit: number; readonly signal: AbortSignal },
    ) => Promise<T>,
  ): Promise<T> {
    const { session, serverVaultId } = this.ports;
    const options = { limit: FEED_PAGE_ITEMS, signal: this.signal };
    return untilAborted(
      session.withSession((token) => request(token, serverVaultId, options)),
      this.signal,
    );
  }
}

function assertFollows({ snapshotVersion, records, done }: CalendarBootstrapPage, before: CalendarStagingState | null) {
  // Asked for again and again, it would never end.
  if (records.length === 0 && !done) {
    throw new CalendarFeedFailure("calendar-bootstrap-invalid", "Invalid bootstrap page.");
  }
  if (!before) return;
  if (snapshotVersion !== before.snapshotVersion) {
    throw new CalendarFeedFailure("calendar-bootstrap-snapshot-mismatch", "Bootstrap snapshot changed while paging.");
  }
  // Keys must rise strictly from page to page: after "m", a page that begins with "m" again is
  // refused.
  const [first] = records;
  if (first && before.lastEventKey !== null && first.eventKey <= before.lastEventKey) {
    throw new CalendarFeedFailure(
      "calendar-bootstrap-order-invalid",
      "Bootstrap page order is not strictly increasing.",
    );
  }
}

/** Failures that say nothing of the snapshot: with the same place in it, a later try can succeed. */
const PASSING: readonly AccountErrorName[] = [
  "AccountAuthError",
  "AccountForbiddenError",
  "AccountRateLimitError",
  "AccountServerError",
  "AccountTransportError",
];

/**
 * True makes `readAll` drop its staging state. A batch that wasn't durable has another prefix, so
 * it keeps its place, as do errors of unknown kinds.
 */
function isAboutSnapshot(error: unknown): boolean {
  if (error instanceof CalendarFeedFailure) return error.code.startsWith("calendar-bootstrap-");
  return error instanceof AccountError && !PASSING.includes(error.name);
}
