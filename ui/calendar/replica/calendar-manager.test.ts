/*
 * Runs the calendar manager against a test vault, a scripted feed in place of the server and a
 * state store in memory, with timers that the tests move on by hand. beforeEach builds a fresh set
 * of these. The manager's ports read the variables scope and session whenever they are called, so
 * a test changes the folder or the sign-in by assigning to them. What comes of it is read from the
 * manager's status, from the notes in the vault and from the names of calls that the feed has
 * noted.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { calendarEventNoteId } from "../../../shared/calendar/identity";
import { sampleEvent } from "../../../shared/calendar/sample-event";
import type { AuthSession } from "../../records/sync/auth-session";
import { MemorySyncStateStore } from "../../sync/safety/memory-state-store";
import { openTestVault, type TestVault } from "../../vault/data-layer/test-vault";
import { CalendarReplicaManager } from "./calendar-manager";
import type { CalendarScope } from "./contracts";
import { ScriptedFeed } from "./test-feed";

/**
 * The title tells occurrences apart: event("weekly", "w1") is called "weekly w1", while
 * event("once") loses its trailing space and is called "once".
 */
const event = (id: string, recurrenceId: string | null = null) =>
  sampleEvent({
    providerEventId: id,
    recurrenceId,
    title: `${id} ${recurrenceId ?? ""}`.trim(),
    start: "2026-06-02T09:00:00.000Z",
    end: "2026-06-02T10:00:00.000Z",
  });
const idOf = calendarEventNoteId;

let vault: TestVault;
let feed: ScriptedFeed;
let manager: CalendarReplicaManager;
let scope: CalendarScope | null;
let state: MemorySyncStateStore;
let session: AuthSession | null;
/**
 * Holds the listener that the manager hands to onChange, so that a test can report a new session
 * itself.
 */
let sessionChanged = () => {};

