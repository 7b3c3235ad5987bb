/*
 * Provides handwriting for notes that lack a page of their own: copies made outside the
 * application, notes whose id was changed elsewhere, and duplicates asked for here. The two claim
 * functions find the sidecar file, give the sheet the note's id and store it through write, which
 * replaces only the bytes that were read or creates a new file. prepareInkDuplicate stores
 * nothing; under the source note's lock it gathers page and text into a request from which the
 * copy can be created.
 */
import { recordFrom } from "../../../note/properties/plain-data";
import type { FrontmatterValue, NoteFrontmatter } from "../../../note/text/records";
import { INK_LIMITS } from "../../../records/ink/constants";
import { allocateInkDuplicateIds, duplicateInkSheet } from "../../../records/ink/duplicate-sheet";
import {
  INK_WRITTEN_ELSEWHERE,
  InkCommandError,
  InkFileOperationError,
  InkFormatError,
} from "../../../records/ink/errors";
import { encodeInkDocument, parseInkDocument } from "../../../records/ink/ink-document";
import { type InkPair, inkSheetId, inkSidecarPaths } from "../../../records/ink/note-paths";
import type { InkSheet } from "../../../records/ink/types";
import { createIndexChangeBatch, recordPathChange } from "../../index/change-batch";
import { notePath } from "../../index/path-rules";
import type { DataLayerInternals } from "../internals";
import { readNoteFile } from "../notes/note-files";
import { requireNote } from "../notes/note-store";
import type { InkDuplicateInput, InkDuplicateResult, InkSourceSnapshot } from "../operations/ink";
import { readFileExactly } from "../writing/exact-files";
import { ifStill } from "../writing/replacing";
import { customInkProperties } from "./ink-properties";
import { acquireInkWriter, isInkWriter } from "./ink-writer";

/**
 * The check for reads that nothing calls off.
 */
const NEVER = () => {};

/**
 * Gives a note that was copied outside the application handwriting of its own, before its file gets the new id. Both
 * copies of a page would otherwise be one note's, and neither be shown. The answer is the note's header.
 */
export async function claimInkOfCopy(
  data: DataLayerInternals,
  path: string,
  header: NoteFrontmatter,
  noteId: string,
): Promise<NoteFrontmatter> {
  const { inkFile, ...beside } = header;
  const location = { type: String(header["type"]), subdir: "", filename: path };
  const own = inkSidecarPaths(location);
  // No handwriting path follows from this header, so there is nothing to claim.
  if (!own) return header;
  // Without inkFile both names hold the same object, so the comparison at the end returns the
  // header untouched.
  const named = inkFile === undefined ? own : inkSidecarPaths({ ...location, inkFile });
  const owners = named ? data.index.listInkSidecarOwners(named.sidecarPath) : [];
  // A named file is used only if no note owns it. If Copy.md names Ink.ink.json, which belongs to
  // Ink.md, the pair is the one beside Copy.md.
  const pair = named && owners.length === 0 ? named : own;
  const present = await readFileExactly(data.fs, pair.sidecarPath, INK_LIMITS.bytes, NEVER);
  // The owner of the named file comes first, as its page is the one the copy pointed to. Otherwise
  // the copied header still has the original's id.
  const original = owners[0] ?? header["id"];
  // A file that is present decides, even if it can't be read: the sheet is then null and nothing
  // is written over it.
  const sheet = present ? readSheet(present, pair) : await readOriginal(data, original);
  if (sheet && sheet.id !== inkSheetId(noteId)) await write(data, pair, copyOf(sheet, noteId), present);
  // If the copy had to leave the named file, its header loses inkFile, so that it leads to the
  // file beside the note.
  return pair === named ? header : recordFrom<FrontmatterValue | undefined>(Object.entries(beside));
}

/** Keeps handwriting with its note after another program has given that another id. */
export async function claimStrayInk(data: DataLayerInternals, noteId: string): Promise<void> {
  const meta = data.index.getNoteMeta(noteId);
  const pair = meta && inkSidecarPaths(meta);
  const present = pair && (await readFileExactly(data.fs, pair.sidecarPath, INK_LIMITS.bytes, NEVER));
  const sheet = present && readSheet(present, pair);
  if (!sheet) return;
  // The sheet is stray only if no ink note in the index has its id. That also covers a note whose
  // sheet is already right, which is left alone.
  const hasOwner = data.index.listNoteMetaOfType("ink").some(({ id }) => inkSheetId(id) === sheet.id);
  // Only the sheet's id changes. Paragraph ids stay, unlike in copyOf, because no second page
  // comes into being.
  if (!hasOwner) await write(data, pair, { ...sheet, id: inkSheetId(noteId) }, present);
}

/** Null for what this version can't read. It stays as it is. */
function readSheet(bytes: Uint8Array, { sidecarPath }: InkPair): InkSheet | null {
  try {
    return parseInkDocument(bytes);
  } catch (error) {
    console.warn("Handwriting can't be read", sidecarPath, error);
    return null;
  }
}

