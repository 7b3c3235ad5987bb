import { compareText, isPlainObject } from "../../../shared/json/values";
import { parseFrontmatter } from "../../note/text/frontmatter-reader";
import { checkInkRecord } from "./check-record";
import {
  INK_ATTACHMENT_SUFFIXES,
  INK_SIDECAR_SUFFIX,
  INK_TRASH_FOLDER,
  INK_TRASH_OWNER_MAX_BYTES,
  INK_TRASH_OWNER_MAX_TEXT,
  NOTE_TRASH_FOLDER,
} from "./constants";
import { InkFileOperationError } from "./errors";
import { isInkOperationId } from "./lifecycle";
import { type InkPair, inkSidecarPaths } from "./note-paths";
import { readInkJson } from "./read-json";

export type InkAttachmentSuffix = (typeof INK_ATTACHMENT_SUFFIXES)[number];

/** Tells whose files a folder in the trash holds, and where they were. */
export interface InkTrashOwner {
  readonly version: 1;
  /** The operation that trashed the note, which is also the folder's name. */
  readonly operationId: string;
  readonly noteId: string;
  readonly original: InkPair;
  readonly title: string;
  readonly deletedAt: number;
  /** The companions of the note that lie in the folder too, in order. */
  readonly attachments: readonly InkAttachmentSuffix[];
}

const KEYS = ["version", "operationId", "noteId", "original", "title", "deletedAt", "attachments"];
const MAX_LEGACY_PATH_LENGTH = 8192;

/** Whether a note's id can be that of an ink note. Other programs make ids that are no names: "a/b", "zk:2024". */
export function isInkNoteId(value: unknown): value is string {
  return typeof value === "string" && value !== "" && value.length <= INK_TRASH_OWNER_MAX_TEXT;
}

export function inkTrashBundlePaths(operationId: string): InkPair & { readonly ownerPath: string } {
  if (!isInkOperationId(operationId)) throw new InkFileOperationError("invalid-input");
  const folder = `${INK_TRASH_FOLDER}/${operationId}`;
  return {
    wrapperPath: `${folder}/wrapper.md`,
    sidecarPath: `${folder}/wrapper${INK_SIDECAR_SUFFIX}`,
    ownerPath: `${folder}/owner.json`,
  };
}

/** The operation whose trashed wrapper a vault path names, or null. */
export function parseInkTrashBundlePath(path: string): string | null {
  const operationId = path.slice(INK_TRASH_FOLDER.length + 1).split("/")[0];
  return isInkOperationId(operationId) && inkTrashBundlePaths(operationId).wrapperPath === path ? operationId : null;
}

/** Describes a note that is being trashed; `wrapper` is the text of its Markdown file. */
export function createInkTrashOwner(
  note: Pick<InkTrashOwner, "operationId" | "noteId" | "original" | "deletedAt" | "attachments"> & {
    readonly wrapper: string;
  },
): InkTrashOwner {
  const { title } = parseFrontmatter(note.wrapper).data;
  const owner: InkTrashOwner = {
    version: 1,
    operationId: note.operationId,
    noteId: note.noteId,
    original: { wrapperPath: note.original.wrapperPath, sidecarPath: note.original.sidecarPath },
    // An endless title must not keep a note out of the trash.
    title: typeof title === "string" ? title.slice(0, INK_TRASH_OWNER_MAX_TEXT) : "",
    deletedAt: note.deletedAt,
    attachments: [...note.attachments].sort(compareText),
  };
  if (!isTrashOwner(owner, note.operationId)) throw new InkFileOperationError("invalid-input");
  return owner;
}

/** The bytes of an owner record, whose members are written in one order so that equal records have equal files. */
export function encodeInkTrashOwner(owner: InkTrashOwner): Uint8Array<ArrayBuffer> {
  const { version, operationId, noteId, original, title, deletedAt, attachments } = owner;
  const { wrapperPath, sidecarPath } = original;
  const record = {
    version,
    operationId,
    noteId,
    original: { wrapperPath, sidecarPath },
    title,
    deletedAt,
    attachments,
  };
  const bytes = new TextEncoder().encode(JSON.stringify(record));
  if (bytes.length > INK_TRASH_OWNER_MAX_BYTES) throw new InkFileOperationError("invalid-input");
  return bytes;
}

/** Reads the owner record in the folder of an operation. Throws for one that can't be trusted. */
export function parseInkTrashOwner(bytes: Uint8Array, operationId: string): InkTrashOwner {
  try {
    const owner = readInkJson(bytes, { maxStringLength: INK_TRASH_OWNER_MAX_TEXT });
    if (bytes.length <= INK_TRASH_OWNER_MAX_BYTES && isTrashOwner(owner, operationId)) return owner;
  } catch {
    // Whatever is wrong with the file, its reader learns the same.
  }
  throw new InkFileOperationError("operation-conflict");
}

function isTrashOwner(value: unknown, operationId: string): value is InkTrashOwner {
  const { version, noteId, original, title, deletedAt, attachments, ...rest } = checkInkRecord(value, KEYS);
  checkInkRecord(original, ["wrapperPath", "sidecarPath"]);
  return (
    version === 1 &&
    isInkOperationId(operationId) &&
    rest["operationId"] === operationId &&
    isInkNoteId(noteId) &&
    isOrdinaryPair(original as InkPair) &&
    typeof title === "string" &&
    title.length <= INK_TRASH_OWNER_MAX_TEXT &&
    Number.isSafeInteger(deletedAt) &&
    (deletedAt as number) >= 0 &&
    !Number.isNaN(new Date(deletedAt as number).getTime()) &&
    Array.isArray(attachments) &&
    attachments.every((suffix) => INK_ATTACHMENT_SUFFIXES.includes(suffix)) &&
    new Set(attachments).size === attachments.length
  );
}

/** Refuses an operation whose files would begin or end where those of an ink note can't lie. */
export function checkInkPairLocations(
  kind: "move" | "trash" | "restore",
  noteId: string,
  source: InkPair,
  destination: InkPair,
): void {
  const isSound =
    isInkNoteId(noteId) &&
    (kind === "restore" ? isTrashedPair(noteId, source) : isOrdinaryPair(source)) &&
    (kind === "trash" ? isTrashedPair(noteId, destination) : isOrdinaryPair(destination));
  if (!isSound) throw new InkFileOperationError("invalid-input");
}

function isOrdinaryPair(pair: InkPair): boolean {
  const { wrapperPath, sidecarPath } = isPlainObject(pair) ? pair : {};
  return (
    typeof wrapperPath === "string" &&
    typeof sidecarPath === "string" &&
    inkSidecarPaths({ type: "ink", subdir: "", filename: wrapperPath, inkFile: sidecarPath }) !== null
  );
}

function isTrashedPair(noteId: string, { wrapperPath, sidecarPath }: InkPair): boolean {
  const operationId = parseInkTrashBundlePath(wrapperPath);
  if (operationId !== null) return sidecarPath === inkTrashBundlePaths(operationId).sidecarPath;
  // Earlier versions put both files straight into the trash.
  const prefix = `${NOTE_TRASH_FOLDER}/${noteId}__`;
  return (
    wrapperPath.startsWith(prefix) &&
    wrapperPath.endsWith(".md") &&
    wrapperPath.length <= MAX_LEGACY_PATH_LENGTH &&
    !/[/\\\u0000-\u001f\u007f]/.test(wrapperPath.slice(NOTE_TRASH_FOLDER.length + 1)) &&
    sidecarPath === wrapperPath.replace(/\.md$/, INK_SIDECAR_SUFFIX)
  );
}
