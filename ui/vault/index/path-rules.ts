import { isHiddenVaultPath, isMarkdownPath, joinPath, withoutMarkdownEnding } from "../../../shared/fs/paths";
import { isCrSwapFile, isTempFile } from "../../../shared/fs/temp-names";
import { sidecarKindOf } from "../fs/classification";
import type { FileKey, NoteMeta } from "./records";

/** Where the index is kept between two runs. */
export const INDEX_FILE = ".quimbel/index.json";

/** Whether a file becomes a note or a bare file. A person's own file may have any name their system allows. */
export function isNotePath(path: string): boolean {
  return isMarkdownPath(path) && !isHiddenVaultPath(path);
}

/** Whether a file becomes an asset: all that people can link to, but no note and no companion of one. */
export function isAssetPath(path: string): boolean {
  return (
    path !== "" && !isMarkdownPath(path) && !isHiddenVaultPath(path) && !isTemporaryPath(path) && !sidecarKindOf(path)
  );
}

/** Whether a file is on its way to another name. Events of such files say nothing about the vault. */
export function isTemporaryPath(path: string): boolean {
  return isTempFile(path) || isCrSwapFile(path);
}

/** Watchers that can't tell what changed report the vault's root. */
export function isRootEventPath(path: string, vaultRoot = ""): boolean {
  return path === "" || path === "." || path === "/" || path === vaultRoot;
}

/**
 * The form in which the index keeps a path from the storage: one for each entry, in whichever Unicode form it is
 * stored. Blanks stay, as a file's name may begin with one.
 */
export function canonicalPath(path: string): string {
  const plain = /^\/|\/\//.test(path) ? path.replace(/^\/+/, "").replace(/\/{2,}/g, "/") : path;
  // Normalising is slow, and most paths need none.
  return /^[\0-\x7f]*$/.test(plain) ? plain : plain.normalize("NFC");
}

/** The vault path of an index record. */
export function notePath(meta: Pick<NoteMeta, "subdir" | "filename">): string {
  return joinPath(meta.subdir, meta.filename);
}

const WITHOUT_ID = "bare:";

/** The key of a Markdown file that has no id. */
export function fileKeyOf(path: string): FileKey {
  return WITHOUT_ID + canonicalPath(path);
}

/** The path in the key of a file without an id; null for the id of a note. */
export function pathOfFileKey(key: FileKey): string | null {
  return key.startsWith(WITHOUT_ID) ? key.slice(WITHOUT_ID.length) : null;
}

/** Whether a header's id can be a note's. One that reads like another file's key would have that file changed. */
export function isNoteId(id: unknown): id is string {
  return typeof id === "string" && id !== "" && pathOfFileKey(id) === null;
}

/** The file name without its Markdown ending. */
export function baseNameOf(filename: string): string {
  return withoutMarkdownEnding(filename);
}
