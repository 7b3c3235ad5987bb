/*
 * Brings the note of one event in line with a provider's record. `takeInEvent` asks the index
 * first: a missing note is made, unless the old one comes back from the trash, one that matches is
 * left alone, and others are updated. Creating and updating both can start over from there when
 * the disk turns out to differ from the index. Work on an existing note goes through
 * `inEventTurn`, which looks at index and file again once it has its turn.
 */
import type { CalendarEventRecord } from "../../../../shared/calendar/feed-records";
import { isMissingEntryError } from "../../../../shared/fs/errors";
import { joinPath } from "../../../../shared/fs/paths";
import type { CalendarFrontmatter } from "../../../records/calendar/event-frontmatter";
import {
  type CalendarEventProjection,
  calendarEventFolder,
  checkCalendarManagedBody,
  projectCalendarEventNote,
} from "../../../records/calendar/event-note";
import { withTypedLinesBelow } from "../../../records/calendar/managed-body";
import {
  assertManagedCalendarNote,
  CalendarReconcileConflict,
  calendarMetaMatchesProjection,
  calendarProjectionMatches,
  updatedByProvider,
} from "../../../records/calendar/reconciliation";
import { createIndexChangeBatch } from "../../index/change-batch";
import type { IndexChangeBatch } from "../../index/changes";
import { notePath } from "../../index/path-rules";
import type { NoteMeta } from "../../index/records";
import type { DataLayerInternals } from "../internals";
import { readNoteFile } from "../notes/note-files";
import { knownFolder } from "../notes/note-names";
import { CALENDAR_CHANGE_ORIGIN, type CalendarReconcileOutcome } from "../operations/calendar-events";
import type { NoteFields, NoteFileRead } from "../operations/notes";
import type { TextChange } from "../operations/texts";
import type { DeletedEvents } from "./deleted-events";

/** Makes the note of an event, or has it say what the provider says now. */
export async function takeInEvent(
  data: DataLayerInternals,
  record: CalendarEventRecord,
  batch: IndexChangeBatch,
  deleted: DeletedEvents,
): Promise<CalendarReconcileOutcome> {
  const projection = projectCalendarEventNote({ version: 1, record });
  const { noteId, eventKey, frontmatter } = projection;
  if (data.index.isDuplicateNoteId(noteId)) {
    throw new CalendarReconcileConflict("id-collision", "Several files say that they are the note of this event.");
  }
  let meta = data.index.getNoteMeta(noteId);
  if (!meta) {
    const clearTrash = await deleted.bringBack(noteId, eventKey);
    // `bringBack` may have restored the note, so the index is asked again.
    meta = data.index.getNoteMeta(noteId);
    if (!meta) {
      const outcome = await createEventNote(data, projection, record, batch, deleted);
      // Only after the new note exists: if creating it throws, the trash still has the old one.
      await clearTrash();
      return outcome;
    }
  }
  assertNotLocked(meta);
  // Decided from the index alone, without reading the file, which keeps repeated runs over
  // unchanged events cheap. An open editor may hold text that the index doesn't know, so then the
  // note is looked at after all.
  const isAsItWas = meta.calendarManagedBodyValid && calendarMetaMatchesProjection(meta, frontmatter);
  if (isAsItWas && !data._isOpenInEditor(noteId)) return "unchanged";
  return updateEventNote(data, meta, projection, record, batch, deleted);
}

async function createEventNote(
  data: DataLayerInternals,
  { noteId, frontmatter, body, markdown }: CalendarEventProjection,
  record: CalendarEventRecord,
  batch: IndexChangeBatch,
  deleted: DeletedEvents,
): Promise<CalendarReconcileOutcome> {
  const folder = knownFolder(data, calendarEventFolder);
  const filename = `${noteId}.md`;
  try {
    // The name follows from the event's id, so a file that is there already must make this fail
    // instead of being replaced.
    const options = { changeSet: batch, filename, failIfExists: true, madeFrom: markdown };
    await data.create("event", fieldsOf(frontmatter), body, folder, CALENDAR_CHANGE_ORIGIN, options);
    return "created";
  } catch (error) {
    const path = joinPath(folder, filename);
    const found = await data.fs.stat(path).catch(() => null);
    if (!found) throw error;
    // It may be the note itself, brought by somebody who told nobody.
    if (found.kind === "file") {
      // If the file proves to be the note, the second run finds it in the index and takes the way
      // of an update.
      await data.index.reindexVaultPath(data.fs, path, "modified", batch, { authoritative: true });
      if (data.index.getNoteMeta(noteId)) return takeInEvent(data, record, batch, deleted);
    }
    throw new CalendarReconcileConflict("path-collision", "Something else is where the note of this event belongs.");
  }
}

