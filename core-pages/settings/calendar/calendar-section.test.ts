// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import type { CalendarReplicaManager } from "../../../ui/calendar/replica/calendar-manager";
import { mountCalendarSection } from "./calendar-section";

const settings = { version: 1, paused: false, daysBack: 30, daysAhead: 90, selectedCalendars: [] };
const health = { lastSuccessAt: null, lastAttemptAt: null, subscriptionState: "none", calendars: [] };

/**
 * Answers for a live vault with nothing connected; changes replace single methods. There is no
 * updateSettings among the defaults, so a test that saves has to bring its own.
 */
function mount(changes: Partial<Record<keyof CalendarReplicaManager, unknown>>) {
  const manager = {
    status: () => ({ phase: "live", available: true, error: null, leftAlone: [] }),
    onStatusChange: () => () => {},
    getCapabilities: async () => [],
    getConnections: async () => [],
    getSettings: async () => settings,
    getHealth: async () => health,
    getCalendarHealth: async () => health,
    ignoredSeries: async () => ({ rules: [] }),
    ...changes,
  } as unknown as CalendarReplicaManager;
  return mountCalendarSection(document.body, { manager, coordinator: null, openSync() {} });
}

/**
 * Looks the element up anew at each call, because a redraw replaces the controls and a kept
 * reference would point to one no longer in the document.
 */
const find = (testId: string) => document.querySelector<HTMLElement>(`[data-testid="${testId}"]`);

it("forgets that the settings could not be loaded once they are", async () => {
  // Fails on the first call and answers from the second on, which is the one that Retry causes.
  const getSettings = vi.fn(async () => settings).mockRejectedValueOnce(new Error("Away"));
  const section = mount({ getSettings });
  await vi.waitFor(() => expect(find("calendar-load-retry")).not.toBeNull());
  find("calendar-load-retry")!.click();
  await vi.waitFor(() => expect(find("calendar-pause")).not.toBeNull());
  expect(find("calendar-action-error")).toBeNull();
  section.destroy();
});

it("changes only what was pressed, and leaves what another device has chosen meanwhile", async () => {
  const updateSettings = vi.fn(async () => settings);
  const chosen = { ...settings, selectedCalendars: [{ provider: "google", calendarId: "work" }] };
  // The first answer is what the section shows; the second, read again just before saving, already
  // has the other device's calendar. The change must be put on top of that one.
  const getSettings = vi.fn(async () => chosen).mockResolvedValueOnce(settings as never);
  const section = mount({ getSettings, updateSettings });
  await vi.waitFor(() => expect(find("calendar-pause")).not.toBeNull());
  find("calendar-pause")!.click();
  await vi.waitFor(() => expect(updateSettings).toHaveBeenCalledWith({ ...chosen, paused: true }));
  section.destroy();
});

it("keeps the days that somebody has typed while another change is saved", async () => {
  let stored = settings;
  // Keeps what was saved, so that the reload after the save reads it back.
  const updateSettings = vi.fn(async (changed: typeof settings) => {
    stored = changed;
  });
  const section = mount({ getSettings: async () => stored, updateSettings });
  await vi.waitFor(() => expect(find("calendar-pause")).not.toBeNull());
  const days = () => find("calendar-days-ahead") as HTMLInputElement;
  days().value = "365";
  // Setting value from a script fires no event, so the typing would go unnoticed without this one.
  days().dispatchEvent(new Event("input"));
  find("calendar-pause")!.click();
  await vi.waitFor(() => expect((find("calendar-pause") as HTMLInputElement).checked).toBe(true));
  expect(days().value).toBe("365");
  find("calendar-save-window")!.click();
  await vi.waitFor(() => expect(stored).toMatchObject({ paused: true, daysAhead: 365 }));
  section.destroy();
});

it("says so when what was changed just before leaving could not be saved", async () => {
  const updateSettings = vi.fn(() => Promise.reject(Object.assign(new Error("Gone"), { code: "unreachable" })));
  const section = mount({ updateSettings });
  await vi.waitFor(() => expect(find("calendar-pause")).not.toBeNull());
  find("calendar-pause")!.click();
  // Leaves before the save delay of 300 ms is over, so that the change is sent by destroy and not
  // by the timer.
  section.destroy();
  await vi.waitFor(() => expect(updateSettings).toHaveBeenCalledWith({ ...settings, paused: true }));
  // The section's element is gone by now, so the message has to come from a toast.
  await vi.waitFor(() => expect(document.body.textContent).toContain("The calendar settings were not saved."));
});

it("shows what an import has brought as soon as it is over", async () => {
  vi.useFakeTimers();
  let lastSuccessAt: string | null = null;
  const section = mount({
    getCapabilities: async () => [{ provider: "google", availability: "available" }],
    getConnections: async () => [{ provider: "google", state: "error", connectedAt: null, lastSuccessAt, error: null }],
    getHealth: async () => ({ ...health, state: lastSuccessAt ? "healthy" : "syncing" }),
  });
  // Ten seconds hold three health refreshes, at about 3, 6 and 9 seconds.
  await vi.advanceTimersByTimeAsync(10_000);
  const card = () => find("calendar-provider-google")?.textContent;
  expect(card()).toContain("Last synced never");
  const button = find("calendar-disconnect-google");
  await vi.advanceTimersByTimeAsync(10_000);
  expect(find("calendar-disconnect-google"), "Nobody's press is lost while nothing changes").toBe(button);
  // From here on the health says healthy, which ends the import and has the section fetch the
  // connections again, with their new time.
  lastSuccessAt = "2024-05-01T10:00:00.000Z";
  await vi.advanceTimersByTimeAsync(10_000);
  expect(card()).toMatch(/Last synced .*2024/);
  section.destroy();
  vi.useRealTimers();
});

it("goes on at the control that somebody used once its change is saved", async () => {
  // The promise hands over its resolve function, so the test decides when the save is over.
  let endSaving = (_: unknown) => {};
  const saving = new Promise((resolve) => {
    endSaving = resolve;
  });
  const section = mount({ updateSettings: () => saving });
  await vi.waitFor(() => expect(find("calendar-pause")).not.toBeNull());
  find("calendar-pause")!.focus();
  find("calendar-pause")!.click();
  // The switch is disabled while the save runs, so the focus waits at the status line and returns
  // once the switch can be used again.
  await vi.waitFor(() => expect(document.activeElement).toBe(find("calendar-live-status")));
  endSaving(settings);
  await vi.waitFor(() => expect(document.activeElement).toBe(find("calendar-pause")));
  section.destroy();
});
