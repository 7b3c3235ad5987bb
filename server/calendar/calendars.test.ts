import { afterAll, beforeAll, beforeEach, describe, expect, it } from "vitest";
import { type CalendarStandIn, startCalendarStandIn } from "../../dev/calendar-provider/server";
import { CALENDAR_PROVIDERS, type CalendarProvider } from "../../shared/calendar/constants";
import { type CalendarEventRecord, isCalendarBootstrapPage } from "../../shared/calendar/feed-records";
import {
  isCalendarHealthList,
  isCalendarVaultHealth,
  isProviderCalendarList,
} from "../../shared/calendar/service-records";
import { readSettings } from "../settings";
import { createTestCore, createTestVault, type TestCore } from "../test-core";

const MINUTE = 60_000;
const DAY = 24 * 60 * MINUTE;

let standIn: CalendarStandIn;
beforeAll(async () => {
  standIn = await startCalendarStandIn();
});
afterAll(() => standIn.close());

/** A vault that imports one calendar, of which a test writes the script. */
async function importCalendar(provider: CalendarProvider, id: string) {
  const calendar = standIn[provider].addCalendar(id, { name: "Work" });
  const env = { QUIMBEL_STAND_IN: standIn.origin } as Record<string, string>;
  // Registers the server at every provider, whichever one the test uses, under names such as
  // QUIMBEL_SERVER_GOOGLE_CLIENT_ID and QUIMBEL_SERVER_GOOGLE_CLIENT_SECRET.
  for (const name of CALENDAR_PROVIDERS) {
    for (const part of ["ID", "SECRET"]) env[`QUIMBEL_SERVER_${name.toUpperCase()}_CLIENT_${part}`] = "any";
  }
  const errors: unknown[] = [];
  const core = createTestCore({
    calendarProviders: readSettings(env).calendarProviders,
    // Kept in a list so that a test can also prove that nothing, or just one thing, was reported.
    onError: (error) => errors.push(error),
  });
  // The dates in the tests are chosen around this noon. With one day back and 30 ahead, the vault
  // sees from about 1 March to 1 April.
  core.fate.now = Date.parse("2026-03-02T12:00:00Z");
  const { vaultId, userId } = createTestVault(core);
  const { calendars } = core;
  // Waking only starts the work. Without the wait, a test would look at the feed before the
  // reading is over.
  const settled = async () => {
    calendars.importer.wake();
    await calendars.importer.settled();
  };
  return {
    core,
    calendar,
    calendars,
    userId,
    vaultId,
    errors,
    connect: () => signIn(core, userId, provider, "allow"),
    choose: async (changes: object = {}) => {
      // The changes are spread last, so a test can replace any of these, even the chosen calendar.
      const settings = { version: 1, paused: false, daysBack: 1, daysAhead: 30 } as const;
      calendars.putSettings(vaultId, { ...settings, selectedCalendars: [{ provider, calendarId: id }], ...changes });
      await settled();
    },
    /** Lets some time go by, and what is due be read. */
    later: async (ms = 6 * MINUTE) => {
      // Only the core's clock moves, so nobody really waits. A negative number sets it back.
      core.fate.now += ms;
      await settled();
    },
    events: (): readonly CalendarEventRecord[] => {
      // With neither snapshot nor cursor this is the first page, of up to 250 records.
      const page = calendars.feeds.bootstrap(vaultId, { snapshotVersion: null, cursor: null, limit: 250 });
      expect(isCalendarBootstrapPage(page)).toBe(true);
      // Starts are compared as text, which works since dates and UTC times both begin with the
      // year. Records with the same start have no order to rely on.
      return [...page.records].sort((a, b) => (a.start < b.start ? -1 : 1));
    },
    health: () => {
      const health = calendars.importer.vaultHealth(vaultId);
      expect(isCalendarVaultHealth(health)).toBe(true);
      expect(isCalendarHealthList(calendars.importer.calendarHealth(vaultId))).toBe(true);
      return health;
    },
  };
}

