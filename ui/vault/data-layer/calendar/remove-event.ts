import type { CalendarTombstoneChange } from "../../../../shared/calendar/feed-records";
import { calendarEventNoteId } from "../../../../shared/calendar/identity";
import { joinPath } from "../../../../shared/fs/paths";
import { cancelledCalendarNote, holdsOwnWords } from "../../../records/calendar/event-leftovers";
import { calendarEventFolder } from "../../../records/calendar/event-note";
import {
  CalendarReconcileConflict,
  calendarNoteExpired,
  updatedByProvider,
} from "../../../records/calendar/reconciliation";
import type { IndexChangeBatch } from "../../index/changes";
import type { DataLayerInternals } from "../internals";
import { knownFolder } from "../notes/note-names";
import { CALENDAR_CHANGE_ORIGIN, type CalendarReconcileOutcome } from "../operations/calendar-events";
import type { TextChange } from "../operations/texts";
import { inEventTurn } from "./take-in-event";

/** Moves the note of an event that is gone into the trash, unless a person wrote in it. */
export async function removeEvent(
  data: DataLayerInternals,
  change: CalendarTombstoneChange,
  batch: IndexChangeBatch,
  now: number,
): Promise<CalendarReconcileOutcome> {
  const noteId = calendarEventNoteId(change);
  if (!data.index.getNoteMeta(noteId)) {
    const path = joinPath(knownFolder(data, calendarEventFolder), `${noteId}.md`);
    if (!(await data.fs.stat(path))) return "missing";
    throw new CalendarReconcileConflict("path-collision", "Something else is where the note of this event was.");
  }
  let outcome: CalendarReconcileOutcome = "trashed";
  const isThere = await inEventTurn(data, noteId, change.eventKey, batch, async ({ meta, note, ...read }) => {
    const text = data._text(noteId);
    const body = text.isOpen ? text.join(note.content) : note.content;
    if (!holdsOwnWords(note.frontmatter, body)) {
      await data._deleteInTurn(noteId, CALENDAR_CHANGE_ORIGIN, batch);
      return;
    }
    outcome = "kept";
    // Nobody should go to a meeting that won't take place. One that did take place wasn't cancelled.
    if (isUnexplained(change) || calendarNoteExpired(meta, now)) return;
    const by = { origin: CALENDAR_CHANGE_ORIGIN, batch, preloadedNote: { meta, note, ...read } };
    const cancel: TextChange = (present, frontmatter) => {
      const revision = cancelledCalendarNote(frontmatter, present, change.feedVersion);
      return revision && { ...revision, updated: updatedByProvider(frontmatter, change.changedAt) };
    };
    await data._reviseInTurn(noteId, cancel, by);
  });
  return isThere ? outcome : "missing";
}

/** The service holds nothing of the event, as of those of a series that the person doesn't want to see. */
function isUnexplained({ changedAt }: CalendarTombstoneChange): boolean {
  return Date.parse(changedAt) === 0;
}
