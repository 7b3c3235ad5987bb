import { isMissingEntryError } from "../../../shared/fs/errors";
import { isMarkdownPath } from "../../../shared/fs/paths";
import { decodeUtf8 } from "../../note/text/decode-utf8";
import { parseFrontmatter } from "../../note/text/frontmatter-reader";
import type { IncomingRevision, RemoteApplyContext } from "../../records/sync/apply";
import type { ManifestEntry } from "../../records/sync/manifest";

/** The id in a note's header; null for files that are no notes, and for notes of other programs. */
export function noteIdIn(path: string, bytes: Uint8Array): string | null {
  const text = isMarkdownPath(path) ? decodeUtf8(bytes) : null;
  const id = text === null ? undefined : parseFrontmatter(text.replace(/^\ufeff/, "")).data["id"];
  return typeof id === "string" && id !== "" ? id : null;
}

/** Two notes, as their ids tell. Everything else may be one file. */
export function areOtherNotes(one: string | null, other: string | null): boolean {
  return one !== null && other !== null && one !== other;
}

/** Whether a file that was never sent is another note than the one that comes to its path. */
export async function isOtherNote(
  { vault }: Pick<RemoteApplyContext, "vault">,
  { noteId }: ManifestEntry,
  { path, bytes }: Pick<IncomingRevision, "path" | "bytes">,
): Promise<boolean> {
  if (bytes === null || !areOtherNotes(noteId, noteIdIn(path, bytes))) return false;
  // Nothing but its name tells what an empty file is, and two devices may each have given it an id.
  if (!isEmptyNote(bytes)) return true;
  try {
    return !isEmptyNote(await vault.fs.read(path));
  } catch (error) {
    if (isMissingEntryError(error)) return true;
    throw error;
  }
}

function isEmptyNote(bytes: Uint8Array): boolean {
  const text = decodeUtf8(bytes);
  return text !== null && parseFrontmatter(text.replace(/^\ufeff/, "")).content.trim() === "";
}