async function updateEventNote(
  data: DataLayerInternals,
  meta: NoteMeta,
  { noteId, eventKey, managedBody, frontmatter: { title } }: CalendarEventProjection,
  record: CalendarEventRecord,
  whole: IndexChangeBatch,
  deleted: DeletedEvents,
): Promise<CalendarReconcileOutcome> {
  // What moves references is committed once they have followed, and would tell of all the others each time.
  const batch = meta.title === title ? whole : createIndexChangeBatch(CALENDAR_CHANGE_ORIGIN);
  let isChanged = false;
  const change: TextChange = (body, frontmatter) => {
    assertManagedCalendarNote(frontmatter, noteId, eventKey);
    // Who gave the event another title has written nothing into its block.
    const isIntact = [frontmatter, { ...frontmatter, title }].some(
      (fields) => checkCalendarManagedBody(fields, withPlainBreaks(body)) === true,
    );
    // Only a block that fails the check under both titles, the note's and the provider's, takes
    // the detour by `withTypedLinesBelow`.
    const existingBody = isIntact ? body : withTypedLinesBelow(body, managedBody);
    const next = projectCalendarEventNote({ version: 1, record, existingBody });
    const hasSameBody = withPlainBreaks(next.body) === withPlainBreaks(body);
    isChanged = !hasSameBody || !calendarProjectionMatches(frontmatter, next.frontmatter);
    if (!isChanged) return null;
    const updated = updatedByProvider(frontmatter, record.changedAt);
    // A body that differs in line breaks alone is left out, so CRLF by itself never counts as a
    // change.
    return { fields: fieldsOf(next.frontmatter), updated, ...(!hasSameBody && { body: next.body }) };
  };
  const by = { origin: CALENDAR_CHANGE_ORIGIN, batch };
  const revise = () =>
    inEventTurn(data, noteId, eventKey, batch, (preloadedNote) =>
      data._reviseInTurn(noteId, change, { ...by, preloadedNote }),
    );
  // The file stays where it is, so the move below has the same path at both ends and changes only
  // the title.
  const path = notePath(meta);
  const rename = async () => {
    const isThere = await revise();
    data.index.links.refreshLinksForTitle(noteId, meta.title, title);
    return isThere;
  };
  // Links in the person's notes follow an event that is called something else now.
  const isThere = await (meta.title === title
    ? revise()
    : data._runReferenceMove(() => [{ from: path, to: path, title }], rename, { changeSet: batch }));
  // The note was gone from the index or the disk when its turn came. Starting over makes it anew,
  // or brings it back from the trash.
  if (!isThere) return takeInEvent(data, record, whole, deleted);
  if (isChanged) return "updated";
  // The index had the block down as invalid, but `change` found nothing to write. Correcting the
  // flag lets the next run stop at the quick check in `takeInEvent`. The patch isn't given the
  // batch, so the batch is marked by hand.
  if (!meta.calendarManagedBodyValid) {
    data.index.patchNoteMeta(noteId, { calendarManagedBodyValid: true });
    whole.indexChanged = true;
  }
  return "unchanged";
}

/**
 * Runs work in the turn of an event's note, once it is known to be that: with what was read of it, while no editor
 * saves. False when its file is gone.
 */
export function inEventTurn(
  data: DataLayerInternals,
  noteId: string,
  eventKey: string,
  batch: IndexChangeBatch,
  work: (read: { readonly meta: NoteMeta; readonly path: string; readonly note: NoteFileRead }) => Promise<void>,
): Promise<boolean> {
  const run = async () => {
    // Asked again inside the turn, since the note may have changed or gone while this waited.
    const meta = data.index.getNoteMeta(noteId);
    if (!meta) return false;
    assertNotLocked(meta);
    const path = notePath(meta);
    // Only a missing file counts as gone. Any other read error is thrown, so a disk that fails for
    // a moment doesn't have the note reported as deleted.
    const note = await readNoteFile(data.fs, path).catch((error) => {
      if (isMissingEntryError(error)) return null;
      throw error;
    });
    if (!note) {
      await data.index.reindexVaultPath(data.fs, path, "deleted", batch);
      return false;
    }
    assertManagedCalendarNote(note.frontmatter, noteId, eventKey);
    // Writing decoded text back would lose the bytes that weren't UTF-8.
    if (!note.isUtf8) throw new CalendarReconcileConflict("unmanaged-note", "The note is no UTF-8 text.");
    await work({ meta, path, note });
    return true;
  };
  return data._text(noteId).pause(() => data._lockedWrite(noteId, run));
}

/** Nobody can change what is sealed but the person. */
function assertNotLocked({ locked }: NoteMeta): void {
  if (locked) throw new CalendarReconcileConflict("unmanaged-note", "The note is locked.");
}

const fieldsOf = ({ attendees, ...fields }: CalendarFrontmatter): NoteFields => ({
  ...fields,
  attendees: [...attendees],
});

const withPlainBreaks = (text: string) => text.replaceAll("\r\n", "\n");
