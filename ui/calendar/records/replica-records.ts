import { integer, isBoolean, isContractVersion, isCount } from "../../../shared/calendar/checks";
import { CALENDAR_MAX_CURSOR_CHARS } from "../../../shared/calendar/constants";
import { asPlainObject } from "../../../shared/json/values";

// What a device remembers of its own way through the feed.

/** How many event keys a page of the replica's directory holds before the next one begins. */
export const CALENDAR_DIRECTORY_PAGE_CAPACITY = 500;

/** How far the first reading of all events has come. */
export interface CalendarStagingState {
  readonly version: 1;
  /** Which of the two sets of entries is being filled. */
  readonly generation: "a" | "b";
  readonly snapshotVersion: number;
  readonly cursor: string | null;
  readonly lastEventKey: string | null;
  readonly done: boolean;
}

export function isCalendarStagingState(value: unknown): value is CalendarStagingState {
  const { version, generation, snapshotVersion, cursor, lastEventKey, done } = asPlainObject(value);
  const isKept = (text: unknown) =>
    text === null || (typeof text === "string" && text.length <= CALENDAR_MAX_CURSOR_CHARS);
  return (
    isContractVersion(version) &&
    (generation === "a" || generation === "b") &&
    isCount(snapshotVersion) &&
    isKept(cursor) &&
    isKept(lastEventKey) &&
    isBoolean(done) &&
    (!done || cursor === null)
  );
}

/** How many pages of event keys one set of entries has. */
export interface CalendarDirectoryMeta {
  readonly version: 1;
  readonly pages: number;
  readonly lastPageSize: number;
}

export function isCalendarDirectoryMeta(value: unknown): value is CalendarDirectoryMeta {
  const { version, pages, lastPageSize } = asPlainObject(value);
  return (
    isContractVersion(version) &&
    isCount(pages) &&
    integer(0, CALENDAR_DIRECTORY_PAGE_CAPACITY)(lastPageSize) &&
    (pages === 0) === (lastPageSize === 0)
  );
}
