import type { CalendarReconcileOperation } from "../../../../shared/calendar/operations";
import type { CalendarError } from "../../../../shared/calendar/service-records";
import type { CalendarOperationIdentity } from "../../../records/calendar/reconciliation";

/** Who changes the notes of outside events, as History and listeners are told. */
export const CALENDAR_CHANGE_ORIGIN = "calendar";

/** "conflict" leaves alone what is no note of this event any more; "kept" is the note of a gone event that holds words. */
export type CalendarReconcileOutcome =
  "created" | "updated" | "unchanged" | "trashed" | "kept" | "missing" | "conflict" | "failed";

export interface CalendarReconcileEntry extends CalendarOperationIdentity {
  readonly version: 1;
  readonly outcome: CalendarReconcileOutcome;
  readonly error: CalendarError | null;
}

export interface CalendarReconcileResult {
  readonly version: 1;
  /** All operations are done for good. Otherwise the last entry failed, and what comes after it has none. */
  readonly checkpointSafe: boolean;
  readonly results: readonly CalendarReconcileEntry[];
}

/** The notes of events from outside calendars. What a person writes in them stays, whatever becomes of the event. */
export interface CalendarEventOperations {
  /** Brings notes in line with what the calendar service says: at most 100 operations, all valid or none. */
  reconcileCalendarEvents(
    operations: readonly CalendarReconcileOperation[],
    options?: { readonly signal?: AbortSignal },
  ): Promise<CalendarReconcileResult>;
  /** Moves the notes of events that are long over into the trash, but for those with words of the person. */
  purgeExpiredCalendarEvents(now?: number): Promise<{ readonly events: number }>;
  /** How long notes stay after their event's end. Until this is given, none goes by itself. */
  setCalendarEventRetentionDays(days: number): void;
  /** The event that a note shows; null for notes that the calendar service doesn't manage. */
  getCalendarEventKey(noteId: string): string | null;
}
