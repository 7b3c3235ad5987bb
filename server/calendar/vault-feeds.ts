/*
 * Turns providers' news and people's choices into a numbered feed for each vault, and answers
 * devices that follow it. Writes to events go through `change`, which opens a transaction and
 * gives what devices must hear of the next feed versions; forgetting old tombstones is the
 * exception and raises `resetBefore` instead. Devices first read a snapshot in pages by key, then
 * changes by version, and start anew once they are behind `resetBefore`. Ignored events stay
 * stored but hidden, and removed ones remain as tombstones until `tidy`, run step by step by its
 * caller, forgets them.
 */
import type { CalendarIgnoredPolicy } from "../../shared/account/calendar-calls";
import {
  CALENDAR_EVENT_RETENTION_DAYS,
  CALENDAR_MAX_FEED_PAGE_ITEMS,
  CALENDAR_MAX_IGNORED_SERIES,
  CALENDAR_MAX_RECONCILE_OPERATIONS,
} from "../../shared/calendar/constants";
import type {
  CalendarAuthorityResponse,
  CalendarBootstrapPage,
  CalendarFeedChange,
  CalendarIgnoredSeriesPage,
  CalendarIncrementalResponse,
} from "../../shared/calendar/feed-records";
import { parseCalendarEventKey } from "../../shared/calendar/identity";
import { calendarSortKey } from "../../shared/calendar/service-records";
import { CallError } from "../call-error";
import { randomText, type World } from "../ports";
import type { CalendarEventRecords, StoredEvent } from "../records/calendar-event-records";
import type { CalendarVaultRecords, StoredRule, StoredSource } from "../records/calendar-vault-records";
import {
  type EventContent,
  hashOfContent,
  keyOfContent,
  type SeenEvent,
  timesOfContent,
  toRecord,
} from "./event-content";
import { type ImportRange, rangeOf, readVaultSettings } from "./vault-settings";

const DAY = 24 * 60 * 60_000;
/** Devices that were away for longer read everything anew. */
const TOMBSTONE_MS = 60 * DAY;
/**
 * So many events are handled between two yields of `tidy`. A round that finds fewer is the last
 * one.
 */
const STEP = 200;
/** A page ends sooner when its events are long. */
const MAX_PAGE_LENGTH = 4 * 1024 * 1024;
/** No feed of ours gets that far ahead of what a device knows. */
const MAX_LEAP = 10 ** 12;

export interface VaultFeedsOptions {
  readonly records: CalendarVaultRecords;
  readonly events: CalendarEventRecords;
  readonly world: World;
  /** Told of a vault whose feed or rules have changed. */
  onChange(vaultId: string, change: "feed" | "policy"): void;
}

export type SourceChange = { readonly kind: "seen"; readonly event: SeenEvent } | SourceRemoval;
/** Of one occurrence, or of a whole series. */
export type SourceRemoval = { readonly kind: "removed"; readonly providerRef: string };

/** The feed of each vault: its events, in the order in which they last changed. */
export class VaultFeeds {
  private readonly records: CalendarVaultRecords;
  private readonly events: CalendarEventRecords;

  constructor(private readonly options: VaultFeedsOptions) {
    this.records = options.records;
    this.events = options.events;
  }

  /** Takes in what a provider says of some events. What is as before costs nothing. Gives the keys of what it saw. */
  apply(source: StoredSource, changes: readonly SourceChange[], range: ImportRange): readonly string[] {
    const ignored = new Set(this.records.rules(source.vaultId).map(seriesOf));
    // The later of two limits holds: with a range that begins 30 days ago and a retention of 7
    // days, what ended 8 days ago is too old.
    const oldest = Math.max(range.from, this.options.world.now() - this.retentionOf(source.vaultId));
    return this.change(source.vaultId, (feed) =>
      changes.flatMap((change) => {
        // Events that `see` turns down give no key, so the answer holds just those that the vault
        // keeps.
        if (change.kind === "seen")
          return this.see(feed, source, change.event, { oldest, to: range.to, ignored }) ?? [];
        // One reference may stand for a series with several stored events, and each is removed.
        // Unknown references find nothing and write nothing.
        for (const event of this.events.byProviderRef(source.sourceId, change.providerRef)) feed.remove(event);
        return [];
      }),
    );
  }

