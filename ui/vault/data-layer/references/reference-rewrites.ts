import { isFileChangedError } from "../../../../shared/fs/errors";
import { fileNameOf, folderOf, normalizePathSegments } from "../../../../shared/fs/paths";
import { hashOf } from "../../../../shared/json/digest";
import { type PlainObject, readNumber } from "../../../../shared/json/values";
import { parseEmbedTarget, parseLocalLinkDestination } from "../../../note/links/link-destinations";
import { createIndexChangeBatch, recordPathChange } from "../../index/change-batch";
import type { IndexChangeBatch } from "../../index/changes";
import { fileKeyOf, notePath } from "../../index/path-rules";
import type { NoteMeta } from "../../index/records";
import type { ReferenceRepairEdit } from "../../references/ports";
import { applyStructuredReferenceEdits, propertyEdits, withBodyEdits } from "../../references/repair-edits";
import {
  countsFromRoot,
  encodeForMarkdown,
  pathAfterMoves,
  type ReferenceRepairPlan,
} from "../../references/repair-plan";
import type { DataLayerInternals } from "../internals";
import { readNoteFile } from "../notes/note-files";
import { requireNote } from "../notes/note-store";
import type { FileMove } from "../operations/moves";
import type { ReferenceRewriteOptions } from "../operations/references";
import type { TextChange } from "../operations/texts";
import { sameBytes } from "../writing/file-comparison";
import { replaceText } from "../writing/replace-text";
import { referencePathOf } from "./reference-sources";

/** Names these changes in History and in the feed. */
export const REFERENCE_REPAIR_ORIGIN = "reference-repair";

/**
 * Lets the references of one source follow moved files. It changes only what still says what the plan expects, so a
 * second run does no harm.
 */
export async function applyReferenceRewrite(
  data: DataLayerInternals,
  { record, edits: planned }: ReferenceRepairPlan,
  moves: readonly FileMove[],
  changeSet?: IndexChangeBatch,
  { sessionId, names }: ReferenceRewriteOptions = {},
): Promise<void> {
  const path = pathAfterMoves(record.source.path, moves);
  const edits = (await withoutCopies(data, record, await withoutNewcomers(data, record, planned), moves))
    .map(
      (edit) =>
        withoutFolders(data, record, edit, names) ?? fromRoot(data, record, path, withShortName(data, record, edit)),
    )
    .filter(({ before, after }) => before !== after);
  if (edits.length === 0) return;
  const batch = changeSet ?? createIndexChangeBatch(REFERENCE_REPAIR_ORIGIN);
  const { noteId, format } = record.source;
  // The note may have got another name than was planned, and a file without a note may be one by now.
  const note = (noteId === undefined ? null : data.index.getNoteMeta(noteId)) ?? data.index.getNoteMetaByPath(path);
  try {
    if (format !== "markdown") await rewriteDocument(data, note, record.source, path, edits, batch);
    else if (note) await rewriteNote(data, note.id, edits, batch, record.revision, sessionId);
    else await data._text(fileKeyOf(path)).revise(withEdits(edits), { origin: REFERENCE_REPAIR_ORIGIN, batch });
  } catch (error) {
    if (isFileChangedError(error)) data.deps.onLinksLeftBehind?.(path);
    throw error;
  } finally {
    if (!changeSet) await data.index.commitAndSaveIndexChanges(batch, { deferSave: true });
  }
}

/** A file that was missing, and has come since to where a link leads, is the one that this means. It hasn't moved. */
async function withoutNewcomers(
  { fs }: DataLayerInternals,
  { references }: ReferenceRepairPlan["record"],
  edits: readonly ReferenceRepairEdit[],
): Promise<readonly ReferenceRepairEdit[]> {
  const left: ReferenceRepairEdit[] = [];
  for (const edit of edits) {
    const entry = references.find(({ kind, raw }) => kind === edit.kind && raw === edit.before);
    const missed = entry?.resolution === "missing" && entry.target.kind === "path" ? entry.target.path : null;
    if (missed === null || (await fs.stat(missed))?.kind !== "file") left.push(edit);
  }
  return left;
}

