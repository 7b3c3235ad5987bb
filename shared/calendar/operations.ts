/*
 * Turns what is known of an event into one operation on its note: an upsert that carries the
 * record, or a tombstone that carries the identity of what is gone. Feed changes convert directly,
 * answers of the service go through the same conversion or become a made-up tombstone, and the
 * properties of an old note are assembled into a tombstone and then checked. Failures of an import
 * take a separate path, which reduces them to a code and one of three fixed messages.
 */
import { asPlainObject } from "../json/values";
import { isContractVersion, isFeedVersion, oneOf, recordOf } from "./checks";
import { type CALENDAR_CONTRACT_VERSION, CALENDAR_MAX_ERROR_CODE_CHARS } from "./constants";
import {
  type CalendarEventRecord,
  type CalendarFeedChange,
  type CalendarTombstoneChange,
  isCalendarEventRecord,
  isCalendarTombstoneChange,
} from "./feed-records";
import { parseCalendarEventKey } from "./identity";
import type { CalendarError } from "./service-records";

/** What is to be done with the note of one event. */
export type CalendarReconcileOperation = CalendarUpsertOperation | CalendarTombstoneOperation;

export interface CalendarUpsertOperation {
  readonly version: typeof CALENDAR_CONTRACT_VERSION;
  readonly kind: "upsert";
  readonly record: CalendarEventRecord;
}

export interface CalendarTombstoneOperation {
  readonly version: typeof CALENDAR_CONTRACT_VERSION;
  readonly kind: "tombstone";
  /**
   * Kept whole, since no record is there to tell which event is meant.
   */
  readonly change: CalendarTombstoneChange;
}

const isUpsert = recordOf<CalendarUpsertOperation>({
  version: isContractVersion,
  kind: oneOf(["upsert"]),
  record: isCalendarEventRecord,
});
const isTombstone = recordOf<CalendarTombstoneOperation>({
  version: isContractVersion,
  kind: oneOf(["tombstone"]),
  change: isCalendarTombstoneChange,
});

export function isCalendarReconcileOperation(value: unknown): value is CalendarReconcileOperation {
  return isUpsert(value) || isTombstone(value);
}

/**
 * The feedVersion of an upsert change is dropped without loss, because a valid change has the same
 * one in its record. A tombstone is passed on as the same object.
 */
export function calendarChangeToOperation(change: CalendarFeedChange): CalendarReconcileOperation {
  return change.kind === "upsert"
    ? { version: 1, kind: "upsert", record: change.record }
    : { version: 1, kind: "tombstone", change };
}

/** What to do with an event after the service said what it holds of it; without a change it holds nothing. */
export function calendarAuthorityOperation(
  eventKey: string,
  change: CalendarFeedChange | null,
  highWaterVersion: number,
): CalendarReconcileOperation {
  // With a change at hand, eventKey and highWaterVersion aren't looked at.
  if (change) return calendarChangeToOperation(change);
  // The key is the sole source of the identity here, so one that can't be parsed ends in an error.
  // Its code contains "invalid", which toCalendarReplicaError turns into the message about
  // validation.
  const identity = parseCalendarEventKey(eventKey);
  if (!identity) {
    throw Object.assign(new Error("Calendar authority event key was invalid."), { code: "calendar-authority-invalid" });
  }
  // A feed at 0 gives 1, one at 8 gives 8.
  const feedVersion = Math.max(1, highWaterVersion);
  // An answer without a change tells no time of removal, so the start of 1970 fills the place.
  const changedAt = new Date(0).toISOString();
  return {
    version: 1,
    kind: "tombstone",
    change: { version: 1, kind: "tombstone", feedVersion, changedAt, eventKey, ...identity },
  };
}

/** Removes the note of an event that is long over. Null for a note whose properties name no event. */
export function buildCalendarFeedTombstone(
  meta: { readonly custom?: Readonly<Record<string, unknown>> },
  now: number,
): CalendarTombstoneOperation | null {
  const custom = asPlainObject(meta.custom);
  const { calendarFeedVersion, calendarRecurrenceId } = custom;
  // An empty text and anything but a text become null. The key spells null as an empty text too,
  // so it still agrees.
  const recurrenceId = typeof calendarRecurrenceId === "string" ? calendarRecurrenceId || null : null;
  // Built from unchecked properties. A time beyond what Date can hold, or NaN, gives null instead
  // of letting toISOString throw, and the check below then refuses the operation.
  const operation = {
    version: 1,
    kind: "tombstone",
    change: {
      version: 1,
      kind: "tombstone",
      feedVersion: isFeedVersion(calendarFeedVersion) ? calendarFeedVersion : 1,
      changedAt: Math.abs(now) <= 8.64e15 ? new Date(now).toISOString() : null,
      eventKey: custom["calendarEventKey"],
      provider: custom["calendarProvider"],
      calendarId: custom["calendarId"],
      providerEventId: custom["calendarProviderEventId"],
      recurrenceId,
    },
  };
  return isTombstone(operation) ? operation : null;
}

const UNKNOWN_FAILURE = "calendar-replica-failed";

/** How people hear of a failed import. Nothing that the failure itself says gets through but its code. */
export function toCalendarReplicaError(failure: unknown): CalendarError {
  // "Auth-Expired!" becomes "auth-expired-". Cutting comes last, when the text is plain ASCII, and
  // a code that ends up empty falls back to the unknown one.
  const code =
    codeOf(failure)
      .replace(/[^A-Za-z0-9._-]/gu, "-")
      .toLowerCase()
      .slice(0, CALENDAR_MAX_ERROR_CODE_CHARS) || UNKNOWN_FAILURE;
  // The lookahead keeps "calendar-authority-failed" from counting as a sign-in problem, while
  // "unauthorized" still does.
  const isAccountFailure = /auth(?!ority)|session|forbidden/.test(code);
  // The account test wins over the others, so "auth-invalid" gets the account message and isn't
  // retryable.
  return {
    code,
    message: isAccountFailure
      ? "Calendar access requires an active account session."
      : /protocol|invalid|corrupt/.test(code)
        ? "Calendar data could not be validated safely."
        : "Calendar sync could not be completed.",
    retryable: !isAccountFailure,
  };
}

/**
 * A code that is a text wins over the name of an error, so a RangeError without a code gives
 * "RangeError". Its message is never read.
 */
function codeOf(failure: unknown): string {
  if (typeof failure !== "object" || failure === null) return UNKNOWN_FAILURE;
  if ("code" in failure && typeof failure.code === "string") return failure.code;
  return failure instanceof Error && failure.name !== "" ? failure.name : UNKNOWN_FAILURE;
}