/** What a person does in the popup. */
async function signIn(core: TestCore, userId: string, provider: CalendarProvider, button: "allow" | "deny") {
  const { authorizationUrl } = core.calendars.signIn.start(userId, provider, "app://quimbel");
  const page = await (await fetch(authorizationUrl)).text();
  // The address stands in HTML, so its ampersands are escaped. Left so, the second parameter would
  // be called "amp;" and something.
  const link = new RegExp(`id="${button}" href="([^"]+)"`).exec(page)![1]!.replaceAll("&amp;", "&");
  const back = () => core.calendars.signIn.finish(provider, new URL(link).searchParams);
  const outcome = await back();
  // An answer of the provider counts once. Coming back with the same parameters fails, and gives
  // no target to return to.
  expect(await back()).toMatchObject({ status: "failure", target: null });
  const isConnected = () => core.calendars.connections(userId).some((one) => one.state === "connected");
  // Where the account was connected before, the state can't show that the confirmation is still
  // lacking, so the check is left out.
  if (outcome.proof !== undefined && !isConnected()) {
    // Whoever only followed a link that another person sent them has connected nothing yet.
    expect(() => core.calendars.signIn.confirm("another", provider, "guessed")).toThrow("over");
    expect(isConnected()).toBe(false);
  }
  // Only the person who began the sign-in, with the proof from its outcome, completes the
  // connection.
  if (outcome.proof !== undefined) core.calendars.signIn.confirm(userId, provider, outcome.proof);
  return outcome;
}

const titlesAt = (events: readonly CalendarEventRecord[]) => events.map(({ title, start }) => `${start} ${title}`);

