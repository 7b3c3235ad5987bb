/*
 * These tests run the vault feed on a fresh test core whose clock they set, with hand-made
 * provider news for one Google calendar. News goes in through `apply`, and what comes out is
 * checked by direct calls or through a `Follower`, which reads a snapshot once and then asks for
 * changes after its version. A property test compares such followers with a plain map of titles
 * after random changes. The others follow single rules: no needless writes, ignored series,
 * retention and forgetting, and which tombstones count as cancellations.
 */
import fc from "fast-check";
import { expect, it } from "vitest";
import {
  type CalendarEventRecord,
  isCalendarAuthorityResponse,
  isCalendarBootstrapPage,
  isCalendarIgnoredSeriesPage,
  isCalendarIncrementalResponse,
} from "../../shared/calendar/feed-records";
import { buildCalendarEventKey } from "../../shared/calendar/identity";
import { sampleEvent } from "../../shared/calendar/sample-event";
import { atOnce } from "../../shared/slices";
import { CalendarVaultRecords } from "../records/calendar-vault-records";
import { createTestCore, createTestVault } from "../test-core";
import type { SourceChange } from "./vault-feeds";

const DAY = 24 * 60 * 60_000;
const NOW = Date.parse("2026-03-02T12:00:00Z");
/**
 * With this clock it runs from 2026-02-28T12:00Z to 2026-05-31T12:00Z. Events that start in 2027
 * therefore lie beyond its end, which some tests rely on.
 */
const RANGE = { from: NOW - 2 * DAY, to: NOW + 90 * DAY };

/** A vault with one calendar, of which a test says what the provider says. */
function createFeed() {
  const core = createTestCore();
  core.fate.now = NOW;
  const { vaultId } = createTestVault(core);
  const { feeds } = core.calendars;
  const source = new CalendarVaultRecords(core.database).source(vaultId, "google", "primary");
  return { core, vaultId, feeds, source, apply: (...changes: SourceChange[]) => feeds.apply(source, changes, RANGE) };
}

/**
 * Drops the fields that the feed gives by itself, such as versions and the key, so that what is
 * left is what a provider could tell. The reference of an event without a recurrence ends in
 * `_null`; the removals below have to spell it like that to find the event.
 */
function seen(providerEventId: string, changes: Partial<CalendarEventRecord> = {}): SourceChange {
  const record = sampleEvent({ providerEventId, ...changes });
  const { version, feedVersion, eventKey, firstSeenAt, changedAt, ...content } = record;
  return { kind: "seen", event: { providerRef: `${providerEventId}_${record.recurrenceId}`, content } };
}

const keyOf = (providerEventId: string, recurrenceId: string | null = null) =>
  buildCalendarEventKey({ provider: "google", calendarId: "primary", providerEventId, recurrenceId });

/** What a device has that follows the feed as replicas do. */
class Follower {
  readonly titles = new Map<string, string>();
  /**
   * Null until a snapshot has been read to its end, and again after a reset.
   */
  private after: number | null = null;

  constructor(
    private readonly feeds: ReturnType<typeof createFeed>["feeds"],
    private readonly vaultId: string,
  ) {}

  /** `meanwhile` happens between two pages. */
  follow(limit: number, meanwhile: () => void = () => {}): void {
    if (this.after === null) {
      // The first request carries no snapshot version. The server names one, and the later pages
      // send it back, so that the whole snapshot counts from a single version.
      let [cursor, snapshotVersion]: [string | null, number | null] = [null, null];
      const keys: string[] = [];
      do {
        const page = this.feeds.bootstrap(this.vaultId, { cursor, snapshotVersion, limit });
        expect(isCalendarBootstrapPage(page)).toBe(true);
        for (const { eventKey, title } of page.records) this.titles.set(eventKey, title);
        keys.push(...page.records.map(({ eventKey }) => eventKey));
        ({ nextCursor: cursor, snapshotVersion } = page);
        // This also runs after the last page, so a change can fall between the end of the snapshot
        // and the first question for changes.
        meanwhile();
      } while (cursor !== null);
      // Over all pages no key may come twice, and their order has to be that of JavaScript's own
      // sort, even when events change between the pages.
      expect(keys).toEqual([...new Set(keys)].sort());
      // Going on from the version at which the snapshot began brings whatever changed during its
      // pages once more.
      this.after = snapshotVersion!;
    }
    for (let done = false; !done; ) {
      const page = this.feeds.incremental(this.vaultId, this.after, limit);
      expect(isCalendarIncrementalResponse(page)).toBe(true);
      if (page.kind === "reset-required") {
        // Tombstones may have been forgotten by now, so the old titles can't be mended by changes.
        // Everything is dropped and read anew, this time with nothing happening in between.
        this.after = null;
        this.titles.clear();
        this.follow(limit);
        return;
      }
      for (const change of page.changes) {
        if (change.kind === "upsert") this.titles.set(change.record.eventKey, change.record.title);
        else this.titles.delete(change.eventKey);
      }
      // The next place comes from the page and not from its last change, since a page without
      // changes moves it too.
      ({ nextAfterVersion: this.after, done } = page);
    }
  }
}