/**
 * Where another file has moved, a name alone may lead to that from now on, and would have to say in full which one it meant. Not
 * if that one is gone by now, as a copy of a folder that was deleted soon, or if both hold the same.
 */
async function withoutCopies(
  { fs, index }: DataLayerInternals,
  { references }: ReferenceRepairPlan["record"],
  edits: readonly ReferenceRepairEdit[],
  moves: readonly FileMove[],
): Promise<readonly ReferenceRepairEdit[]> {
  const left: ReferenceRepairEdit[] = [];
  for (const edit of edits) {
    const entry = references.find(({ kind, raw }) => kind === edit.kind && raw === edit.before);
    const meant = entry?.pathStyle === "wiki" && entry.target.kind === "path" ? entry.target.path : null;
    const found = meant !== null && pathAfterMoves(meant, moves) === meant && index.lookupAssetPath(edit.before);
    const other = found && found.state === "found" && found.path !== meant ? found.path : null;
    if (other === null || !(await isGoneOrSame(fs, meant!, other))) left.push(edit);
  }
  return left;
}

async function isGoneOrSame(fs: DataLayerInternals["fs"], path: string, other: string): Promise<boolean> {
  const [one, two] = await Promise.all([fs.stat(path), fs.stat(other)]);
  if (!one) return true;
  return one.size === two?.size && sameBytes(await fs.read(path), await fs.read(other));
}

/** What counts from the vault's root says so where another file would be found beside the note. */
function fromRoot(
  { index }: DataLayerInternals,
  { references }: ReferenceRepairPlan["record"],
  source: string,
  edit: ReferenceRepairEdit,
): ReferenceRepairEdit {
  const { kind, before, after } = edit;
  if (!references.some((entry) => entry.kind === kind && entry.raw === before && countsFromRoot(entry))) return edit;
  const path = parseLocalLinkDestination(after)?.path ?? after;
  const beside = normalizePathSegments(`${folderOf(source)}/${path}`);
  const isTaken = beside !== path && (index.getFileKey(beside) ?? index.getAssetMeta(beside)) !== null;
  return isTaken ? { ...edit, after: `/${after}` } : edit;
}

/**
 * Where others see a link who don't know the folders of its file, it counts from its note, or the name is enough as long as no
 * other file has it.
 */
