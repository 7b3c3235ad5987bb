import { CALENDAR_PROVIDERS, type CalendarProvider } from "../../../../shared/calendar/constants";
import { calendarSortKey, type ProviderCalendar } from "../../../../shared/calendar/service-records";
import type { NoteMeta } from "../../../vault/index/records";
import { normalizeCalendarColor } from "../calendar-rows";
import type { CalendarManagerPort } from "./calendar-manager-port";
import type { CalendarImportStatus } from "./contracts";

export interface CalendarDecorations {
  /** By provider and id of the calendar. */
  readonly colors: ReadonlyMap<string, string>;
  readonly statuses: readonly CalendarImportStatus[];
}

const SIGNED_OUT: Pick<CalendarImportStatus, "state" | "error"> = {
  state: "error",
  error: { code: "reauthorization-required" },
};

/**
 * Asks for the colours of the imported calendars, and how their imports are. What can't be had is left out; a calendar
 * that its provider doesn't list any more has the name that its events know.
 */
export async function loadCalendarDecorations(
  manager: CalendarManagerPort,
  /** Asked once the server has answered: a page that has just been opened reads its notes meanwhile. */
  getEvents: () => readonly NoteMeta[],
): Promise<CalendarDecorations> {
  const [settings, health] = await Promise.all([
    manager.knownSettings(),
    manager.getCalendarHealth().catch(() => null),
  ]);
  const selectedCalendars = settings?.selectedCalendars ?? [];
  const providers = CALENDAR_PROVIDERS.filter((id) => selectedCalendars.some(({ provider }) => provider === id));
  // The server learns only by asking that a sign-in has ended, and its own word about the imports is older.
  const refused = new Set<CalendarProvider>();
  const lists = await Promise.all(
    providers.map((provider) =>
      manager.getCalendars(provider).then(
        ({ calendars }) => calendars,
        (error: { readonly code?: unknown } | null) => {
          if (error?.code === "reauthorization_required") refused.add(provider);
          return [];
        },
      ),
    ),
  );
  const listed = new Map<string, ProviderCalendar>();
  for (const calendar of lists.flat()) listed.set(calendarSortKey(calendar), calendar);
  const colors = new Map<string, string>();
  for (const calendar of selectedCalendars) {
    const key = calendarSortKey(calendar);
    const color = normalizeCalendarColor(calendar.color) ?? normalizeCalendarColor(listed.get(key)?.color);
    if (color) colors.set(key, color);
  }
  const states = new Map(health?.calendars.map((calendar) => [calendarSortKey(calendar), calendar]));
  const statuses = selectedCalendars.map(({ provider, calendarId }): CalendarImportStatus => {
    const key = calendarSortKey({ provider, calendarId });
    const known = states.get(key);
    const lastSuccessAt = known?.lastSuccessAt ?? null;
    const { state = "idle", error = null } = refused.has(provider) ? SIGNED_OUT : (known ?? {});
    const label = listed.get(key)?.label || labelInEvents(getEvents(), provider, calendarId) || `${provider} calendar`;
    return { provider, calendarId, label, color: colors.get(key) ?? null, state, lastSuccessAt, error };
  });
  return { colors, statuses: health ? statuses : [] };
}

function labelInEvents(events: readonly NoteMeta[], provider: string, calendarId: string): string {
  const event = events.find(
    ({ custom }) => custom?.["calendarProvider"] === provider && custom["calendarId"] === calendarId,
  );
  const label = event?.custom?.["calendarLabel"];
  return typeof label === "string" ? label : "";
}