describe.each(CALENDAR_PROVIDERS)("the calendars of %s", (provider) => {
  beforeEach(() => {
    standIn[provider].calendars.length = 0;
    standIn[provider].pageSize = 250;
    standIn[provider].misbehave = () => null;
  });

  it("fill the feed, and then only change what changed", async () => {
    const { calendar, calendars, core, userId, vaultId, connect, choose, later, events, health } = await importCalendar(
      provider,
      "work",
    );
    // Refusing is an answer too: the person is still led back to where they came from.
    expect(await signIn(core, userId, provider, "deny")).toMatchObject({ status: "failure", target: "app://quimbel" });
    expect(await connect()).toMatchObject({ provider, status: "success", target: "app://quimbel" });
    expect(calendars.connections(userId).find((one) => one.provider === provider)).toMatchObject({
      state: "connected",
    });
    const list = await calendars.providerCalendars(userId, provider);
    expect(isProviderCalendarList(list)).toBe(true);
    expect(list.calendars).toMatchObject([{ calendarId: "work", label: "Work", color: "#4285f4" }]);

    // Three events and their repetitions don't fit on pages of two, so the reading must follow the
    // next pages.
    standIn[provider].pageSize = 2;
    const planning = calendar.add({
      ...{ title: "Planning", start: "2026-03-09T09:00", end: "2026-03-09T10:00", repeats: { everyDays: 7 } },
      description:
        '<script>alert(1)</script><p>Bring <b>tea</b></p><a href="https://a.example/?b=1&amp;c=2">Join</a> or ' +
        'call<https://d.example>, ask Bo <bo@example.org> <a href="https://e.example/f">https://e.example</a>',
      attendees: [{ name: "Bo", email: "bo@example.org", response: "accepted" }],
      meeting: "https://meet.example.com/1",
    });
    const trip = calendar.add({ title: "Trip", start: "2026-03-05", end: "2026-03-07" });
    const lunch = calendar.add({ title: '--- "x": [y]', start: "2026-03-02T13:30", end: "2026-03-02T14:00" });
    await choose();
    // The calendar's hours are those of Berlin: 09:00 is 08:00 UTC in winter, and 07:00 once
    // summer time began on 29 March. The Planning of 6 April lies beyond the 30 days.
    expect(titlesAt(events())).toEqual([
      '2026-03-02T12:30:00.000Z --- "x": [y]',
      "2026-03-05 Trip",
      "2026-03-09T08:00:00.000Z Planning",
      "2026-03-16T08:00:00.000Z Planning",
      "2026-03-23T08:00:00.000Z Planning",
      // The clocks have changed meanwhile.
      "2026-03-30T07:00:00.000Z Planning",
    ]);
    // The script goes with its content, and a paragraph ends in a line break. A link gets its
    // address after its text, unless the text is an address already.
    expect(events()[2]).toMatchObject({
      description:
        "Bring tea\nJoin https://a.example/?b=1&c=2 or call https://d.example, ask Bo bo@example.org https://e.example",
      calendarLabel: "Work",
      timezone: "Europe/Berlin",
      attendees: [{ name: "Bo", email: "bo@example.org", response: "accepted" }],
      meetingJoinUrl: "https://meet.example.com/1",
    });
    expect(events()[1]).toMatchObject({ allDay: true, end: "2026-03-07" });
    expect(health()).toMatchObject({ state: "healthy", phase: "idle", error: null });

    // SQLite counts here each row that the connection has written. If the number stays the same
    // over twelve polls, a poll without news writes nothing at all.
    const before = core.database.prepare("SELECT total_changes()").pluck().get();
    const version = health().highWaterVersion;
    const asked = standIn[provider].requests.length;
    for (let poll = 0; poll < 12; poll += 1) await later();
    expect(standIn[provider].requests.length).toBeGreaterThanOrEqual(asked + 12);
    expect(core.database.prepare("SELECT total_changes()").pluck().get()).toBe(before);

    // One occurrence is moved and one is cancelled, while the rest of the series stays. 11:00 in
    // Berlin is 10:00 UTC.
    calendar.changeOne(planning, "2026-03-16", { start: "2026-03-17T11:00", end: "2026-03-17T12:00" });
    calendar.changeOne(planning, "2026-03-23", null);
    calendar.change(trip, { title: "Long trip" });
    calendar.remove(lunch);
    standIn[provider].signIn.endAccess();
    await later();
    expect(titlesAt(events())).toEqual([
      "2026-03-05 Long trip",
      "2026-03-09T08:00:00.000Z Planning",
      "2026-03-17T10:00:00.000Z Planning",
      "2026-03-30T07:00:00.000Z Planning",
    ]);
    // Four changes since the version noted above: the renamed trip and the moved occurrence are
    // upserts, the cancelled occurrence and the lunch are tombstones. A moved occurrence keeps its
    // key, or there would be a third tombstone.
    const page = calendars.feeds.incremental(vaultId, version, 250);
    expect(page.kind === "incremental-page" && page.changes.map(({ kind }) => kind).sort()).toEqual([
      "tombstone",
      "tombstone",
      "upsert",
      "upsert",
    ]);

    // The whole series moves by an hour. The occurrence that was changed by itself keeps its own
    // time, and the cancelled one doesn't come back.
    calendar.change(planning, { start: "2026-03-09T10:00", end: "2026-03-09T11:00" });
    await later();
    expect(titlesAt(events())).toEqual([
      "2026-03-05 Long trip",
      "2026-03-09T09:00:00.000Z Planning",
      "2026-03-17T10:00:00.000Z Planning",
      "2026-03-30T08:00:00.000Z Planning",
    ]);

    // A day later others are near, and the provider has forgotten what we know.
    standIn[provider].log.forget();
    // Seven days on, the window reaches to about 8 April, so the Planning of 6 April comes in.
    await later(7 * DAY);
    expect(titlesAt(events()).at(-1)).toBe("2026-04-06T08:00:00.000Z Planning");
  });

  it("stay as they are when they can't be read, and say so once", async () => {
    const { calendar, calendars, vaultId, userId, errors, connect, choose, later, events, health } =
      await importCalendar(provider, "odd");
    await connect();
    calendar.add({ title: "Lunch", start: "2026-03-03T12:00", end: "2026-03-03T13:00" });
    await choose();
    // A reload is asked for outright, so that each fault is met at once. A retry need not be due
    // after six minutes, for example when the provider said 600 seconds.
    const full = () => {
      calendars.importer.start(vaultId, { action: "full-reload" });
      return later();
    };
    // One body serves both providers: one lists its events under "items", the other under "value".
    // The next page is given in two ways below for the same reason.
    const items = (count: number, more: object = {}) => {
      const list = Array.from({ length: count }, (_, at) => ({ id: `x${at}`, type: "singleInstance", ...more }));
      return { items: list, value: list };
    };
    const listed = (path: string) => /events|calendarView/.test(path);
    const endless = `${standIn.origin}/graph.microsoft.com/v1.0/me/calendars/odd/calendarView?n=`;
    let asked = 0;
    // Each row holds an answer, the code it must lead to and the phase after it. What may pass by
    // itself waits for another try; a calendar that is gone or has no end has failed.
    const faults = [
      [{ status: 503, body: {} }, "provider-unavailable", "retry-wait"],
      [{ status: 429, body: {}, headers: { "Retry-After": "600" } }, "provider-rate-limited", "retry-wait"],
      [{ status: 404, body: {} }, "calendar_access_removed", "failed"],
      [{ status: 200, body: "<h1>Please pay for the WLAN</h1>" }, "provider-answer-invalid", "retry-wait"],
      [{ status: 200, body: items(1001) }, "provider-answer-invalid", "retry-wait"],
      [
        { status: 200, body: items(1, { text: "x".repeat(11 * 1024 * 1024) }) },
        "provider-answer-invalid",
        "retry-wait",
      ],
      // Always the same next page, one elsewhere, and ever new ones.
      [
        { status: 200, body: { ...items(1), nextPageToken: "1", "@odata.nextLink": `${endless}1` } },
        "provider-answer-invalid",
        "retry-wait",
      ],
      [
        { status: 200, body: { ...items(1), "@odata.nextLink": "https://example.com/steal" } },
        "provider-answer-invalid",
        "retry-wait",
      ],
      ["ever new", "calendar-too-large", "failed"],
    ] as const;
    for (const [answer, code, phase] of faults) {
      standIn[provider].misbehave = (path) => {
        if (!listed(path)) return null;
        asked += 1;
        if (typeof answer !== "string") return answer;
        // The number grows with each request, so no page is ever offered twice and only a limit on
        // the whole reading can end it.
        return { status: 200, body: { ...items(1), nextPageToken: `${asked}`, "@odata.nextLink": endless + asked } };
      };
      await full();
      expect(health()).toMatchObject({ state: "error", phase, error: { code } });
      // A failed reading takes nothing away: the lunch, at 12:00 in Berlin, is there after every
      // fault.
      expect(titlesAt(events())).toEqual(["2026-03-03T11:00:00.000Z Lunch"]);
    }
    standIn[provider].misbehave = () => null;
    await full();
    expect(health()).toMatchObject({ state: "healthy", error: null });

    // Each provider has its own word for this. ProviderAccess takes both to mean that the person
    // must sign in again.
    standIn[provider].signIn.revoke(provider === "google" ? "invalid_grant" : "interaction_required");
    await later();
    expect(health()).toMatchObject({ reauthorizationRequired: true, phase: "failed" });
    expect(calendars.connections(userId).map(({ state }) => state)).toContain("reauthorization-required");
    await expect(calendars.providerCalendars(userId, provider)).rejects.toMatchObject({
      code: "reauthorization_required",
    });
    await connect();
    await later();
    expect(health()).toMatchObject({ state: "healthy", reauthorizationRequired: false });
    // Faults of the provider belong in the health of the vault, and are not reported as errors of
    // the server.
    expect(errors).toEqual([]);
  });

  it("leave the vault when nobody wants them there, and stay when the account is disconnected", async () => {
    const { core, calendar, calendars, userId, vaultId, connect, choose, later, events, health } = await importCalendar(
      provider,
      "team",
    );
    await connect();
    // Dates at both ends of the calendar must not spoil the reading. Only the first event touches
    // the window: the second begins far later, and the third ended in the year 1.
    calendar.add({ title: "For ever", start: "2026-03-02", end: "9999-12-31" });
    calendar.add({ title: "Far", start: "9999-12-30T10:00", end: "9999-12-31T10:00" });
    calendar.add({
      title: "Daily",
      start: "0001-01-01T10:00",
      end: "0001-01-01T10:01",
      repeats: { everyDays: 1, times: 5 },
    });
    await choose();
    expect(titlesAt(events())).toEqual(["2026-03-02 For ever"]);
    calendars.disconnect(userId, provider);
    calendar.add({ title: "New", start: "2026-03-04", end: "2026-03-05" });
    await later();
    expect(events()).toHaveLength(1);
    expect(health(), "nobody is to be warned of what they did").toMatchObject({ state: "idle", error: null });
    // Signing in again is enough. The choice of calendars outlived the disconnection, so the new
    // event arrives without another one.
    await connect();
    await later();
    expect(events()).toHaveLength(2);
    expect(health()).toMatchObject({ state: "healthy" });
    // Events of a calendar that is no longer chosen leave even while the import is paused.
    await choose({ paused: true, selectedCalendars: [] });
    expect(events()).toEqual([]);
    await choose();
    expect(events()).toHaveLength(2);
    // The vault goes while its calendar is read.
    standIn[provider].misbehave = (path) => {
      if (/events|calendarView/.test(path) && core.vaults.has(userId, vaultId)) core.vaults.remove(userId, vaultId);
      return null;
    };
    calendars.importer.start(vaultId, { action: "full-reload" });
    await later();
    expect(core.vaults.list(userId)).toEqual([]);
    // The reading that was under way must not write events for a vault that no longer exists.
    expect(core.database.prepare("SELECT count(*) FROM calendar_events").pluck().get()).toBe(0);
  });
});