it("brings every device to what the provider says, whenever it asks", () => {
  // Their order as UTF-16 isn't that as UTF-8.
  const ids = ["a", "b", "\uff5e", "\u{1f600}", "c"];
  const step = fc.record({
    id: fc.constantFrom(...ids),
    title: fc.constantFrom("One", "Two", null),
    limit: fc.integer({ min: 1, max: 3 }),
    follower: fc.nat(3),
  });
  // The map is the truth to compare with: each change goes both to the feed and to it. A null
  // title stands for a removal, also of events that were never there.
  fc.assert(
    fc.property(fc.array(step, { maxLength: 30 }), (steps) => {
      const { feeds, vaultId, apply } = createFeed();
      const titles = new Map<string, string>();
      const followers = [0, 1, 2].map(() => new Follower(feeds, vaultId));
      const change = ({ id, title }: (typeof steps)[number]) => {
        if (title === null) apply({ kind: "removed", providerRef: `${id}_null` });
        else apply(seen(id, { title }));
        if (title === null) titles.delete(keyOf(id));
        else titles.set(keyOf(id), title);
      };
      for (const [at, one] of steps.entries()) {
        change(one);
        // `follower` may be 3 while there are three followers, numbered from 0; then nobody reads
        // in this step. The change in between is picked by arithmetic, so a failing run can be
        // repeated: step 2 of 5 takes step 14 % 5 = 4.
        followers[one.follower]?.follow(one.limit, () => change(steps[(at * 7) % steps.length]!));
      }
      // A last reading without disturbance has to bring all of them level, also those that never
      // read before or stopped long ago.
      for (const follower of followers) {
        follower.follow(2);
        expect(follower.titles).toEqual(titles);
      }
    }),
    { numRuns: 60 },
  );
});

it("writes nothing where nothing changed that anybody sees", () => {
  const { core, apply } = createFeed();
  // SQLite counts here the rows that this connection has written since it was opened, so an equal
  // number means that not even the vault's version was touched.
  const writes = () => core.database.prepare("SELECT total_changes()").pluck().get();
  apply(seen("a"), seen("b", { providerEventId: "b" }));
  const before = writes();
  // Another `providerUpdatedAt` alone must not count as a change, or devices would be sent events
  // that look the same.
  apply(seen("a", { providerUpdatedAt: "2026-02-02T08:00:00.000Z" }), seen("b"));
  apply({ kind: "removed", providerRef: "never seen" });
  expect(writes()).toBe(before);
});

it("leaves an ignored series out until it is brought back", () => {
  const { core, feeds, vaultId, apply } = createFeed();
  const heard: string[] = [];
  core.calendars.listen(vaultId, (name) => heard.push(name));
  const weeks = ["2026-03-09", "2026-03-16", "2026-03-23"];
  const [first, second, third] = weeks.map((day) => keyOf("weekly", day)) as [string, string, string];
  // The third week is held back until the series is ignored, to see that later occurrences are
  // hidden as well.
  apply(seen("other"), ...weeks.slice(0, 2).map((day) => seen("weekly", { recurrenceId: day, title: "Stand-up" })));
  const follower = new Follower(feeds, vaultId);
  follower.follow(10);
  expect(follower.titles.size).toBe(3);

  const { rules, policyVersion } = feeds.ignore(vaultId, second);
  expect(rules).toMatchObject([{ title: "Stand-up", provider: "google", calendarId: "primary" }]);
  // Another occurrence of the same series finds the rule already there: neither a second rule nor
  // a new policy version comes of it.
  expect(feeds.ignore(vaultId, first)).toEqual({ version: 1, policyVersion, rules });
  apply(seen("weekly", { recurrenceId: weeks[2]!, title: "Stand-up" }));
  follower.follow(10);
  expect([...follower.titles.keys()]).toEqual([keyOf("other")]);
  const authorities = feeds.authorities(vaultId, [third, keyOf("other"), first]);
  expect(isCalendarAuthorityResponse(authorities)).toBe(true);
  // Null is the answer both for the first week, which was shown once, and for the third, which
  // never was.
  expect(authorities.authorities.map(({ change }) => change?.kind)).toEqual([undefined, "upsert", undefined]);

  const { ruleId } = rules[0]!;
  // Three keys at two a page: the first page gives two and a cursor, the second the last one and
  // `done`.
  const page = feeds.ignoredKeys(vaultId, ruleId, { cursor: null, limit: 2 });
  expect(isCalendarIgnoredSeriesPage(page)).toBe(true);
  const rest = feeds.ignoredKeys(vaultId, ruleId, { cursor: page.nextCursor, limit: 2 });
  expect([...page.eventKeys, ...rest.eventKeys]).toEqual([first, second, third]);
  expect(rest.done).toBe(true);

  expect(feeds.unignore(vaultId, ruleId)).toMatchObject({ rules: [], policyVersion: policyVersion + 1 });
  follower.follow(10);
  // The other event and all three weeks, including the one that arrived while the series was
  // ignored.
  expect(follower.titles.size).toBe(4);
  expect(heard.filter((name) => name === "calendar-policy")).toHaveLength(3);
});

