/*
 * Runs a calendar replica by itself, without the manager, between a scripted feed and a real test
 * vault. Network, state store and timers are in the tests' hands, so they can cut the line, spoil
 * an answer or fail a write, and then let the retry come. Because state outlives a replica, a
 * second one made by createReplica shows what was really kept. The tests read progress from the
 * checkpoint, the titles in the vault and the calls that the feed has noted.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { CalendarEventRecord } from "../../../shared/calendar/feed-records";
import { calendarEventNoteId } from "../../../shared/calendar/identity";
import { sampleEvent } from "../../../shared/calendar/sample-event";
import { AccountError } from "../../sync/account/account-error";
import { MemorySyncStateStore } from "../../sync/safety/memory-state-store";
import { openTestVault, type TestVault } from "../../vault/data-layer/test-vault";
import { CalendarReplica } from "./calendar-replica";
import type { CalendarReplicaPorts } from "./contracts";
import { ScriptedFeed } from "./test-feed";

/**
 * The same id with other changes stands for a new state of the same event, not for a second event.
 */
const event = (id: string, changes: Partial<CalendarEventRecord> = {}) =>
  sampleEvent({
    providerEventId: id,
    title: id,
    start: "2026-06-02T09:00:00.000Z",
    end: "2026-06-02T10:00:00.000Z",
    ...changes,
  });

/** A network that can be cut. */
function switchable() {
  const listeners = new Set<(value: boolean) => void>();
  let isOn = true;
  return {
    current: () => isOn,
    subscribe(listener: (value: boolean) => void) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    set(value: boolean) {
      isOn = value;
      // Listeners are told before set returns, so a test can look at the status right after
      // cutting the network.
      for (const listener of [...listeners]) listener(value);
    },
  };
}

let vault: TestVault;
let feed: ScriptedFeed;
let network: ReturnType<typeof switchable>;
let state: MemorySyncStateStore;
let replica: CalendarReplica;
/**
 * Shared by all tests and not emptied between them. The last test expects exactly [3], so a policy
 * change reported in an earlier one would break it.
 */
const policies: number[] = [];

/**
 * The given ports come last and replace the usual ones, which lets a test swap in a client that
 * lies.
 */
function createReplica(ports: Partial<CalendarReplicaPorts> = {}): CalendarReplica {
  return new CalendarReplica({
    client: feed.client,
    session: { withSession: (call) => call("token") },
    state,
    localStateId: "folder",
    serverVaultId: "vault",
    reconcile: (operations) => vault.data.reconcileCalendarEvents(operations),
    network,
    foreground: switchable(),
    now: () => Date.now(),
    // A fixed value, so that whatever depends on chance comes out the same in each run.
    random: () => 0.5,
    onPolicyChange: (version) => policies.push(version),
    ...ports,
  });
}

