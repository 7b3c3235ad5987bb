import { ACCOUNT_LIMITS } from "../../../shared/account/limits";
import { isMissingEntryError } from "../../../shared/fs/errors";
import { isHiddenVaultPath, isMarkdownPath } from "../../../shared/fs/paths";
import type { IVaultFs } from "../../../shared/fs/types";
import { jsonEqual } from "../../../shared/json/values";
import { decodeNoteText, decodeUtf8 } from "../../note/text/decode-utf8";
import { parseFrontmatter } from "../../note/text/frontmatter-reader";
import { withoutUnlinedKeys } from "../../note/text/note-file";
import { hasLinesOf } from "../../note/text/reconcile-text";
import { areMostlyAlike, tellingLines } from "../../note/text/telling-lines";
import { TYPES_WITH_OWN_FILES } from "../../records/files/companions";
import type { AgreedBefore, IncomingRevision, RemoteApplyContext, RevisionAncestor } from "../../records/sync/apply";
import type { ManifestEntry } from "../../records/sync/manifest";
import { type SyncedFileKind, syncedFileKind } from "../../records/sync/path-kinds";
import { readOrNull } from "../../vault/data-layer/writing/vault-documents";
import { isPrivateHeader } from "../../vault/fs/admission";

/** The id in a note's header; null for files that are no notes, and for notes of other programs. */
export function noteIdIn(path: string, bytes: Uint8Array): string | null {
  return identityIn(path, bytes).noteId;
}

/** The same, and whether the header says that nobody else may see the note. */
export function identityIn(
  path: string,
  bytes: Uint8Array,
): { readonly noteId: string | null; readonly isHidden: boolean } {
  if (!isMarkdownPath(path)) return { noteId: null, isHidden: false };
  // Notes of older programs may be in another encoding.
  const { data } = parseFrontmatter(decodeNoteText(bytes));
  const { id } = data;
  return { noteId: typeof id === "string" && id !== "" ? id : null, isHidden: isPrivateHeader(data) };
}

/** Two notes, as their ids tell. Everything else may be one file. */
export function areOtherNotes(one: string | null, other: string | null): boolean {
  return one !== null && other !== null && one !== other;
}

/** Whether a note lies at a path, or a file that may be it. A folder that has taken its name never is. */
export async function isNoteAt(
  fs: Pick<IVaultFs, "read" | "stat">,
  path: string,
  noteId: string | null,
): Promise<boolean> {
  if (noteId === null || !isMarkdownPath(path)) return (await fs.stat(path))?.kind === "file";
  const bytes = await readOrNull(fs, path);
  return bytes !== null && !areOtherNotes(noteIdIn(path, bytes), noteId);
}

/** The same, if its id has to be there: whatever another program has put in its place may have none yet. */
export async function hasNoteAt(fs: Pick<IVaultFs, "read">, path: string, noteId: string | null): Promise<boolean> {
  const bytes = noteId === null ? null : await readOrNull(fs, path);
  return bytes !== null && noteIdIn(path, bytes) === noteId;
}

/**
 * Whether two texts are one note, but for what the application adds to notes of other programs: an id, a title and dates.
 * Whoever has either lacks no word of the other.
 */
export function isSameButForIdentity(path: string, one: Uint8Array, other: Uint8Array): boolean {
  const [a, b] = isMarkdownPath(path) ? [partsOf(one), partsOf(other)] : [null, null];
  if (!a || !b || a.body !== b.body || a.header !== b.header) return false;
  return a.title === b.title || a.title === "" || b.title === "";
}

function partsOf(bytes: Uint8Array) {
  const text = decodeUtf8(bytes)?.replace(/^\ufeff/, "");
  if (text === undefined) return null;
  const { data, content: body } = parseFrontmatter(text);
  const plain = withoutUnlinedKeys(text, ["id", "title", "created", "updated"]);
  const lines = plain.slice(0, plain.length - body.length).split(/\r?\n/);
  const header = lines.filter((line) => line.trim() !== "" && !/^(?:---\s*$|(?:id|title|created|updated):)/.test(line));
  return { body, header: header.join("\n"), title: data["title"] ?? "" };
}

