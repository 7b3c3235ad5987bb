import { isHiddenVaultPath, isMarkdownPath, joinPath, withoutMarkdownEnding } from "../../../shared/fs/paths";
import { isCrSwapFile, isTempFile } from "../../../shared/fs/temp-names";
import { sidecarKindOf } from "../fs/classification";
import type { BareFileMeta, NoteMeta } from "./records";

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
export function notePath(meta: Pick<NoteMeta | BareFileMeta, "subdir" | "filename">): string {
  return joinPath(meta.subdir, meta.filename);
}

const BARE_ID = "bare:";

/** Names a Markdown file that has no id in lists and search results, where notes are named by theirs. */
export function bareFileId(path: string): string {
  return BARE_ID + path;
}

/** The path in such a name, null for the id of a note. */
export function pathOfBareFileId(id: string): string | null {
  return id.startsWith(BARE_ID) ? id.slice(BARE_ID.length) : null;
}

/** The file name without its Markdown ending. */
export function baseNameOf(filename: string): string {
  return withoutMarkdownEnding(filename);
}