it("keeps what is over for some days, and then lets it go for good", () => {
  const { core, feeds, vaultId, apply } = createFeed();
  const settings = { version: 1, paused: false, daysBack: 1, daysAhead: 90, retentionDays: 3 } as const;
  core.calendars.putSettings(vaultId, {
    ...settings,
    selectedCalendars: [{ provider: "google", calendarId: "primary" }],
  });
  apply(
    seen("today"),
    seen("later", { end: "2026-03-20T10:00:00.000Z" }),
    seen("far", { start: "2027-01-01T10:00:00.000Z", end: null }),
  );
  const follower = new Follower(feeds, vaultId);
  const titles = () => {
    atOnce(feeds.tidy());
    follower.follow(10);
    return [...follower.titles.keys()];
  };
  // With three days of retention the limit now lies one day before `NOW`. Two days later it lies
  // one day after it, and the event of today falls out.
  core.fate.now = NOW + 2 * DAY;
  expect(titles()).toEqual([keyOf("later"), keyOf("today")]);
  core.fate.now = NOW + 4 * DAY;
  expect(titles()).toEqual([keyOf("later")]);
  // The provider still lists it.
  apply(seen("today"));
  // What is gone and over isn't taken in again, or each reading would bring it back and each
  // tidying remove it.
  expect(titles()).toEqual([keyOf("later")]);
  const { highWaterVersion } = feeds.authorities(vaultId, []);
  // The tombstone of today's event is 66 days old by now, more than the 60 for which it is kept. A
  // device from before it has to start anew, while one that has already heard of it can go on.
  core.fate.now = NOW + 70 * DAY;
  atOnce(feeds.tidy());
  expect(feeds.incremental(vaultId, 1, 10).kind).toBe("reset-required");
  expect(feeds.incremental(vaultId, highWaterVersion, 10).kind).toBe("incremental-page");
  // After a backup was put back, a device may know more than the server.
  expect(feeds.incremental(vaultId, 5000, 10).kind).toBe("reset-required");
  // The question before has lifted the feed to 5001, so a device that is there is level with it.
  expect(feeds.incremental(vaultId, 5001, 10).kind).toBe("incremental-page");
});

it("calls only those events cancelled that their provider took away", () => {
  const { core, feeds, vaultId, source, apply } = createFeed();
  const selectedCalendars = [{ provider: "google", calendarId: "primary" }] as const;
  const choose = (daysAhead: number, isChosen = true) =>
    core.calendars.putSettings(vaultId, {
      ...{ version: 1, paused: false, daysBack: 1, daysAhead },
      selectedCalendars: isChosen ? selectedCalendars : [],
    });
  choose(90);
  const later = { start: "2026-04-02T10:00:00.000Z", end: null };
  const ids = ["cancelled", "moved away", "too late", "unwanted"];
  apply(...ids.map((id) => seen(id, id === "too late" ? later : {})));
  // A tombstone dated 1970 says that the event left the feed without being cancelled, so those
  // with a later date are counted.
  const cancelled = () =>
    feeds
      .authorities(
        vaultId,
        ids.map((id) => keyOf(id)),
      )
      .authorities.flatMap(({ change }, at) =>
        change?.kind === "tombstone" && Date.parse(change.changedAt) > 0 ? [ids[at]] : [],
      );
  apply(
    { kind: "removed", providerRef: "cancelled_null" },
    seen("moved away", { start: "2027-01-01T10:00:00.000Z", end: null }),
  );
  // The range now ends weeks before 2 April, so taking out that event is a matter of the settings
  // and not of the provider.
  choose(7);
  feeds.remove(vaultId, [keyOf("too late")]);
  expect(cancelled()).toEqual(["cancelled"]);
  // Without the calendar among the chosen ones, even the event that was really cancelled no longer
  // counts, because the settings are read when the question is asked.
  choose(7, false);
  feeds.remove(vaultId, feeds.keysOfSource(source));
  expect(cancelled()).toEqual([]);
});