/** Whether a file that was never sent is another one than the one that comes to its path. */
export async function isOtherFile(
  context: RemoteApplyContext,
  entry: ManifestEntry,
  revision: IncomingRevision,
): Promise<boolean> {
  const { path, bytes, meta } = revision;
  if (bytes === null || entry.contentHash === meta.contentHash) return false;
  // Somebody else had deleted it, and it is back as it was.
  if (entry.conflict?.baseHash === meta.contentHash) return false;
  // What people put on two canvases lies beside them. In a shared folder that comes later, and finds its own.
  const isApart = context.addressing === "by-file" && hasOwnFiles(bytes);
  if (isApart && areOtherNotes(entry.noteId, noteIdIn(path, bytes))) return true;
  const here = await readOrNull(context.vault.fs, entry.path!);
  if (here && isSameButForIdentity(path, here, bytes)) return false;
  if (await isOtherNote(context, entry, revision)) return true;
  if (entry.noteId !== null && entry.noteId === noteIdIn(path, bytes)) return false;
  // No word of what isn't for others may get among theirs.
  if (entry.isOwn) return true;
  if (isHiddenVaultPath(path) || !STANDS_ALONE.has(syncedFileKind(path))) return false;
  const before = sinceDeletion(await context.lineageOf(revision));
  if (before.some(({ contentHash }) => contentHash === entry.contentHash)) return false;
  return here === null || syncedFileKind(path) === "opaque" || !isVersionOf(here, bytes);
}

/**
 * Whether another device has put a new file in the place from which this one has moved a note. Without an id, it goes under
 * the note's number there.
 */
export async function isSuccessor(
  { vault }: Pick<RemoteApplyContext, "vault">,
  { path: here, noteId, conflict }: ManifestEntry,
  { path, bytes }: IncomingRevision,
): Promise<boolean> {
  if (here === null || here === path || noteId === null || conflict || noteIdIn(path, bytes!) !== null) return false;
  const moved = await readOrNull(vault.fs, here);
  return moved !== null && noteIdIn(here, moved) === noteId && !isVersionOf(moved, bytes!);
}

/** Whether a revision goes on with an earlier one of the file, which wasn't deleted in between. */
export async function goesOnFrom(
  { lineageOf }: Pick<RemoteApplyContext, "lineageOf">,
  revision: IncomingRevision,
  last: string | null,
): Promise<boolean> {
  if (last === null || revision.parentRevId === last) return last !== null;
  return sinceDeletion(await lineageOf(revision)).some(({ revId }) => revId === last);
}

/** The revisions of the present file, the latest first. What was deleted before it at its path was another one. */
export function sinceDeletion(lineage: readonly RevisionAncestor[]): readonly RevisionAncestor[] {
  const deletion = lineage.findIndex(({ contentHash }) => contentHash === null);
  return deletion < 0 ? lineage : lineage.slice(0, deletion);
}

/**
 * Whether the present file came into the vault out of a shared folder: then its first revision names what it replaced, as
 * all later ones do. Of very many, the server has forgotten the first.
 */
export function cameFromShare(lineage: readonly RevisionAncestor[]): boolean {
  const versions = sinceDeletion(lineage);
  const isCutShort = versions.length === lineage.length && lineage.length >= ACCOUNT_LIMITS.maxLineageAncestors - 1;
  return !isCutShort && versions.at(-1)?.after !== undefined;
}

/** Whether a shared folder had the file at this path, and what the vault brings is that, or a version before or after it. */
export function wasSharedAt(path: string, agreed: AgreedBefore | null | undefined): boolean {
  return agreed != null && agreed.theirs !== "unknown" && agreed.place === path && !agreed.isGone;
}

/** Whether a file has left a shared folder with this revision: only then the first one in the vault names what it replaces. */
export function isFromShare({ meta }: Pick<IncomingRevision, "meta">, lineage: readonly RevisionAncestor[]): boolean {
  return meta.after !== undefined && sinceDeletion(lineage).length === 0;
}

