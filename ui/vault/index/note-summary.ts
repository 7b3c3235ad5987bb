import type { StoredNoteLinks } from "../../note/links/records";
import { storedLinksOf } from "../../note/links/stored-links";
import { type NoteSource, noteSourceOf, recordOfSource } from "./note-source";
import type { NoteMeta } from "./records";

/** All that a scan keeps of a Markdown file. It is plain JSON: on the desktop, the host's threads make it. */
export interface NoteSummary {
  readonly fingerprint: NoteSource["fingerprint"];
  readonly record: { readonly note: NoteMeta } | { readonly bare: NoteMeta };
  readonly links: StoredNoteLinks;
}

export function summarizeNote(
  path: string,
  bytes: Uint8Array,
  { size, modifiedAt, hash }: NoteSource["fingerprint"],
): NoteSummary {
  const fingerprint = { size, modifiedAt, hash };
  const source = noteSourceOf(bytes, fingerprint);
  return { fingerprint, record: recordOfSource(path, source), links: storedLinksOf(source.body) };
}