  /** Takes out events of a calendar. */
  remove(vaultId: string, eventKeys: readonly string[]): void {
    this.change(vaultId, (feed) => {
      for (const eventKey of eventKeys) {
        const event = this.events.event(vaultId, eventKey);
        // Removing it a second time would give the tombstone a new version and a new date, and so
        // begin its 60 days again.
        if (event && event.state !== "gone") feed.remove(event);
      }
    });
  }

  /** The keys of a calendar's events that end after a moment. */
  keysOfSource({ vaultId, sourceId }: StoredSource, endsAfter = Number.MIN_SAFE_INTEGER): readonly string[] {
    return this.events.keysOfSource(vaultId, sourceId, endsAfter);
  }

  bootstrap(
    vaultId: string,
    page: { readonly snapshotVersion: number | null; readonly cursor: string | null; readonly limit: number | null },
  ): CalendarBootstrapPage {
    // The first page fixes the version, and the caller has to send it back for the others. An
    // event that changes to version 43 during a snapshot of 40 is sent as 40, and again as 43 when
    // the device asks for changes after 40.
    const snapshotVersion = page.snapshotVersion ?? this.records.vault(vaultId).feedVersion;
    const { taken, isAll } = takePage(this.events.shownAfter(vaultId, page.cursor ?? ""), page.limit);
    // What changes meanwhile comes once more as a change after the snapshot.
    const records = taken.map((event) => toRecord(event, Math.min(event.feedVersion, snapshotVersion)));
    // The cursor is the last key given, so a key must keep its place in the order while pages are
    // read. There is one to take when more is left, provided that the limit is at least 1.
    const nextCursor = isAll ? null : taken.at(-1)!.eventKey;
    return { version: 1, kind: "bootstrap-page", snapshotVersion, records, nextCursor, done: isAll };
  }

  incremental(vaultId: string, after: number, limit: number | null): CalendarIncrementalResponse {
    const vault = this.records.vault(vaultId);
    if (after > vault.feedVersion) {
      // A device knows more than we do: the records are older than they were.
      if (after > vault.feedVersion + MAX_LEAP) throw new CallError("bad_request", "No feed has come this far.");
      // One more than the device knows, so that it falls below `resetBefore`. With the feed at 3
      // and a device at 5000 both become 5001, and the second call answers with a reset. At 5000
      // itself the device would be told that it had missed nothing.
      const feedVersion = after + 1;
      this.records.putVault(vaultId, { ...vault, feedVersion, resetBefore: feedVersion });
      return this.incremental(vaultId, after, limit);
    }
    const { feedVersion: highWaterVersion, resetBefore: resetBeforeVersion } = vault;
    // A device exactly at `resetBefore` has heard of the newest forgotten tombstone and may go on.
    if (after < resetBeforeVersion) {
      return { version: 1, kind: "reset-required", afterVersion: after, resetBeforeVersion, highWaterVersion };
    }
    const { taken, isAll } = takePage(this.events.changedAfter(vaultId, after), limit);
    // Versions have gaps, since an event that changes again leaves its old number. The last page
    // therefore leads to `highWaterVersion`, and any other to the version of its last event, which
    // requires that `changedAfter` gives them in ascending order.
    return {
      version: 1,
      kind: "incremental-page",
      afterVersion: after,
      highWaterVersion,
      nextAfterVersion: isAll ? highWaterVersion : taken.at(-1)!.feedVersion,
      changes: taken.map(this.changesOf(vaultId)),
      done: isAll,
    };
  }

  authorities(vaultId: string, eventKeys: readonly string[]): CalendarAuthorityResponse {
    const toChange = this.changesOf(vaultId);
    const authorities = eventKeys.map((eventKey) => {
      const event = this.events.event(vaultId, eventKey);
      // Version 0 marks an event that was hidden from the start. Those now ignored are answered
      // like unknown ones, while a removed event that was once shown gives its tombstone.
      const isTold = event !== undefined && event.state !== "ignored" && event.feedVersion > 0;
      return { version: 1 as const, eventKey, change: isTold ? toChange(event) : null };
    });
    return { version: 1, highWaterVersion: this.records.vault(vaultId).feedVersion, authorities };
  }

  policy(vaultId: string): CalendarIgnoredPolicy {
    const { policyVersion } = this.records.vault(vaultId);
    // `seriesId` is taken out here because it isn't part of what clients get.
    const rules = this.records.rules(vaultId).map(({ seriesId, ...rule }) => rule);
    return { version: 1, policyVersion, rules };
  }

