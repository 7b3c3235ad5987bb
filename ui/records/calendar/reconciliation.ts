import {
  CALENDAR_FILE_SCHEMA_VERSION,
  CALENDAR_LEGACY_FILE_SCHEMA_VERSION,
  CALENDAR_MAX_ERROR_CODE_CHARS,
  CALENDAR_MAX_ERROR_MESSAGE_CHARS,
} from "../../../shared/calendar/constants";
import type { CalendarEventRecord } from "../../../shared/calendar/feed-records";
import { type CalendarIdentity, calendarEventNoteId } from "../../../shared/calendar/identity";
import type { CalendarReconcileOperation } from "../../../shared/calendar/operations";
import type { CalendarError } from "../../../shared/calendar/service-records";
import { firstChars } from "../../../shared/calendar/text";
import { hasOwn, jsonEqual } from "../../../shared/json/values";
import { ownValue } from "../../note/properties/plain-data";
import type { NoteFrontmatter } from "../../note/text/records";
import { hasCalendarEventEnded } from "./dates";
import { type CalendarFrontmatter, isManagedCalendarNote } from "./event-frontmatter";

// What the vault asks when it brings its event notes in line with the calendar service.

export interface CalendarOperationIdentity extends CalendarIdentity {
  readonly noteId: string;
  readonly eventKey: string;
}

/** Which event an operation is about. */
export function calendarOperationIdentity(operation: CalendarReconcileOperation): CalendarOperationIdentity {
  const source = operation.kind === "upsert" ? operation.record : operation.change;
  const { eventKey, provider, calendarId, providerEventId, recurrenceId } = source;
  return { noteId: calendarEventNoteId(source), eventKey, provider, calendarId, providerEventId, recurrenceId };
}

/** An error in the form of the service, whatever was thrown. */
export function calendarReconcileError(code: string, error: unknown, retryable: boolean): CalendarError {
  const message = error instanceof Error ? error.message : String(error ?? "");
  return {
    code: firstChars(code, CALENDAR_MAX_ERROR_CODE_CHARS),
    message: firstChars(message || code, CALENDAR_MAX_ERROR_MESSAGE_CHARS),
    retryable,
  };
}

/** Something else is where an event's note should be, and must not be overwritten. */
export class CalendarReconcileConflict extends Error {
  override readonly name = "CalendarReconcileConflict";
  constructor(
    readonly code: "path-collision" | "id-collision" | "unmanaged-note" | "identity-mismatch",
    message: string,
  ) {
    super(message);
  }
}

/** Throws unless a file is the note of that very event. */
export function assertManagedCalendarNote(frontmatter: NoteFrontmatter, noteId: string, eventKey: string): void {
  const key = isManagedCalendarNote(frontmatter) ? managedEventKey(frontmatter) : null;
  if (key === null) throw new CalendarReconcileConflict("unmanaged-note", "The note is not managed by the calendar.");
  if (key !== eventKey || ownValue(frontmatter, "id") !== noteId) {
    throw new CalendarReconcileConflict("identity-mismatch", "The note belongs to another calendar event.");
  }
}

function managedEventKey(properties: Readonly<Record<string, unknown>>): string | null {
  const schema = ownValue(properties, "calendarSchema");
  const key = ownValue(properties, "calendarEventKey");
  const isKnown = schema === CALENDAR_FILE_SCHEMA_VERSION || schema === CALENDAR_LEGACY_FILE_SCHEMA_VERSION;
  return isKnown && typeof key === "string" ? key : null;
}

/** A note as the index knows it. */
export interface IndexedEvent {
  readonly type: string;
  readonly start?: string;
  readonly end?: string;
  readonly allDay?: boolean;
  readonly custom?: Readonly<Record<string, unknown>>;
}

/** The event that an indexed note shows; null for notes that the calendar service doesn't manage. */
export function calendarEventKeyOfNote({ type, custom }: IndexedEvent): string | null {
  return type === "event" && ownValue(custom, "calendarManaged") === true ? managedEventKey(custom!) : null;
}

/** Properties that tell nobody anything of the event: providers touch events without changing them. */
const BOOKKEEPING: readonly (keyof CalendarFrontmatter)[] = [
  "calendarFeedVersion",
  "calendarProviderUpdatedAt",
  "calendarProjectionHash",
];

/** Whether a header already says all that the provider says. */
export function calendarProjectionMatches(frontmatter: NoteFrontmatter, projected: CalendarFrontmatter): boolean {
  return saysAll(projected, (key) => ownValue(frontmatter, key), BOOKKEEPING);
}

/** Whether a note is known to say it, also in its body: the digest tells. */
export function calendarMetaMatchesProjection(meta: IndexedEvent, projected: CalendarFrontmatter): boolean {
  // The index holds some properties in fields and the others together.
  return saysAll(projected, (key) =>
    hasOwn(meta, key) ? meta[key as keyof IndexedEvent] : ownValue(meta.custom, key),
  );
}

/** When a note was last updated, once its provider has changed it: the same on every device, so that none has to settle it. */
export function updatedByProvider(frontmatter: NoteFrontmatter, changedAt: string): string {
  const before = ownValue(frontmatter, "updated");
  return typeof before === "string" && before > changedAt ? before : changedAt;
}

/** Every word that a person adds changes when a note was last updated. */
function saysAll(
  { updated: _, ...projected }: CalendarFrontmatter,
  read: (key: string) => unknown,
  except: readonly string[] = [],
): boolean {
  return Object.entries(projected).every(([key, value]) => except.includes(key) || jsonEqual(read(key), value));
}

export function calendarRecordExpired({ start, end, allDay, timezone }: CalendarEventRecord, cutoff: number): boolean {
  return hasCalendarEventEnded(start, end, allDay, timezone, cutoff);
}

export function calendarNoteExpired(meta: IndexedEvent, cutoff: number): boolean {
  return (
    calendarEventKeyOfNote(meta) !== null &&
    hasCalendarEventEnded(meta.start, meta.end, meta.allDay, ownValue(meta.custom, "timezone"), cutoff)
  );
}