/** Kinds of files that can have any name. Others belong to the note beside them. */
const STANDS_ALONE: ReadonlySet<SyncedFileKind> = new Set(["note", "text", "opaque"]);

/** Whether two texts are so much alike that one was made from the other. Of an empty one, nothing but its name tells. */
export function isVersionOf(one: Uint8Array, other: Uint8Array): boolean {
  const [lines, others] = [linesIn(one), linesIn(other)];
  return lines !== null && others !== null && areMostlyAlike(lines, others);
}

/** Which part of a text's lines another one still has, from 0 to 1. Of an empty text, none are left. */
export function partLeftIn(text: Uint8Array, before: Uint8Array): number {
  const [known, lines] = [new Set(linesIn(text)), linesIn(before) ?? []];
  return lines.filter((line) => known.has(line)).length / Math.max(1, lines.length);
}

/**
 * Whether a note still has all that a version of it said, apart from the time of its last change. Then both sides may as well
 * have begun with that: whoever joins them takes out nothing that only this device has.
 */
export function hasAllOf({ path, bytes }: Pick<IncomingRevision, "path" | "bytes">, version: Uint8Array): boolean {
  const [text, other] = [bytes && decodeUtf8(bytes), decodeUtf8(version)];
  if (!isMarkdownPath(path) || text == null || other === null) return false;
  const [now, before] = [text, other].map((one) => parseFrontmatter(one.replace(/^\ufeff/, ""))) as [Parsed, Parsed];
  const hasValue = ([name, value]: [string, unknown]) => name === "updated" || jsonEqual(now.data[name], value);
  return hasLinesOf(now.content, before.content) && Object.entries(before.data).every(hasValue);
}

/** Whether a note has taken in all that a version of it changed in an earlier one. */
export function hasTakenIn(
  { path, bytes }: Pick<IncomingRevision, "path" | "bytes">,
  version: Uint8Array,
  earlier: Uint8Array,
): boolean {
  const texts = [bytes, version, earlier].map((one) => one && decodeUtf8(one));
  if (!isMarkdownPath(path) || texts.includes(null)) return false;
  const notes = texts.map((text) => parseFrontmatter(text!.replace(/^\ufeff/, "")));
  const [now, next, last] = notes as [Parsed, Parsed, Parsed];
  const isSame = (name: string, one: Parsed, other: Parsed) => jsonEqual(one.data[name], other.data[name]);
  const hasValue = (name: string) => name === "updated" || isSame(name, next, last) || isSame(name, now, next);
  const linesOf = ({ content }: Parsed) => new Set(content.split("\n"));
  const [here, there, before] = [linesOf(now), linesOf(next), linesOf(last)];
  const isTaken = (line: string) => there.has(line) === before.has(line) || here.has(line) === there.has(line);
  return [...there, ...before].every(isTaken) && Object.keys({ ...next.data, ...last.data }).every(hasValue);
}

type Parsed = ReturnType<typeof parseFrontmatter>;

export function linesIn(bytes: Uint8Array): readonly string[] | null {
  const text = decodeUtf8(bytes)?.replace(/^\ufeff/, "");
  if (text === undefined || text.includes("\0")) return null;
  return tellingLines(parseFrontmatter(text).content);
}

async function isOtherNote(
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

/** Whether a note is more than its text. */
function hasOwnFiles(bytes: Uint8Array): boolean {
  return TYPES_WITH_OWN_FILES.has(typeIn(bytes));
}

export function isHandwritten(bytes: Uint8Array): boolean {
  return typeIn(bytes) === "ink";
}

function typeIn(bytes: Uint8Array): string {
  const text = decodeUtf8(bytes);
  return text === null ? "" : String(parseFrontmatter(text).data["type"]);
}

function isEmptyNote(bytes: Uint8Array): boolean {
  const text = decodeUtf8(bytes);
  return text !== null && parseFrontmatter(text.replace(/^\ufeff/, "")).content.trim() === "";
}