beforeEach(async () => {
  // Date isn't in the list, so now() goes on giving real time while the timers stand still.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "setInterval", "clearInterval"] });
  vi.spyOn(console, "warn").mockImplementation(() => {});
  vault = await openTestVault();
  feed = new ScriptedFeed();
  network = switchable();
  state = new MemorySyncStateStore();
  replica = createReplica();
});
afterEach(async () => {
  await replica.stop();
  await vault.data.shutdown();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const titles = () =>
  vault.data
    .listFilesOfType("event")
    .map(({ title }) => title)
    .sort();
const becomes = (phase: string) => vi.waitFor(() => expect(replica.status().phase).toBe(phase));

it("brings all events, then what changes, and goes on where it was", async () => {
  for (let index = 0; index < 230; index += 1) feed.put(event(`e${index}`));
  replica.start();
  await becomes("idle");
  expect(titles()).toHaveLength(230);
  // Each put raises the feed's version by one, so 230 events end at checkpoint 230; the later put
  // and removal make it 232.
  expect(replica.status()).toMatchObject({ checkpoint: 230, highWaterVersion: 230, error: null });
  feed.put(event("late"));
  feed.remove(event("e7"));
  await vi.waitFor(() => expect(replica.status().checkpoint).toBe(232));
  expect(titles()).toEqual(expect.arrayContaining(["late"]));
  expect(titles()).not.toContain("e7");
  await replica.stop();
  // The new replica finds the stored checkpoint. Had it been lost, a bootstrap call would stand
  // beside the incremental one.
  feed.calls.length = 0;
  replica = createReplica();
  replica.start();
  await becomes("idle");
  expect(feed.calls.filter((name) => name !== "stream")).toEqual(["incremental"]);
});

it("resumes a first import that was broken off, with a snapshot that the server still has", async () => {
  for (let index = 0; index < 250; index += 1) feed.put(event(`e${index}`));
  let pages = 0;
  feed.beforeCall = (name) => {
    // Two pages of 100 have arrived when the third request fails, hence 200 titles. Going on from
    // there takes one more request, the fourth, for the last 50; beginning anew would have taken
    // three more and made six.
    if (name === "bootstrap" && ++pages === 3) throw new AccountError("AccountTransportError", "unreachable");
  };
  replica.start();
  await becomes("error");
  expect(replica.status()).toMatchObject({ error: { retryable: true }, nextRetryAt: expect.any(String) });
  expect(titles()).toHaveLength(200);
  // Sets off the retry that the replica has planned, without waiting out its delay.
  await vi.runOnlyPendingTimersAsync();
  await becomes("idle");
  expect([pages, titles().length]).toEqual([4, 250]);
});

it.each([
  ["another snapshot", { snapshotVersion: 1 }],
  ["events that it told before", { records: [event("a")] }],
  ["a page without anything that isn't the last", { records: [], done: false, nextCursor: "x" }],
])("begins anew when the feed comes with %s", async (_, lie) => {
  // 150 events make two pages, and the second answer is spoiled. Beginning anew asks for both
  // again, which makes four requests; going on from the first page would have made three.
  for (let index = 0; index < 150; index += 1) feed.put(event(`e${index}`));
  const { client } = feed;
  let pages = 0;
  replica = createReplica({
    client: {
      ...client,
      // Spreading false adds nothing, so every answer but the second goes through as the feed gave
      // it.
      getCalendarBootstrapPage: async (...args) => ({
        ...(await client.getCalendarBootstrapPage(...args)),
        ...(++pages === 2 && lie),
      }),
    },
  });
  replica.start();
  await becomes("error");
  expect(replica.status().error?.code).toMatch(/^calendar-bootstrap-/);
  await vi.runOnlyPendingTimersAsync();
  await becomes("idle");
  expect([pages, titles().length]).toEqual([4, 150]);
});

it("reads everything anew when the server asks for it, and removes what is gone", async () => {
  for (const id of ["a", "b", "c"]) feed.put(event(id));
  replica.start();
  await becomes("idle");
  // Three puts have brought the replica to checkpoint 3. What follows happens while it is cut off,
  // so it comes back with a checkpoint below the feed's knownSince of 4.
  network.set(false);
  feed.forget(event("b"));
  feed.put(event("d"));
  feed.knownSince = 4;
  network.set(true);
  await vi.waitFor(() => expect(titles()).toEqual(["a", "c", "d"]));
});

it("hears of what was cancelled just before it forgets all events", async () => {
  for (const id of ["a", "b"]) feed.put(event(id));
  replica.start();
  await becomes("idle");
  await replica.stop();
  // Happens while the replica is stopped, so it can't have heard of it before the reset. Two puts
  // and one removal make the checkpoint 3 that is expected at the end.
  feed.remove(event("b"));
  await replica.resetLocalCache();
  replica.start();
  await vi.waitFor(() => expect([titles(), replica.status().checkpoint]).toEqual([["a"], 3]));
});

it("moves on only after the vault has taken a page for good", async () => {
  feed.put(event("a"));
  // Fails each step on an event's note, so the page can't be made durable. The checkpoint must
  // stay at 0, or the retry would pass over the event.
  vault.fs.beforeStep = ({ path }) => {
    if (path.startsWith("events/")) throw new Error("The disk is full.");
  };
  replica.start();
  await becomes("error");
  expect(replica.status()).toMatchObject({ checkpoint: 0, error: { code: "calendar-reconcile-not-durable" } });
  vault.fs.beforeStep = null;
  await vi.runOnlyPendingTimersAsync();
  await becomes("idle");
  expect(titles()).toEqual(["a"]);
});

it("names a note that somebody made their own, and brings all others", async () => {
  feed.put(event("a"));
  replica.start();
  await becomes("idle");
  const noteId = calendarEventNoteId(event("a"));
  // Without this mark the note belongs to the person. The feed's new title must not reach it, and
  // the replica names it in leftAlone rather than reporting an error.
  await vault.data.update(noteId, { calendarManaged: undefined });
  feed.put(event("a", { title: "changed" }));
  feed.put(event("b"));
  await vi.waitFor(() => expect(titles()).toEqual(["a", "b"]));
  expect(replica.status()).toMatchObject({ leftAlone: [noteId], error: null });
});

it("keeps everything while offline, and goes on once there is a network", async () => {
  feed.put(event("a"));
  replica.start();
  await becomes("idle");
  network.set(false);
  expect(replica.status().phase).toBe("offline");
  feed.put(event("b"));
  feed.calls.length = 0;
  // A whole minute without a call shows that nothing keeps retrying while the network is gone.
  await vi.advanceTimersByTimeAsync(60_000);
  expect([titles(), feed.calls]).toEqual([["a"], []]);
  network.set(true);
  await vi.waitFor(() => expect(titles()).toEqual(["a", "b"]));
});

it("has the vault say what the server says of single events", async () => {
  for (const id of ["a", "b"]) feed.put(event(id));
  replica.start();
  await becomes("idle");
  const [a, b] = [event("a"), event("b")];
  await vault.data.reviseNote(calendarEventNoteId(a), "editor", (body) => ({ body: body.replace("Room 5", "Room 6") }));
  // The server no longer has b, while a is merely damaged on the device. One comparison has to
  // deal with both: it removes the note of b and repairs that of a.
  feed.forget(b);
  expect(await replica.reconcileCurrentAuthorities([a.eventKey, b.eventKey])).toBe(true);
  expect(await vault.text(`events/${calendarEventNoteId(a)}.md`)).toContain("Location: Room 5");
  expect(titles()).toEqual(["a"]);
  // Keys must not repeat within one call; a duplicate is refused as the caller's mistake.
  await expect(replica.reconcileCurrentAuthorities([a.eventKey, a.eventKey])).rejects.toThrow(TypeError);
  // The replica passes the version on through onPolicyChange; following the rules is left to
  // whoever owns it.
  feed.tell({ vaultId: "vault", policyVersion: 3 });
  await vi.waitFor(() => expect(policies).toEqual([3]));
});
