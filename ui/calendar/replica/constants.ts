// Every limit, delay and name of the replica that is this device's own business.

const SECOND = 1000;
const MINUTE = 60 * SECOND;

/** As many events as are reconciled at once. */
export const FEED_PAGE_ITEMS = 100;
/** After so many pages, the replica says how far it is. */
export const PAGES_PER_PASS = 20;
/** More than a person can have in the days that are imported. A feed without end must not fill the disk. */
export const MAX_IMPORTED_EVENTS = 50_000;

/** The server tells of changes itself. This is for a line that is dead without anybody knowing. */
export const FALLBACK_PASS_MS = 15 * MINUTE;
/** When the device's own records can't be read. */
export const START_RETRY_MS = MINUTE;
export const FIRST_RETRY_MS = 2 * SECOND;
export const LONGEST_RETRY_MS = 15 * MINUTE;
export const LONGEST_STREAM_RETRY_MS = 5 * MINUTE;
export const OFFLINE_LOOK_MS = SECOND;
export const MAX_COUNTED_FAILURES = 32;

/** Event notes that somebody types in are compared with the server this often at most. */
export const AUTHORITY_INTERVAL_MS = 5 * SECOND;
export const AUTHORITY_BATCH = 100;

/** For which rules the events on this device were read. */
export const IGNORED_POLICY_ENTRY = "calendar.ignore-policy.v1";
/** What the person chose last, as far as this device knows. */
export const SETTINGS_ENTRY = "calendar.settings.v1";
