import { splitPath } from "../../../shared/fs/paths";
import { hashOf } from "../../../shared/json/digest";
import { readProperties } from "../../note/properties/read-properties";
import { decodeNoteText } from "../../note/text/decode-utf8";
import type { NoteFrontmatter } from "../../note/text/records";
import { isLockedNoteHeader } from "../../records/locked-notes/locked-note-file";
import { buildBareFileMeta, buildNoteMeta } from "./build-records";
import { withOwnTexts } from "./own-texts";
import { isNoteId } from "./path-rules";
import type { NoteMeta, SourceFingerprintRecord } from "./records";

/** A Markdown file as the index reads it. */
export interface NoteSource {
  readonly fingerprint: SourceFingerprintRecord & { readonly hash: string };
  /** Null when the text has no header. */
  readonly frontmatter: NoteFrontmatter | null;
  /** What is read from within its properties. */
  readonly inner: NoteFrontmatter;
  /** Empty for a locked note, whose text is sealed. */
  readonly body: string;
}

export async function readNoteSource(
  bytes: Uint8Array,
  file: { readonly size: number; readonly modifiedAt: number; readonly hash?: string },
): Promise<NoteSource> {
  const { size, modifiedAt, hash = await hashOf(bytes) } = file;
  return noteSourceOf(bytes, { size, modifiedAt, hash });
}

export function noteSourceOf(bytes: Uint8Array, fingerprint: NoteSource["fingerprint"]): NoteSource {
  const text = decodeNoteText(bytes);
  const { own, inner, content } = readProperties(text);
  if (content === text) return { fingerprint, frontmatter: null, inner, body: text };
  return { fingerprint, frontmatter: own, inner, body: isLockedNoteHeader(own) ? "" : content };
}

/**
 * The note that a file holds, or the bare file it is when its header has no id or no title. A title that is no text,
 * such as one for each language, is another program's: the file's name stands in for it.
 */
export function recordOfSource(path: string, source: NoteSource): { note: NoteMeta } | { bare: NoteMeta } {
  const { subdir, filename } = splitPath(path);
  const { frontmatter, inner, body, fingerprint } = source;
  const about = [filename, subdir, fingerprint.modifiedAt, body, inner] as const;
  return frontmatter && isNoteId(frontmatter["id"]) && Object.hasOwn(frontmatter, "title")
    ? { note: withOwnTexts(buildNoteMeta(frontmatter, ...about)) }
    : { bare: withOwnTexts(buildBareFileMeta(frontmatter, ...about)) };
}
