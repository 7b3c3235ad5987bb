// What the calendar service, the host and the interface agree on. Lengths count Unicode code points.

/** The `version` of every record of the service. */
export const CALENDAR_CONTRACT_VERSION = 1;
/** How the desktop application names itself as the target that a sign-in returns to. */
export const CALENDAR_DESKTOP_COMPLETION_ORIGIN = "app://quimbel";

/** `calendarSchema` of event notes from before the feed had versions. They are read, and never written anew. */
export const CALENDAR_LEGACY_FILE_SCHEMA_VERSION = 1;
export const CALENDAR_FILE_SCHEMA_VERSION = 2;

/** The days around today whose events are imported. */
export const CALENDAR_DEFAULT_DAYS_BACK = 1;
export const CALENDAR_MIN_DAYS_BACK = 0;
export const CALENDAR_MAX_DAYS_BACK = 365;
export const CALENDAR_DEFAULT_DAYS_AHEAD = 90;
export const CALENDAR_MIN_DAYS_AHEAD = 1;
export const CALENDAR_MAX_DAYS_AHEAD = 365;

/** How long the note of an event that is over stays in the vault. */
export const CALENDAR_EVENT_RETENTION_DAYS = 7;
export const CALENDAR_MIN_EVENT_RETENTION_DAYS = 1;
export const CALENDAR_MAX_EVENT_RETENTION_DAYS = 30;

export const CALENDAR_MAX_ID_CHARS = 1024;
export const CALENDAR_MAX_LABEL_CHARS = 512;
export const CALENDAR_MAX_COLOR_CHARS = 64;
export const CALENDAR_MAX_TITLE_CHARS = 512;
export const CALENDAR_MAX_DESCRIPTION_CHARS = 20 * 1024;
export const CALENDAR_MAX_LOCATION_CHARS = 1024;
export const CALENDAR_MAX_ATTENDEES = 250;
export const CALENDAR_MAX_ATTENDEE_NAME_CHARS = 512;
export const CALENDAR_MAX_ATTENDEE_EMAIL_CHARS = 320;
export const CALENDAR_MAX_URL_CHARS = 2048;
export const CALENDAR_MAX_TIMEZONE_CHARS = 128;
export const CALENDAR_MAX_SELECTED_CALENDARS = 100;
export const CALENDAR_MAX_PROVIDER_CALENDARS = 250;
export const CALENDAR_MAX_FEED_PAGE_ITEMS = 250;
export const CALENDAR_MAX_CURSOR_CHARS = 4096;
export const CALENDAR_MAX_ERROR_CODE_CHARS = 64;
export const CALENDAR_MAX_ERROR_MESSAGE_CHARS = 1024;
export const CALENDAR_MAX_RECONCILE_OPERATIONS = 100;
export const CALENDAR_MAX_IGNORED_SERIES = 100;

/** The ids and file names of all event notes come from it: another value would import every event a second time. */
export const CALENDAR_EVENT_NOTE_NAMESPACE = "5d0c6e0f-3b0a-4a57-9c1e-7f2b8a41d6c3";

/** Between these two lines an event note shows what the provider says. */
export const CALENDAR_MANAGED_START_MARKER = "<!-- quimbel-calendar-managed:v1:start -->";
export const CALENDAR_MANAGED_END_MARKER = "<!-- quimbel-calendar-managed:v1:end -->";
/** What a new event note offers for the person's own words. */
export const CALENDAR_DEFAULT_USER_BODY = "## Notes\n";

export const CALENDAR_PROVIDERS = ["google", "microsoft"] as const;
export type CalendarProvider = (typeof CALENDAR_PROVIDERS)[number];

/** What a person can ask the service to do at once. */
export const CALENDAR_JOB_ACTIONS = ["refresh", "full-reload"] as const;
export type CalendarJobAction = (typeof CALENDAR_JOB_ACTIONS)[number];

export const CALENDAR_EVENT_STATUSES = ["confirmed", "tentative", "cancelled"] as const;
export type CalendarEventStatus = (typeof CALENDAR_EVENT_STATUSES)[number];

export const CALENDAR_ATTENDEE_RESPONSES = ["accepted", "declined", "tentative", "needs-action", "unknown"] as const;
export type CalendarAttendeeResponse = (typeof CALENDAR_ATTENDEE_RESPONSES)[number];

/** Where a provider's sign-in page sends the person back to, on the account server. */
export function calendarOAuthCallbackPath(provider: CalendarProvider): string {
  return `/calendar/providers/${provider}/oauth/callback`;
}
