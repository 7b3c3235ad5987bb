/*
 * Reads the note that an audited change is about, makes sure that it is the right one, and tells
 * whether its properties hold the old or the new values of a journal. A doubt about its path or
 * identity, or a failed read, ends in one error code, by which recovery knows that the change
 * can't be told.
 */
import { splitPath } from "../../../../shared/fs/paths";
import { jsonEqual } from "../../../../shared/json/values";
import type { NoteFrontmatter } from "../../../note/text/records";
import { PropertyAuditError } from "../../../records/audit/audit-error";
import type { AuditJournalChange, PropertyPresence } from "../../../records/audit/journal";
import { buildNoteMeta } from "../../index/build-records";
import { notePath } from "../../index/path-rules";
import type { NoteMeta } from "../../index/records";
import type { DataLayerInternals } from "../internals";
import { readNoteFile } from "../notes/note-files";
import type { NoteFileRead } from "../operations/notes";

/** A note whose properties are about to change, or were changing when the application ended. */
export interface AuditedNote {
  readonly meta: NoteMeta;
  readonly path: string;
  readonly file: NoteFileRead;
}

/** Reads a note by its id, at `recordedPath` when the index doesn't know it. The caller has the note's turn. */
export async function readAuditedNote(
  data: DataLayerInternals,
  noteId: string,
  recordedPath: string | null,
  { allowPrivate = false }: { readonly allowPrivate?: boolean } = {},
): Promise<AuditedNote> {
  const known = data.index.getNoteMeta(noteId);
  // With no recorded path, as in a new change, the index alone decides.
  if (known && recordedPath !== null && notePath(known) !== recordedPath) {
    ambiguous("The audited note path changed while recovery data was active.");
  }
  const path = known ? notePath(known) : recordedPath;
  if (path === null) {
    return ambiguous("The audited note is no longer indexed and its recovery path is unavailable.");
  }
  // The id in the file counts, not the path: another note may lie there by now.
  const isAudited = ({ id, private: isPrivate }: NoteFrontmatter) =>
    id === noteId && (allowPrivate || isPrivate !== true);
  // Any failure to read counts as ambiguous, with the cause kept.
  const file = await readNoteFile(data.backgroundFs, path).catch((error) =>
    ambiguous("The audited note cannot be read at its recorded recovery path.", error),
  );
  if (!isAudited(file.frontmatter)) ambiguous("The recorded recovery path no longer contains the audited note.");
  const { subdir, filename } = splitPath(path);
  const meta = known ?? buildNoteMeta(file.frontmatter, filename, subdir, file.lastModified, file.content, file.inner);
  // Lets later lookups by id find a note that the index didn't have.
  if (!known) data.index.upsertNoteMeta(meta);
  return { meta, path, file };
}

/** Where a note stands with a change: null when some of its properties say neither the old nor the new. */
export function positionOf(frontmatter: NoteFrontmatter, changes: readonly AuditJournalChange[]) {
  const holds = (state: "before" | "after") =>
    changes.every((change) => jsonEqual(presenceOf(frontmatter, change.property), change[state]));
  // One property new and another still old gives null. When both states hold, as with no changes
  // at all, the answer is "after".
  return holds("after") ? "after" : holds("before") ? "before" : null;
}

export function presenceOf(frontmatter: NoteFrontmatter, property: string): PropertyPresence {
  // Null is a value here; only a missing or undefined property is absent, and inherited names
  // don't count.
  const value = Object.hasOwn(frontmatter, property) ? frontmatter[property] : undefined;
  return value === undefined ? { present: false } : { present: true, value };
}

export function ambiguous(message: string, cause?: unknown): never {
  const error = new PropertyAuditError("property-audit-recovery-ambiguous", message);
  if (cause !== undefined) error.cause = cause;
  throw error;
}
