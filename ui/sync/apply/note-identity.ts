import { isMarkdownPath } from "../../../shared/fs/paths";
import { decodeUtf8 } from "../../note/text/decode-utf8";
import { parseFrontmatter } from "../../note/text/frontmatter-reader";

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