  /** Leaves the series of an event out of the vault from now on. */
  ignore(vaultId: string, eventKey: string): CalendarIgnoredPolicy {
    // The key has to be well-formed; the caller must have checked that, as a null from the parser
    // would throw here.
    const { provider, calendarId, providerEventId: seriesId } = parseCalendarEventKey(eventKey)!;
    const rules = this.records.rules(vaultId);
    // This comes before the limit, so asking again for a series that is already ignored succeeds
    // even when the list is full.
    if (rules.some((rule) => seriesOf(rule) === seriesOf({ provider, calendarId, seriesId }))) {
      return this.policy(vaultId);
    }
    if (rules.length >= CALENDAR_MAX_IGNORED_SERIES) {
      throw new CallError("limit_reached", `No more than ${CALENDAR_MAX_IGNORED_SERIES} series can be ignored.`);
    }
    const event = this.events.event(vaultId, eventKey);
    // The rule keeps the title as it is now, because later the event may be gone with its content.
    // Without content it stays empty.
    const title = event?.content ? toRecord(event).title : "";
    const rule = { ruleId: randomText(this.options.world, 12), provider, calendarId, seriesId, title };
    return this.changePolicy(vaultId, rule, () => this.records.addRule(vaultId, rule));
  }

  /** Brings a series back. */
  unignore(vaultId: string, ruleId: string): CalendarIgnoredPolicy {
    // Read before the rule is deleted: `changePolicy` still needs to know which series it named.
    const rule = this.ruleOf(vaultId, ruleId);
    return this.changePolicy(vaultId, rule, () => this.records.removeRule(vaultId, ruleId));
  }

  ignoredKeys(
    vaultId: string,
    ruleId: string,
    page: { readonly cursor: string | null; readonly limit: number | null },
  ): CalendarIgnoredSeriesPage {
    const { provider, calendarId, seriesId } = this.ruleOf(vaultId, ruleId);
    const { sourceId } = this.records.source(vaultId, provider, calendarId);
    const limit = Math.min(page.limit ?? CALENDAR_MAX_RECONCILE_OPERATIONS, CALENDAR_MAX_RECONCILE_OPERATIONS);
    // One key more than asked for tells whether another page follows. With a limit of 2 and three
    // keys, three are found, two are given, and the second becomes the cursor.
    const found = this.events.ignoredKeysOf(sourceId, seriesId, page.cursor ?? "", limit + 1);
    const eventKeys = found.slice(0, limit);
    const done = found.length <= limit;
    const nextCursor = done ? null : eventKeys.at(-1)!;
    const { policyVersion } = this.records.vault(vaultId);
    return { version: 1, policyVersion, ruleId, eventKeys, nextCursor, done };
  }

  /** Takes out events that ended some days ago, and forgets those that are gone for long. */
  *tidy(): Generator<void, void> {
    const now = this.options.world.now();
    for (const vaultId of this.records.allVaults()) {
      const before = now - this.retentionOf(vaultId);
      // 450 ended events take rounds of 200, 200 and 50. It comes to an end because removed events
      // have to drop out of `endedBefore`; if they were found again, a full round would repeat
      // forever.
      for (let found = STEP; found === STEP; ) {
        const ended = this.events.endedBefore(vaultId, before, STEP);
        if (ended.length > 0) this.change(vaultId, (feed) => ended.forEach(feed.remove));
        found = ended.length;
        // Yielding after the transaction lets the caller do other work without one being left
        // open.
        yield;
      }
    }
    for (let found = STEP; found === STEP; ) {
      // Deleting tombstones and raising `resetBefore` belong in one transaction. If just the first
      // were kept, a device could miss a removal and show the event forever.
      found = this.records.transaction(() => this.forgetGone(now - TOMBSTONE_MS));
      yield;
    }
  }

