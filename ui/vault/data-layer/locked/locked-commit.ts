import { hashOf } from "../../../../shared/json/digest";
import { prepareLinks } from "../../../note/links/link-destinations";
import { recordFrom } from "../../../note/properties/plain-data";
import { patchNoteFile } from "../../../note/text/note-file";
import { isLockedNoteHeader } from "../../../records/locked-notes/locked-note-file";
import { buildNoteMeta } from "../../index/build-records";
import { createIndexChangeBatch, recordNoteUpdate } from "../../index/change-batch";
import { notePath } from "../../index/path-rules";
import type { NoteMeta } from "../../index/records";
import type { DataLayerInternals } from "../internals";
import { parseNoteFile } from "../notes/note-files";
import { indexWrittenNote, requireNote, writeNote } from "../notes/note-store";
import { ifStill, untilReplaced } from "../writing/replacing";

/** Names changes of locked notes in the feed. */
export const LOCKED_NOTES_ORIGIN = "locked-notes";

/**
 * Writes the file of a locked note, or the plain text that takes its place, and makes the index know just that. The
 * caller has the note's turn.
 */
export async function commitLockedFile(
  data: DataLayerInternals,
  noteId: string,
  meta: NoteMeta,
  bytes: Uint8Array,
  replaced: string | Uint8Array,
): Promise<void> {
  const { frontmatter, inner, content } = parseNoteFile(bytes);
  if (meta.locked && !isLockedNoteHeader(frontmatter)) await data._foreseeAudience(noteId);
  const written = await writeNote(data, noteId, notePath(meta), bytes, {}, await ifStill(replaced));
  const after = buildNoteMeta(frontmatter, meta.filename, meta.subdir, written.lastModified, content, inner);
  const body = after.locked ? "" : content;
  await prepareLinks(body);
  const batch = createIndexChangeBatch(LOCKED_NOTES_ORIGIN);
  indexWrittenNote(data, batch, after, body, written);
  if (after.locked) batch.indexedDocuments.set(noteId, { kind: "delete", id: noteId });
  recordNoteUpdate(batch, meta, after, { bodyChanged: true });
  // The file of the index still holds the properties and links of a note that was just locked: that can't wait.
  await data.index.commitAndSaveIndexChanges(batch, { deferSave: meta.locked === true || !after.locked });
  if (after.locked) data.deps.onNoteDeleted?.(noteId);
  else data.deps.onNoteChanged?.(noteId, after.title, body);
}

/**
 * Gives a locked note whose file is damaged a text again, sealed, under the title that it has now. The damaged file goes into
 * the trash.
 */
export async function replaceDamagedFile(data: DataLayerInternals, noteId: string, text: string): Promise<void> {
  const { frontmatter, content } = parseNoteFile(new TextEncoder().encode(text));
  const { title } = requireNote(data, noteId);
  const whole = patchNoteFile(
    text,
    recordFrom([...Object.entries(frontmatter), ["id", noteId], ["title", title]]),
    content,
  );
  const bytes = new TextEncoder().encode(await data.sealNoteText(noteId, whole));
  await data._lockedWrite(noteId, async () => {
    const meta = requireNote(data, noteId);
    const path = notePath(meta);
    await untilReplaced(path, async () => {
      const damaged = await data.fs.read(path);
      await data.preserveSyncPreimage({
        path,
        bytes: damaged,
        source: "restore",
        reason: "damaged locked note",
        retention: "safety-trash",
        replacedBy: await hashOf(bytes),
      });
      await commitLockedFile(data, noteId, meta, bytes, damaged);
    });
  });
}
