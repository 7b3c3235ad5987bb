import type { ProviderCalendar } from "../../../shared/calendar/service-records";
import type { SourceChange } from "../vault-feeds";
import type { ImportRange } from "../vault-settings";
import type { ProviderRequests } from "./provider-request";

/** What of a calendar its events need. */
export type CalendarFacts = Pick<ProviderCalendar, "provider" | "calendarId" | "label" | "timezone">;

/** News of some events, and in the end the place from which to ask for what changes after them. */
export type ProviderNews = AsyncGenerator<SourceChange, string>;

/** How one provider speaks of its calendars. All of them are read through the same few questions. */
export interface CalendarProviderApi {
  /** What to ask for at the sign-in: leave to read, also while nobody is there. */
  readonly authorization: Readonly<Record<string, string>>;
  /** The calendars whose events the account can read. */
  listCalendars(requests: ProviderRequests): Promise<readonly ProviderCalendar[]>;
  getCalendar(requests: ProviderRequests, calendarId: string): Promise<ProviderCalendar>;
  /** Everything that touches a range, each occurrence of a series for itself. */
  readAll(requests: ProviderRequests, calendar: CalendarFacts, range: ImportRange): ProviderNews;
  /** What changed since a place that an earlier reading gave. */
  readChanges(requests: ProviderRequests, calendar: CalendarFacts, cursor: string, range: ImportRange): ProviderNews;
}