  /** How clients hear of a vault's events. */
  private changesOf(vaultId: string): (event: StoredEvent) => CalendarFeedChange {
    // Read once for all events that the returned function turns into changes, so one answer goes
    // by one state of the settings.
    const settings = readVaultSettings(this.records.vault(vaultId));
    const chosen = new Set(settings.selectedCalendars.map(calendarSortKey));
    return (event) => {
      const { feedVersion, eventKey, changedAt, startsAt, state } = event;
      if (state === "shown") return { version: 1, kind: "upsert", feedVersion, record: toRecord(event) };
      // Ignored events end up here too and look like removed ones. Cancelled are those that are
      // gone, whose calendar is still chosen and whose start lies before the end of the range as
      // it was at the removal. The rest are dated 1970, by which clients can tell them apart.
      const identity = parseCalendarEventKey(eventKey)!;
      // What the person doesn't want to see any more still takes place.
      const isCancelled =
        state === "gone" && chosen.has(calendarSortKey(identity)) && startsAt < rangeOf(settings, changedAt).to;
      const time = new Date(isCancelled ? changedAt : 0).toISOString();
      return { version: 1, kind: "tombstone", feedVersion, changedAt: time, eventKey, ...identity };
    };
  }

  private forgetGone(before: number): number {
    const forgotten = this.events.forgetGone(before, STEP);
    const newest = new Map<string, number>();
    for (const { vaultId, feedVersion } of forgotten) {
      newest.set(vaultId, Math.max(newest.get(vaultId) ?? 0, feedVersion));
    }
    for (const [vaultId, feedVersion] of newest) {
      const vault = this.records.vault(vaultId);
      // It never goes down: at 40, forgetting versions 35 and 38 changes nothing, while 35 and 52
      // raise it to 52.
      if (feedVersion > vault.resetBefore) this.records.putVault(vaultId, { ...vault, resetBefore: feedVersion });
    }
    return forgotten.length;
  }

  private retentionOf(vaultId: string): number {
    // A retention of 0 days counts as a choice; the default is for settings without one.
    return (readVaultSettings(this.records.vault(vaultId)).retentionDays ?? CALENDAR_EVENT_RETENTION_DAYS) * DAY;
  }

  private see(
    feed: FeedChange,
    source: StoredSource,
    { providerRef, content: told }: SeenEvent,
    { oldest, to, ignored }: { readonly oldest: number; readonly to: number; readonly ignored: ReadonlySet<string> },
  ): string | null {
    // The name has to be settled first, because the key is built from it and everything below
    // looks the event up by that key.
    const content = this.underKnownName(source, providerRef, told);
    const eventKey = keyOfContent(content);
    if (eventKey === null) return null;
    const known = this.events.event(source.vaultId, eventKey);
    const { startsAt, endsAt } = timesOfContent(content);
    // What is over stays for as long as people want to keep it. Only what is new comes too late.
    if (startsAt >= to || (endsAt <= oldest && (!known || known.state === "gone"))) {
      // The new times go into the tombstone, since `changesOf` looks at the start: an event moved
      // beyond the range isn't called cancelled.
      if (known && known.state !== "gone") feed.remove({ ...known, startsAt, endsAt });
      return null;
    }
    const { provider, calendarId, providerEventId: seriesId } = content;
    const state = ignored.has(seriesOf({ provider, calendarId, seriesId })) ? "ignored" : "shown";
    const contentHash = hashOfContent(content);
    // A removed event has neither this state nor a hash, so when it comes back it is written
    // again, even with the same content.
    const isSame = known?.state === state && known.contentHash !== null && contentHash.equals(known.contentHash);
    // With a new reference it is written although it looks the same, or a later removal by that
    // reference wouldn't find it.
    if (isSame && known.providerRef === providerRef) return eventKey;
    // The old version is handed on just to show whether devices have heard of the event; `change`
    // replaces it. `firstSeenAt` outlives a removal as long as the tombstone is kept.
    feed.put({
      eventKey,
      feedVersion: known?.feedVersion ?? 0,
      state,
      sourceId: source.sourceId,
      seriesId,
      providerRef,
      startsAt,
      endsAt,
      firstSeenAt: known?.firstSeenAt ?? feed.now,
      contentHash,
      content: JSON.stringify(content),
    });
    return eventKey;
  }

  /**
   * An occurrence is called by the time at which it was to be at first. Once its series moves, that is another one, and
   * what people have written about the occurrence has to stay with it.
   */
  private underKnownName({ sourceId }: StoredSource, providerRef: string, content: EventContent): EventContent {
    // The search by reference can also give other occurrences of a series, so the exact reference
    // is asked for. If a weekly meeting moves from 10:00 to 11:00, an occurrence known under its
    // 10:00 name keeps that name, and so its key.
    const known = this.events
      .byProviderRef(sourceId, providerRef)
      .find((event) => event.providerRef === providerRef && event.seriesId === content.providerEventId);
    return known ? { ...content, recurrenceId: parseCalendarEventKey(known.eventKey)!.recurrenceId } : content;
  }

