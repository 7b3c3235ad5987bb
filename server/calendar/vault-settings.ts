import {
  CALENDAR_DEFAULT_DAYS_AHEAD,
  CALENDAR_DEFAULT_DAYS_BACK,
  CALENDAR_EVENT_RETENTION_DAYS,
} from "../../shared/calendar/constants";
import type { CalendarVaultSettings } from "../../shared/calendar/service-records";
import type { StoredCalendarVault } from "../records/calendar-vault-records";

const DEFAULT_SETTINGS: CalendarVaultSettings = {
  version: 1,
  paused: false,
  daysBack: CALENDAR_DEFAULT_DAYS_BACK,
  daysAhead: CALENDAR_DEFAULT_DAYS_AHEAD,
  retentionDays: CALENDAR_EVENT_RETENTION_DAYS,
  selectedCalendars: [],
};

/** What a person chose for a vault. They have passed the settings' check on their way in. */
export function readVaultSettings({ settings }: Pick<StoredCalendarVault, "settings">): CalendarVaultSettings {
  return settings === "" ? DEFAULT_SETTINGS : (JSON.parse(settings) as CalendarVaultSettings);
}

const DAY = 24 * 60 * 60_000;

/** Which events to take in: those that touch the time between two moments. */
export interface ImportRange {
  readonly from: number;
  readonly to: number;
}

/** The days around today, with what of them lies elsewhere on another date. */
export function rangeOf({ daysBack, daysAhead }: CalendarVaultSettings, now: number): ImportRange {
  const today = Math.floor(now / DAY) * DAY;
  return { from: today - (daysBack + 1) * DAY, to: today + (daysAhead + 1) * DAY + DAY / 2 };
}