function withoutFolders(
  { index }: DataLayerInternals,
  { source, references }: ReferenceRepairPlan["record"],
  edit: ReferenceRepairEdit,
  names: ReferenceRewriteOptions["names"],
): ReferenceRepairEdit | null {
  const { kind, before, after } = edit;
  const entry = references.find((each) => each.kind === kind && each.raw === before);
  const way = entry && names?.wayTo(entry, after, source);
  if (!way) return null;
  if (way.relative !== undefined) {
    return { ...edit, after: encodeForMarkdown(way.relative) + after.slice(after.search(/[?#]|$/)) };
  }
  const found = index.lookupAssetPath(fileNameOf(way.path));
  if (found.state !== "found" || found.path !== way.path || found.ambiguous) return null;
  return { ...edit, after: after.replace(/^(!?\[\[)?[^?#|]*\//, "$1") };
}

/** Who named a file without its folder finds the name alone again, as long as that leads to the file. */
function withShortName(
  { index }: DataLayerInternals,
  { references }: ReferenceRepairPlan["record"],
  edit: ReferenceRepairEdit,
): ReferenceRepairEdit {
  const { kind, before, after } = edit;
  const isNamed = references.some(({ raw, pathStyle }) => raw === before && pathStyle === "wiki");
  if (!isNamed && kind !== "image-property") return edit;
  const pathIn = (text: string) =>
    kind === "image-property" ? parseEmbedTarget(text)?.target : (parseLocalLinkDestination(text)?.path ?? text);
  const [old, path] = [pathIn(before), pathIn(after)];
  const wasWhole = references.some(
    ({ raw, target }) => raw === before && target.kind === "path" && target.path === old,
  );
  if (!old || !path || wasWhole) return edit;
  const leadsThere = (name: string) => {
    const found = index.lookupAssetPath(name);
    const isNote = (kind === "wiki-image" || kind === "wikilink") && index.lookupNoteIdByTitle(name) !== null;
    return found.state === "found" && found.path === path && !isNote ? found : null;
  };
  if (leadsThere(old)) return { ...edit, after: before };
  const isClear = leadsThere(fileNameOf(path))?.ambiguous === false;
  return old.includes("/") || !isClear || kind === "image-property"
    ? edit
    : { ...edit, after: after.replace(/^[^?#]*\//, "") };
}

async function rewriteNote(
  data: DataLayerInternals,
  noteId: string,
  edits: readonly ReferenceRepairEdit[],
  batch: IndexChangeBatch,
  plannedRevision: string,
  sessionId: string | undefined,
): Promise<void> {
  const rewriteInTurn = async () => {
    const meta = requireNote(data, noteId);
    const path = notePath(meta);
    const note = await readNoteFile(data.fs, path);
    // The move has rewritten the note's wikilinks, and kept what it held before. One version is enough.
    const { lastModified, size } = data.ownWrites.get(noteId) ?? {};
    const isOwn = lastModified === note.lastModified && size === note.size;
    const skipSnapshot = isOwn && (await hashOf(new TextEncoder().encode(note.rawText))) !== plannedRevision;
    await data._reviseInTurn(noteId, withEdits(edits), {
      origin: REFERENCE_REPAIR_ORIGIN,
      batch,
      sessionId,
      skipSnapshot,
      preloadedNote: { meta, path, note },
    });
  };
  await data._text(noteId).pause(() => data._lockedWrite(noteId, rewriteInTurn));
}

function withEdits(edits: readonly ReferenceRepairEdit[]): TextChange {
  return (body, frontmatter) => {
    const next = withBodyEdits(body, edits);
    const fields = propertyEdits(frontmatter, edits);
    if (next !== body) return { fields, body: next };
    return Object.keys(fields).length === 0 ? null : { fields };
  };
}

/** Rewrites a canvas, a drawing, the blocks of a note or the import routines. */
async function rewriteDocument(
  data: DataLayerInternals,
  note: NoteMeta | null,
  source: ReferenceRepairPlan["record"]["source"],
  movedPath: string,
  edits: readonly ReferenceRepairEdit[],
  batch: IndexChangeBatch,
): Promise<void> {
  const { format } = source;
  const path = (note && referencePathOf(data, note, format)) ?? movedPath;
  if (note && (format === "canvas" || format === "drawing")) {
    const owner = data._openReferenceOwner(note.id, format);
    if (owner) return owner.rewrite(edits);
  }
  const renew = (element: PlainObject, customData: PlainObject) => ({
    ...element,
    customData,
    // Of two versions of an element, views and merges take the higher one.
    version: readNumber(element["version"]) + 1,
    versionNonce: crypto.getRandomValues(new Uint32Array(1))[0]! >>> 1,
    updated: data.now(),
  });
  const rewrite = async () => {
    const changed = await replaceText(data, path, { source: REFERENCE_REPAIR_ORIGIN, batch }, (text) => {
      if (text.trim() === "") return text;
      const document: unknown = JSON.parse(text);
      const next = laidOutLike(text, applyStructuredReferenceEdits(document, edits, renew));
      return next === laidOutLike(text, document) ? text : next;
    });
    if (changed) recordPathChange(batch, path, "modified");
  };
  await (note ? data._lockedWrite(note.id, rewrite) : data._lockedVaultConfigWrite(path, rewrite));
}

/** The text of a document in lines and spaces like those of another text of it. */
function laidOutLike(text: string, document: unknown): string {
  const indent = /^\s*\{\r?\n([ \t]+)/.exec(text)?.[1];
  return JSON.stringify(document, null, indent) + (text.endsWith("\n") ? "\n" : "");
}
