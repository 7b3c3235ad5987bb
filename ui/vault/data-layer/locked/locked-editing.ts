import { recordFrom } from "../../../note/properties/plain-data";
import type { FrontmatterValue } from "../../../note/text/records";
import type { LockedNoteService } from "../../locked/locked-note-service";
import type { DataLayerInternals } from "../internals";
import { noteRecordOf, requireNote } from "../notes/note-store";
import type { LockedNoteOperations } from "../operations/locked";

type EditingOperations = Pick<LockedNoteOperations, "getForEditor" | "updateFromEditor" | "watchLockedForEditor">;

/** Lets editors work on opened locked notes as on any other. */
export function lockedEditing(data: DataLayerInternals, service: LockedNoteService): EditingOperations {
  /** What each editor has seen or written last. Its next save is refused when the note holds something else. */
  const seen = new Map<string, string>();
  return {
    async getForEditor(noteId) {
      if (!data.index.getNoteMeta(noteId)?.locked) return data.get(noteId);
      const { frontmatter, content, revision } = await service.read(noteId);
      seen.set(noteId, revision);
      return noteRecordOf(frontmatter, content, requireNote(data, noteId));
    },
    async updateFromEditor(noteId, fields, body) {
      if (!data.index.getNoteMeta(noteId)?.locked) return data.update(noteId, fields, body, "manual");
      const { revision } = await service.write(
        noteId,
        (current) => {
          const merged = Object.entries({ ...current.frontmatter, ...fields });
          const present = merged.filter((entry): entry is [string, FrontmatterValue] => entry[1] !== undefined);
          return { frontmatter: recordFrom(present), content: body ?? current.content };
        },
        { expectedRevision: seen.get(noteId) },
      );
      seen.set(noteId, revision);
    },
    watchLockedForEditor(noteId, listener) {
      let isRefreshing = false;
      let isStale = false;
      let isWatching = true;
      const refresh = async () => {
        isStale = true;
        if (isRefreshing) return;
        isRefreshing = true;
        try {
          while (isStale && isWatching) {
            isStale = false;
            if (!data.index.getNoteMeta(noteId)?.locked || data.getLockerStatus().state !== "unlocked") continue;
            const note = await service.read(noteId);
            if (!isWatching || note.revision === seen.get(noteId)) continue;
            seen.set(noteId, note.revision);
            listener({ content: note.content, frontmatter: note.frontmatter });
          }
        } catch {
          // Closed or damaged meanwhile: the editor keeps what it shows.
        } finally {
          isRefreshing = false;
        }
      };
      const stop = data.onVaultChange(({ changes, fullReset }) => {
        // That a note is gone, the editor hears as for any other.
        if (fullReset || changes.some(({ id, kind }) => id === noteId && kind !== "deleted")) void refresh();
      });
      return () => {
        isWatching = false;
        stop();
      };
    },
  };
}
