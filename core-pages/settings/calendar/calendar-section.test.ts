// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import type { CalendarReplicaManager } from "../../../ui/calendar/replica/calendar-manager";
import { mountCalendarSection } from "./calendar-section";

it("says so when what was changed just before leaving could not be saved", async () => {
  const settings = { version: 1, paused: false, daysBack: 30, daysAhead: 90, selectedCalendars: [] };
  const health = { lastSuccessAt: null, lastAttemptAt: null, subscriptionState: "none", calendars: [] };
  const updateSettings = vi.fn(() => Promise.reject(Object.assign(new Error("Gone"), { code: "unreachable" })));
  const manager = {
    status: () => ({ phase: "live", available: true, error: null, leftAlone: [] }),
    onStatusChange: () => () => {},
    getCapabilities: async () => [],
    getConnections: async () => [],
    getSettings: async () => settings,
    getHealth: async () => health,
    getCalendarHealth: async () => health,
    ignoredSeries: async () => ({ rules: [] }),
    updateSettings,
  } as unknown as CalendarReplicaManager;
  const section = mountCalendarSection(document.body, { manager, coordinator: null, openSync() {} });
  const pause = () => document.querySelector<HTMLInputElement>('[data-testid="calendar-pause"]')!;
  await vi.waitFor(() => expect(pause()).not.toBeNull());
  pause().click();
  section.destroy();
  expect(updateSettings).toHaveBeenCalledWith({ ...settings, paused: true });
  await vi.waitFor(() => expect(document.body.textContent).toContain("The calendar settings were not saved."));
});
