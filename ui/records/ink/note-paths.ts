import { sha256Hex } from "../../../shared/json/digest";
import { isInkIdentity } from "./check-record";
import { INK_SIDECAR_SUFFIX } from "./constants";

/** The two files of an ink note: the Markdown note that people link to, and the handwriting. */
export interface InkPair {
  readonly wrapperPath: string;
  readonly sidecarPath: string;
}

/** What the index knows of a note that may be an ink note. */
export interface InkNoteLocation {
  readonly type: string;
  readonly subdir: string;
  readonly filename: string;
  /** Where the handwriting lies when it isn't beside the note. */
  readonly inkFile?: unknown;
}

const MARKDOWN = /\.(?:md|markdown)$/;

/** Where the files of an ink note lie, or null for any other note. */
export function inkSidecarPaths(note: InkNoteLocation): InkPair | null {
  if (note.type !== "ink") return null;
  const wrapperPath = note.subdir === "" ? note.filename : `${note.subdir}/${note.filename}`;
  if (!isVaultPath(wrapperPath) || !MARKDOWN.test(wrapperPath)) return null;
  const sidecarPath = note.inkFile === undefined ? wrapperPath.replace(MARKDOWN, INK_SIDECAR_SUFFIX) : note.inkFile;
  return isInkSidecarPath(sidecarPath) ? { wrapperPath, sidecarPath } : null;
}

export function isInkSidecarPath(path: unknown): path is string {
  // A name that is all ending belongs to no note.
  return isVaultPath(path) && path.endsWith(INK_SIDECAR_SUFFIX) && !`/${path}`.endsWith(`/${INK_SIDECAR_SUFFIX}`);
}

/** Any name that some system allows: people's own folders need not suit every device. */
function isVaultPath(path: unknown): path is string {
  return (
    typeof path === "string" &&
    !/[\\\0]/.test(path) &&
    path === path.normalize("NFC") &&
    path.split("/").every((name) => name !== "" && name !== "." && name !== "..")
  );
}

/** The id of a note's sheet: the note's own, unless it is one that no sheet can have, as other programs make them. */
export function inkSheetId(noteId: string): string {
  return isInkIdentity(noteId) ? noteId : `id-${sha256Hex(noteId)}`;
}