  private ruleOf(vaultId: string, ruleId: string): StoredRule {
    const rule = this.records.rules(vaultId).find((candidate) => candidate.ruleId === ruleId);
    if (!rule) throw new CallError("not_found", "This series isn't ignored any more.");
    return rule;
  }

  private changePolicy(vaultId: string, rule: Omit<StoredRule, "ruleId">, write: () => void): CalendarIgnoredPolicy {
    this.change(vaultId, (feed) => {
      // The rules are written first and then read again, so the same steps serve for hiding and
      // for bringing back: the state follows from what the rules now say.
      write();
      const isIgnored = this.records.rules(vaultId).some((other) => seriesOf(other) === seriesOf(rule));
      const state = isIgnored ? "ignored" : "shown";
      const { sourceId } = this.records.source(vaultId, rule.provider, rule.calendarId);
      // Events that were shown get a new version when hidden, and devices receive a tombstone.
      // Those never shown get their first version when the series comes back.
      for (const event of this.events.ofSeries(sourceId, rule.seriesId)) feed.put({ ...event, state });
      const vault = this.records.vault(vaultId);
      this.records.putVault(vaultId, { ...vault, policyVersion: vault.policyVersion + 1 });
    });
    // Told after the transaction, so whoever asks at once finds the new rules.
    this.options.onChange(vaultId, "policy");
    return this.policy(vaultId);
  }

  /** Runs changes of a vault's events in one transaction, and gives each its place in the feed. */
  private change<Result>(vaultId: string, work: (feed: FeedChange) => Result): Result {
    const now = this.options.world.now();
    let grown = 0;
    const result = this.records.transaction(() => {
      const { feedVersion } = this.records.vault(vaultId);
      // With the feed at 40, three events of which the second was never shown get 41, 0 and 42,
      // and the vault ends at 42. No two events of a vault share a version above 0, which paging
      // by version depends on.
      const put = (event: Omit<StoredEvent, "changedAt">) => {
        // Nobody has to hear of what was never shown.
        const isHeard = event.state === "shown" || event.feedVersion > 0;
        if (isHeard) grown += 1;
        this.events.put(vaultId, { ...event, changedAt: now, feedVersion: isHeard ? feedVersion + grown : 0 });
      };
      const remove = (event: StoredEvent) => put({ ...event, state: "gone", contentHash: null, content: null });
      const answer = work({ now, put, remove });
      // The vault is read again because `work` may have written it, as `changePolicy` does with
      // the policy version; the copy from the beginning would undo that.
      if (grown > 0)
        this.records.putVault(vaultId, { ...this.records.vault(vaultId), feedVersion: feedVersion + grown });
      return answer;
    });
    if (grown > 0) this.options.onChange(vaultId, "feed");
    return result;
  }
}

/**
 * Good just while the work given to `change` runs. A later `put` would take a number that the
 * vault never records.
 */
interface FeedChange {
  readonly now: number;
  readonly put: (event: Omit<StoredEvent, "changedAt">) => void;
  readonly remove: (event: StoredEvent) => void;
}

function seriesOf({ provider, calendarId, seriesId }: Pick<StoredRule, "provider" | "calendarId" | "seriesId">) {
  // As JSON the three parts can't run into each other, whatever characters the identifiers
  // contain.
  return JSON.stringify([provider, calendarId, seriesId]);
}

function takePage(events: Iterable<StoredEvent>, limit: number | null) {
  const most = Math.min(limit ?? CALENDAR_MAX_RECONCILE_OPERATIONS, CALENDAR_MAX_FEED_PAGE_ITEMS);
  const taken: StoredEvent[] = [];
  let length = 0;
  for (const event of events) {
    // Checked when another event turns up, so a page that is exactly full but has nothing after it
    // still counts as all. The length may be exceeded by the last event taken, so even a very long
    // one gets through and paging can't get stuck on it.
    if (taken.length === most || length > MAX_PAGE_LENGTH) return { taken, isAll: false };
    taken.push(event);
    // Tombstones have no content and add nothing, so for them just the number counts.
    length += event.content?.length ?? 0;
  }
  return { taken, isAll: true };
}