/** Somebody copied the note, but not the file with its handwriting. */
async function readOriginal(data: DataLayerInternals, noteId: unknown): Promise<InkSheet | null> {
  // The id may come straight from a file's header and be anything, so only a string that names an
  // ink note in the index is followed.
  if (typeof noteId !== "string" || data.index.getNoteMeta(noteId)?.type !== "ink") return null;
  const read = await data.readInk(noteId);
  return read.status === "ready" ? read.sheet : null;
}

/** The same page for another note. */
export function copyOf(sheet: InkSheet, noteId: string): InkSheet {
  // New ids throughout, so that the two pages share none of those that get allocated.
  const ids = allocateInkDuplicateIds(sheet, () => crypto.randomUUID());
  return duplicateInkSheet(sheet, { ...ids, sheetId: inkSheetId(noteId) });
}

async function write(
  data: DataLayerInternals,
  { sidecarPath: path }: InkPair,
  sheet: InkSheet,
  present: Uint8Array | null,
): Promise<void> {
  const { deps, fs, index } = data;
  // The writer is needed only where the vault has an owner for ink writes. Without it the claim
  // fails before any bytes are written.
  if (deps.inkWriteOwner && !(await acquireInkWriter(data))) {
    throw new Error(INK_WRITTEN_ELSEWHERE);
  }
  const bytes = encodeInkDocument(sheet);
  // Replaces the file only if it still has the bytes that were read. With none read, the write
  // below must create the file.
  const condition = present && (await ifStill(present));
  await data._mutateSynced([path], () => (condition ? fs.write(path, bytes, condition) : fs.writeNew(path, bytes)));
  // Only a new path has to be recorded in the index.
  if (present) return;
  const batch = createIndexChangeBatch();
  recordPathChange(batch, path, "created");
  await index.commitAndSaveIndexChanges(batch, { deferSave: true });
}

/** Reads an ink note for a copy of it, if it is still the one that somebody decided about. */
export async function prepareInkDuplicate(
  data: DataLayerInternals,
  sourceNoteId: string,
  input: InkDuplicateInput,
  check: () => void,
): Promise<InkDuplicateResult> {
  // Expectations and ids are taken out here; what remains goes into the request for the new note.
  const { expectedRevision, expectedLifecycleRevision, ids, captureSessionIds, gestureIds, ...request } = input;
  if (!/^sha256:[a-f0-9]{64}$/.test(expectedRevision)) return { status: "blocked", reason: "invalid-input" };
  const writer = await acquireInkWriter(data);
  if (!writer) return { status: "blocked", reason: "writer-unavailable" };
  // Both must match, so a note whose lifecycle moved on is refused even if its page has the same
  // bytes.
  const isExpected = (read: InkSourceSnapshot) =>
    read.revision === expectedRevision && read.lifecycleRevision === expectedLifecycleRevision;
  try {
    return await data._lockedWrite(sourceNoteId, async () => {
      check();
      const current = await data.readInk(sourceNoteId);
      check();
      if (current.status !== "ready") return { status: "not-ready", current };
      if (!isExpected(current)) return { status: "source-changed", current };
      // Read under the same lock as the page, so that text and handwriting belong together.
      const note = await readOwnText(data, sourceNoteId);
      check();
      const { noteId } = request;
      const initialSheet = duplicateInkSheet(current.sheet, { ids, captureSessionIds, gestureIds, sheetId: noteId });
      // The order matters: body, tags and properties from the source file win over fields of the
      // same name in the input.
      return { status: "prepared", request: { ...request, ...note, initialSheet } };
    });
  } catch (error) {
    // Asked first, because losing the writer midway can be behind any of the errors below.
    if (!isInkWriter(writer.authority)) return { status: "blocked", reason: "writer-unavailable" };
    const isInput = error instanceof InkFormatError || error instanceof InkCommandError;
    if (isInput) return { status: "blocked", reason: "invalid-input" };
    console.warn("A handwritten note could not be copied", sourceNoteId, error);
    return { status: "blocked", reason: error instanceof InkFileOperationError ? "inaccessible" : "storage" };
  }
}

/** What a copy has of the note beside its handwriting. */
async function readOwnText(data: DataLayerInternals, noteId: string) {
  const { frontmatter, content, isUtf8 } = await readNoteFile(data.fs, notePath(requireNote(data, noteId)));
  const { id, type, tags = [] } = frontmatter;
  const isSound = isUtf8 && id === noteId && type === "ink" && Array.isArray(tags) && tags.every(isText);
  if (!isSound) throw new InkFileOperationError("inaccessible");
  return { body: content, tags: tags as string[], properties: customInkProperties(frontmatter) };
}

function isText(value: unknown): value is string {
  return typeof value === "string";
}
