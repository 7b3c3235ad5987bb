import { recordFrom } from "../../../note/properties/plain-data";
import type { NoteFrontmatter } from "../../../note/text/records";
import { calendarUserFrontmatter } from "../../../records/calendar/event-frontmatter";
import { holdsOwnWords } from "../../../records/calendar/event-leftovers";
import { withManagedBlockOf, withoutManagedBlock } from "../../../records/calendar/managed-body";
import {
  assertManagedCalendarNote,
  CalendarReconcileConflict,
  calendarEventKeyOfNote,
} from "../../../records/calendar/reconciliation";
import { isLockedNoteHeader } from "../../../records/locked-notes/locked-note-file";
import type { NoteMeta } from "../../index/records";
import { listTrashedNotes } from "../history/trash-listing";
import { deleteTrashFile } from "../history/trash-names";
import type { DataLayerInternals } from "../internals";
import { parseNoteFile } from "../notes/note-files";
import { TRASH_FOLDER } from "../vault-files";

/** The notes of events that were deleted. Whichever comes back first, its event has one note, with a person's words. */
export class DeletedEvents {
  /** Looked up once for all events of a batch. */
  private trashed: ReturnType<typeof listTrashedNotes> | null = null;

  constructor(private readonly data: DataLayerInternals) {}

  /**
   * Brings back the note of an event that its calendar has again, if somebody had written in it. The answer is to be
   * called once the event has its note: then the trash has nothing left of it.
   */
  async bringBack(noteId: string, eventKey: string): Promise<() => Promise<void>> {
    const { fs } = this.data;
    this.trashed ??= listTrashedNotes(this.data);
    const file = (await this.trashed).get(noteId);
    const bytes = file && (await fs.read(`${TRASH_FOLDER}/${file.trashFilename}`).catch(() => null));
    if (!bytes) return async () => {};
    const { frontmatter, content } = parseNoteFile(bytes);
    // A sealed text opens only under its own id.
    if (isLockedNoteHeader(frontmatter)) throw new CalendarReconcileConflict("unmanaged-note", "The note is locked.");
    // One that somebody had made their own comes back as another note.
    if (!isNoteOf(frontmatter, noteId, eventKey)) return async () => {};
    if (!file.hasCompanions && !holdsOwnWords(frontmatter, content)) {
      return () => deleteTrashFile(fs, TRASH_FOLDER, file.trashFilename).catch(() => undefined);
    }
    await this.data.restoreTrashEntry({ kind: "note-trash", type: "event", ...file });
    return async () => {};
  }
}

/** Puts the words of a deleted event's note into the one that the event has by now. False where that isn't so. */
export async function joinDeletedEvent(data: DataLayerInternals, meta: NoteMeta, bytes: Uint8Array): Promise<boolean> {
  const eventKey = calendarEventKeyOfNote(meta);
  const deleted = parseNoteFile(bytes);
  if (eventKey === null || !isNoteOf(deleted.frontmatter, meta.id, eventKey)) return false;
  const words = withoutManagedBlock(deleted.content).trim();
  await data.reviseNote(meta.id, "restore", (body, frontmatter) => {
    const own = Object.entries(calendarUserFrontmatter(deleted.frontmatter));
    const fields = recordFrom(own.filter(([key]) => !Object.hasOwn(frontmatter, key)));
    if (body.includes(words)) return { fields };
    const isUntouched = withoutManagedBlock(body).trim() === "";
    return {
      fields,
      body: isUntouched ? withManagedBlockOf(deleted.content, body) : `${body.trimEnd()}\n\n${words}\n`,
    };
  });
  return true;
}

function isNoteOf(frontmatter: NoteFrontmatter, noteId: string, eventKey: string): boolean {
  try {
    assertManagedCalendarNote(frontmatter, noteId, eventKey);
    return true;
  } catch {
    return false;
  }
}
