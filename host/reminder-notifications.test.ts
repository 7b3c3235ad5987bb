/*
 * Drives the scheduler on a fake clock that starts at 1000, and reads its behaviour from a log of
 * `show` and `close` calls. The last test calls the IPC handler directly, with a scheduler that
 * only records what it is given.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { HostChannels } from "./platform/ports";
import { createReminderNotificationScheduler, registerReminderIpc } from "./reminder-notifications";

beforeEach(() => void vi.useFakeTimers({ now: 1000 }));
afterEach(() => void vi.useRealTimers());

function openScheduler() {
  const log: string[] = [];
  const scheduler = createReminderNotificationScheduler({
    show({ noteId, at }) {
      log.push(`show ${noteId} ${at}`);
      return { close: () => void log.push(`close ${noteId}`) };
    },
  });
  // The note id serves as the title too, which keeps the plans down to pairs of id and time.
  const sync = (upcoming: readonly [string, number][], due: readonly string[] = []) =>
    scheduler.sync({ due, upcoming: upcoming.map(([noteId, at]) => ({ noteId, at, title: noteId, body: "" })) });
  return { scheduler, sync, log };
}

it("shows each reminder once at its time, and takes back those that left the plan", async () => {
  const { sync, log } = openScheduler();
  sync([
    ["a", 2000],
    ["b", 90_000_000_000],
    ["late", 500],
  ]);
  // 500 lies before the clock's 1000, so `late` is shown within `sync` itself, without a timer.
  expect(log).toEqual(["show late 500"]);
  await vi.advanceTimersByTimeAsync(1000);
  sync([
    ["a", 2000],
    ["b", 90_000_000_000],
  ]);
  // `a` is still listed at 2000 but was shown for that time, so it isn't repeated. `late` is in
  // neither list any more and is closed.
  expect(log).toEqual(["show late 500", "show a 2000", "close late"]);
  // A new time for the same note counts as a new reminder: 3000 differs from the 2000 that was
  // shown.
  sync([["a", 3000]], []);
  await vi.advanceTimersByTimeAsync(1000);
  sync([], ["a"]);
  expect(log.slice(3), "a reminder that is due in the window keeps its notification").toEqual(["show a 3000"]);
  sync([]);
  expect(log.at(-1)).toBe("close a");
  // An empty plan must leave no timer behind, not even the one that waited for `b`.
  expect(vi.getTimerCount()).toBe(0);
});

it("shows a reminder that came due in a sleep, also when the window has noticed first", () => {
  const { sync, log } = openScheduler();
  sync([
    ["a", 2000],
    ["done elsewhere", 2000],
  ]);
  // This moves the clock without firing timers, as a sleep does. The next `sync` then finds `a`
  // overdue in the old plan and in `due`, and shows it; `done elsewhere` is in neither new list
  // and is dropped.
  vi.setSystemTime(5000);
  sync([], ["a"]);
  sync([], ["a"]);
  expect(log).toEqual(["show a 2000"]);
});

it("refuses what isn't a plan, and keeps the one it has", async () => {
  // Catches the handler that `registerReminderIpc` registers, so that the test can call it with
  // events of its own.
  let handler: (event: unknown, ...args: unknown[]) => Promise<unknown> = async () => {};
  const channels = {
    removeHandler() {},
    handle: vi.fn((_: string, next: typeof handler) => {
      handler = next;
    }),
  };
  const sync = vi.fn();
  registerReminderIpc({
    channels: channels as unknown as HostChannels,
    isTrustedSender: (event) => event === (1 as unknown),
    scheduler: { sync },
  });
  // A valid id and time with poor texts: the entry passes, but its title is cut to 1000 characters
  // and its numeric body becomes empty.
  const entry = { noteId: "a", at: 1, title: "t".repeat(5000), body: 5 };
  await expect(handler(2, { due: [], upcoming: [] })).rejects.toThrow("Untrusted");
  for (const plan of [
    null,
    { due: [1], upcoming: [] },
    { due: [], upcoming: Array(51).fill(entry) },
    { due: [], upcoming: [{ ...entry, noteId: "" }] },
    { due: [], upcoming: [{ ...entry, at: Number.NaN }] },
  ]) {
    await expect(handler(1, plan)).rejects.toThrow(TypeError);
  }
  expect(sync).not.toHaveBeenCalled();
  await handler(1, { due: ["x"], upcoming: [entry] });
  expect(sync).toHaveBeenCalledWith({
    due: ["x"],
    upcoming: [{ noteId: "a", at: 1, title: "t".repeat(1000), body: "" }],
  });
});
