import { fileNameOf } from "../../../shared/fs/paths";
import { isNamedAfterTitle } from "../../note/text/note-filename";
import { isNoteId } from "../../vault/index/path-rules";
import type { AssetMeta, FileKey, NoteMeta } from "../../vault/index/records";

/** A thing of the vault as drags, menus and moves name it. */
export type PanelItemRef =
  | { readonly kind: "note"; readonly id: string }
  | { readonly kind: "file"; readonly path: string }
  | { readonly kind: "folder"; readonly path: string };

interface FileFields {
  /** "meta:" and a note's id, "bare:" or "raw:" and a path. It names the file in the selection. */
  readonly key: string;
  /** What the row shows. */
  readonly name: string;
  /** The file's vault path. */
  readonly path: string;
}

export interface NoteItem extends FileFields {
  readonly kind: "note";
  readonly meta: NoteMeta;
}

/** A Markdown file without an id. It gets one when it is first opened. */
export interface BareItem extends FileFields {
  readonly kind: "bare";
  readonly meta: NoteMeta;
}

export interface AssetItem extends FileFields {
  readonly kind: "asset";
  readonly meta: AssetMeta;
  /** Why it can't be read. It may be a note, too. */
  readonly unreadable?: string;
}

export type MarkdownItem = NoteItem | BareItem;
export type FileItem = MarkdownItem | AssetItem;

export interface FolderItem {
  readonly kind: "folder";
  /** "folder:" and the path. */
  readonly key: string;
  readonly name: string;
  /** Empty for the vault's root. */
  readonly path: string;
  readonly folders: readonly FolderItem[];
  readonly files: readonly FileItem[];
  /** Why nobody can tell what lies in it. */
  readonly unreadable?: string;
}

export type PanelItem = FolderItem | FileItem;

/** Whether a note's title isn't that of its file, as after another program renamed it. */
export function hasOtherFileName({ kind, meta }: FileItem): boolean {
  return kind === "note" && !isNamedAfterTitle(meta.filename, meta.title);
}

/** A new name without an ending keeps the old one: a text must not become a file that nothing opens. */
export function withEnding(name: string, { kind, path }: Pick<FileItem, "kind" | "path">): string {
  const [ending = ""] = /\.[^.]+$/.exec(fileNameOf(path)) ?? [];
  // A date or a version ends with a number, as in "Bill 03.12.2026".
  const isNumber = /\.\d+$/.test(name) && !/^\.\d+$/.test(ending);
  const hasEnding = kind === "bare" ? /\.(md|markdown)$/i.test(name) : /\.[^.\s]+$/.test(name) && !isNumber;
  return hasEnding ? name : name + ending;
}

export const folderKey = (path: string) => `folder:${path}`;

/** The key of a file under another name. A note keeps its own. */
export const renamedKey = (key: string, name: string) =>
  key.startsWith("meta:") ? key : `${/^\w+:(?:.*\/)?/s.exec(key)}${name}`;

export function refOf(item: PanelItem): PanelItemRef {
  if (item.kind === "note") return { kind: "note", id: item.meta.id };
  return { kind: item.kind === "folder" ? "folder" : "file", path: item.path };
}

/** The key by which the selection names a Markdown file. */
export function selectKeyOf(file: FileKey): string {
  return isNoteId(file) ? `meta:${file}` : file;
}

/** The item that a key of the selection names. */
export function itemRefFromSelectKey(key: string): PanelItemRef | null {
  const [, kind, name] = /^(meta|bare|raw):(.+)$/s.exec(key) ?? [];
  if (!kind || !name) return null;
  return kind === "meta" ? { kind: "note", id: name } : { kind: "file", path: name };
}

/** How the data layer's moves of several things name one of them. */
export function moveKeyOf(ref: PanelItemRef): string {
  if (ref.kind === "note") return ref.id;
  return ref.kind === "folder" ? folderKey(ref.path) : `raw:${ref.path}`;
}