beforeEach(async () => {
  // performance is faked too because AuthorityQueue reckons its waits from performance.now(),
  // which has to move together with the timers.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "setInterval", "clearInterval", "performance"] });
  vi.spyOn(console, "warn").mockImplementation(() => {});
  vault = await openTestVault();
  feed = new ScriptedFeed();
  state = new MemorySyncStateStore();
  scope = { localStateId: "folder", serverVaultId: "vault", data: vault.data };
  session = { userId: "ann", sessionToken: "t", refreshToken: "r", expiresAt: 0, refreshExpiresAt: 0 };
  manager = new CalendarReplicaManager({
    client: feed.client,
    session: {
      getSession: async () => session,
      withSession: (call) => call("token"),
      onChange(listener) {
        sessionChanged = listener;
        return () => {};
      },
    },
    state,
    getScope: () => scope,
    getLocalStateId: () => "folder",
    getUnavailableReason: () => "local-only",
  });
});
afterEach(async () => {
  // The manager goes first, since its replica may still be writing into the vault, and the fake
  // timers go last, since both may still depend on them.
  await manager.destroy();
  await vault.data.shutdown();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const titles = () =>
  vault.data
    .listFilesOfType("event")
    .map(({ title }) => title)
    .sort();
/**
 * waitFor moves fake timers on between its tries, so waits inside the manager pass as well.
 */
const becomes = (phase: string) => vi.waitFor(() => expect(manager.status().phase).toBe(phase));

it("says that it can't start, and tries again", async () => {
  feed.put(event("a"));
  // The first read of state in a start is readSettings inside follow, so the start fails before
  // there is a replica. The next try comes from the timer that start sets in its catch.
  vi.spyOn(state, "get").mockRejectedValueOnce(new Error("The device's records can't be read."));
  await manager.start();
  expect(manager.status()).toMatchObject({ phase: "error", available: false, error: { retryable: true } });
  await vi.advanceTimersByTimeAsync(60_000);
  await becomes("ready");
  expect([manager.status().available, titles()]).toEqual([true, ["a"]]);
});

it("imports while somebody is signed in and the folder syncs", async () => {
  feed.put(event("a"));
  session = null;
  await manager.start();
  // The port says "local-only" throughout, but being signed out outranks that.
  expect(manager.status()).toMatchObject({ phase: "unavailable", available: false, unavailableReason: "signed-out" });
  session = { userId: "ann", sessionToken: "t", refreshToken: "r", expiresAt: 0, refreshExpiresAt: 0 };
  sessionChanged();
  await becomes("ready");
  expect([manager.status().available, titles()]).toEqual([true, ["a"]]);
  scope = null;
  await manager.start();
  expect(manager.status()).toMatchObject({ phase: "unavailable", unavailableReason: "local-only" });
  await expect(manager.getSettings()).rejects.toMatchObject({ code: "calendar-unavailable" });
  expect(titles()).toEqual(["a"]);
});

it("restores what somebody damaged, and asks the server nothing while words are written below", async () => {
  feed.put(event("a"));
  await manager.start();
  await becomes("ready");
  const id = idOf(event("a"));
  feed.calls.length = 0;
  await vault.data.reviseNote(id, "editor", (body) => ({ body: `${body}My words` }));
  await vi.advanceTimersByTimeAsync(10_000);
  expect(feed.calls).toEqual([]);
  // The first damage is compared at once, because no earlier run makes the queue wait. What
  // follows within the next seconds gathers until the interval has passed, so these four edits
  // have cost one call so far.
  for (let edit = 0; edit < 4; edit += 1) {
    await vault.data.reviseNote(id, "editor", (body) => ({ body: body.replace("Room 5", `Room 6${edit}`) }));
    await vi.advanceTimersByTimeAsync(1000);
  }
  expect(feed.calls).toEqual(["authorities"]);
  // Long enough for the queue's second run, which repairs the last damage. The pattern wants the
  // provider's location back and the person's own words still below it.
  await vi.advanceTimersByTimeAsync(5000);
  await vi.waitFor(async () => expect(await vault.text(`events/${id}.md`)).toMatch(/Location: Room 5[\s\S]*My words/));
});

it("compares an event with the server whose note got an earlier text back", async () => {
  feed.put(event("a"));
  await manager.start();
  await becomes("ready");
  const id = idOf(event("a"));
  const { data } = vault;
  await data.reviseNote(id, "editor", (body) => ({ body: `${body}My words` }));
  await data.update(id, { calendarManaged: undefined });
  feed.calls.length = 0;
  const version = (await data.getVersions(id))[0]!;
  // The origin "restore" puts an event in doubt by itself, whatever the body says.
  await data.restoreVersion(id, version.filename);
  await vi.advanceTimersByTimeAsync(5000);
  expect(feed.calls).toEqual(["authorities"]);
});

it("clears an ignored series, reads no note for that, and brings it back", async () => {
  for (const week of ["w1", "w2", "w3"]) feed.put(event("weekly", week));
  feed.put(event("once"));
  await manager.start();
  await becomes("ready");
  // Ignoring a series resets the cache and reads the events anew; an event that hasn't changed
  // must get through that without its note being read.
  const read = vi.spyOn(vault.fs, "read");
  await manager.ignoreEventSeries(idOf(event("weekly", "w2")));
  await becomes("ready");
  expect(titles()).toEqual(["once"]);
  expect(read.mock.calls.filter(([path]) => path.includes(idOf(event("once"))))).toEqual([]);
  const [rule] = (await manager.ignoredSeries()).rules;
  await manager.unignoreEventSeries(rule!.ruleId);
  await vi.waitFor(() => expect(titles()).toEqual(["once", "weekly w1", "weekly w2", "weekly w3"]));
  await expect(manager.ignoreEventSeries("other")).rejects.toMatchObject({ code: "calendar-event-not-found" });
});

it("clears what is left of a series when somebody ignores it once more", async () => {
  for (const week of ["w1", "w2"]) feed.put(event("weekly", week));
  await manager.start();
  await becomes("ready");
  // The server takes the rule on, but clearing breaks off at the first comparison, so both notes
  // are still there.
  feed.beforeCall = (name) => {
    if (name === "authorities") throw new Error("The line is dead.");
  };
  const ignore = () => manager.ignoreEventSeries(idOf(event("weekly", "w1")));
  await expect(ignore()).rejects.toThrow("dead");
  expect(titles()).toEqual(["weekly w1", "weekly w2"]);
  feed.beforeCall = () => {};
  await ignore();
  expect(titles()).toEqual([]);
});

it("follows rules that were changed elsewhere, also while it was off", async () => {
  for (const week of ["w1", "w2"]) feed.put(event("weekly", week));
  await manager.start();
  await becomes("ready");
  feed.ignore(event("weekly", "w1").eventKey);
  await vi.waitFor(() => expect(titles()).toEqual([]));
  await manager.stop();
  expect(manager.status()).toMatchObject({ phase: "stopped", available: false });
  // The rules change while the manager is stopped, so it hears of this only by comparing the
  // stored policy version with the server's at the next start.
  feed.ignored.clear();
  feed.policyChanged();
  await manager.start();
  await vi.waitFor(() => expect(titles()).toEqual(["weekly w1", "weekly w2"]));
});

it("tells of a failed action, and of a folder that changed under it", async () => {
  await manager.start();
  await becomes("ready");
  feed.beforeCall = () => {
    throw Object.assign(new Error("secret"), { code: "session_invalid" });
  };
  // The caller gets the failure as it was, while the status has a fixed message beside the code.
  await expect(manager.refresh()).rejects.toThrow("secret");
  expect(manager.status().error).toEqual({
    code: "session_invalid",
    message: "Calendar access requires an active account session.",
    retryable: false,
  });
  // A copy with equal fields is still another object, and scopes are compared by identity. It
  // appears during the call, so the check after the call is the one that throws.
  feed.beforeCall = () => {
    scope = { ...scope! };
  };
  await expect(manager.refresh()).rejects.toMatchObject({ code: "calendar-scope-changed" });
});