it("reads everything anew where more series have changed than can be asked for one by one", async () => {
  const { calendar, connect, choose, later, events, health } = await importCalendar("microsoft", "busy");
  await connect();
  // Each series has a single occurrence, so 350 series are 350 events and as many changes between
  // two polls.
  const times = { start: "2026-03-03T09:00", end: "2026-03-03T10:00", repeats: { everyDays: 1, times: 1 } };
  const ids = Array.from({ length: 350 }, (_, at) => calendar.add({ title: `Series ${at}`, ...times }));
  await choose();
  for (const id of ids) calendar.change(id, { title: "Moved" });
  await later();
  expect(health()).toMatchObject({ state: "healthy", error: null });
  expect(new Set(events().map(({ title }) => title))).toEqual(new Set(["Moved"]));
});

it("tries again when the server had no room for a calendar, and goes on when its clock is set back", async () => {
  const { calendar, core, errors, connect, choose, later, events } = await importCalendar("google", "late");
  calendar.add({ title: "Lunch", start: "2026-03-03T12:00", end: "2026-03-03T13:00" });
  await connect();
  // Every new row in this table now fails with the message "full", as if the database could take
  // no more.
  core.database.exec("CREATE TRIGGER full BEFORE INSERT ON calendar_sources BEGIN SELECT RAISE(ABORT, 'full'); END");
  await choose();
  core.database.exec("DROP TRIGGER full");
  await later();
  expect(events()).toHaveLength(1);
  calendar.add({ title: "Dinner", start: "2026-03-03T19:00", end: "2026-03-03T20:00" });
  // Its clock was wrong, and is set right.
  await later(-DAY);
  // The clock now shows a time before the last reading. Waiting for the old due time would take
  // another day, yet the dinner is there.
  expect(events()).toHaveLength(2);
  // The failed write was reported once, and neither the second try nor the clock added anything.
  expect(errors).toMatchObject([{ message: "full" }]);
});
