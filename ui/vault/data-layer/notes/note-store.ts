import { encodeInSlices } from "../../../../shared/encode-text";
import { isFileChangedError } from "../../../../shared/fs/errors";
import { nextTurnIfLong } from "../../../../shared/fs/next-turn";
import type { VaultCondition } from "../../../../shared/fs/types";
import { hashOf } from "../../../../shared/json/digest";
import { jsonEqual } from "../../../../shared/json/values";
import { prepareLinks } from "../../../note/links/link-destinations";
import { ownValue, recordFrom } from "../../../note/properties/plain-data";
import { readProperties } from "../../../note/properties/read-properties";
import { withoutByteOrderMark } from "../../../note/text/decode-utf8";
import { patchNoteFile } from "../../../note/text/note-file";
import type { FrontmatterValue, NoteFrontmatter } from "../../../note/text/records";
import { declaredNoteType, declaredTypeOfMeta, noteTypeOf } from "../../../note/types/type-names";
import { isChecked } from "../../../note/yes-no";
import { editRun } from "../../history/edit-run";
import { buildNoteMeta } from "../../index/build-records";
import { createIndexChangeBatch, diffNoteMetaKeys, recordNoteUpdate } from "../../index/change-batch";
import type { IndexChangeBatch } from "../../index/changes";
import { habitFieldsOf } from "../../index/habit-fields";
import { isNotePath, notePath, pathOfFileKey } from "../../index/path-rules";
import { isCustomPropertyEntry } from "../../index/property-rules";
import type { FileKey, NoteMeta } from "../../index/records";
import type { DataLayerInternals } from "../internals";
import type {
  ChangeOrigin,
  NoteChange,
  NoteFields,
  NoteFileRead,
  NoteRecord,
  NoteRevision,
  UpdateOptions,
} from "../operations/notes";
import { noteNotFoundError } from "../workspace/workspace";
import { WorkspacePolicyError } from "../workspace/workspace-context";
import { assertNotEmptied, ifStill, untilReplaced } from "../writing/replacing";
import {
  assertUtf8,
  NoteLockedError,
  readNoteFile,
  readNoteText,
  type VerifiedNoteWrite,
  writeNoteBytesVerified,
} from "./note-files";

export async function getNote(
  data: DataLayerInternals,
  noteId: string,
  options: { readonly backgroundIo?: boolean } = {},
): Promise<NoteRecord | null> {
  if (pathOfFileKey(noteId) !== null) return getFileWithoutId(data, noteId, options);
  if (data.deps.deferSourceReconciliation) await data._ensureStartupNote(noteId);
  const { isPersonal } = data.workspace;
  let meta = data.index.getNoteMeta(noteId);
  if (!meta && isPersonal) {
    await data._runDeferredScan();
    meta = data.index.getNoteMeta(noteId);
  }
  if (!meta || !data.getDerivedReadableMetaById(noteId)) return null;
  data._assertNoteRead(meta);
  try {
    const path = notePath(meta);
    const note = await readNoteText(options.backgroundIo ? data.backgroundFs : data.fs, path);
    if (!isPersonal) {
      if (note.frontmatter["id"] !== noteId) throw new WorkspacePolicyError("duplicate-note-identity", "read", path);
      await data.sharedScope?.loadCollaborativeNoteLinks(meta);
    }
    return noteRecordOf(note, meta);
  } catch (error) {
    if (error instanceof WorkspacePolicyError || error instanceof NoteLockedError) throw error;
    return null;
  }
}

async function getFileWithoutId(
  data: DataLayerInternals,
  key: FileKey,
  { backgroundIo }: { readonly backgroundIo?: boolean },
): Promise<NoteRecord | null> {
  const meta = data.getFile(key);
  if (!meta) return null;
  try {
    const note = await readNoteText(backgroundIo ? data.backgroundFs : data.fs, notePath(meta));
    return { ...noteRecordOf(note, meta), id: meta.id };
  } catch (error) {
    if (error instanceof NoteLockedError) throw error;
    return null;
  }
}

export async function updateNote(
  data: DataLayerInternals,
  noteId: string,
  fields: NoteFields,
  body?: string,
  source = "manual",
  origin?: ChangeOrigin,
  options: UpdateOptions = {},
): Promise<void> {
  if (Object.hasOwn(fields, "inkFile")) throw new Error("Ink ownership must use the ink pair lifecycle.");
  const meta = requireNote(data, noteId);
  data._assertNoteMutation(meta, "update");
  const type = ownValue(fields, "type");
  const changesType = Object.hasOwn(fields, "type");
  if (changesType && type !== declaredTypeOfMeta(meta)) throw typeChangeError();
  data.triggerDeferredScan();
  const title = fields["title"];
  const update = data._withReferenceChange(meta, typeof title === "string" ? title : undefined, undefined, () =>
    data._lockedWrite(noteId, () =>
      data._doUpdate(noteId, {
        ...options,
        fields,
        body,
        source,
        ...authorOf(origin),
        precondition(current, frontmatter, text) {
          if (changesType && declaredNoteType(frontmatter) !== type) throw typeChangeError();
          options.precondition?.(current, frontmatter, text);
        },
      }),
    ),
  );
  await update.catch(async (error) => {
    if (error instanceof OtherNoteError) await lookAtFile(data, error.path);
    throw error;
  });
}

/** Whoever tries again finds what is there now. */
async function lookAtFile(data: DataLayerInternals, path: string): Promise<void> {
  const batch = createIndexChangeBatch();
  await data.index.reindexVaultPath(data.fs, path, "modified", batch, { authoritative: true }).catch(() => {});
  data.index.commitIndexChanges(batch);
}

/** Another program may have put another note here. Its text must not be taken for this one's. */
class OtherNoteError extends Error {
  override readonly name = "OtherNoteError";

  constructor(readonly path: string) {
    super(`Another note is in this file now: ${path}`);
  }
}

/** Takes a change's origin apart, as `_doUpdate` wants it. */
export function authorOf(origin: ChangeOrigin | undefined): { readonly origin?: string; readonly sessionId?: string } {
  return typeof origin === "object" ? origin : origin === undefined ? {} : { origin };
}

export async function doUpdate(data: DataLayerInternals, noteId: string, change: NoteChange): Promise<void> {
  try {
    await updateAtItsPlace(data, noteId, change);
  } catch (error) {
    if (!(error instanceof NoteMovedError)) throw error;
    await takeInMove(data, error);
    await updateAtItsPlace(data, noteId, { ...change, preloadedNote: undefined });
  }
}

/** Another program has moved the note, and made a new file of its old name. Nobody has told the index yet. */
class NoteMovedError extends Error {
  override readonly name = "NoteMovedError";

  constructor(
    readonly from: string,
    readonly to: string,
  ) {
    super(`The note is no longer in this file: ${from}`);
  }
}

async function takeInMove(data: DataLayerInternals, { from, to }: NoteMovedError): Promise<void> {
  const batch = createIndexChangeBatch();
  const changes = [to, from].map((path) => [path, "modified"] as const);
  await data.index.reindexObservedChanges(data.fs, new Map(changes), batch);
  data.index.commitIndexChanges(batch);
}

/**
 * Some programs save a note without its id. If it lies elsewhere by now, this is another file, whose text must not be taken
 * for the note's.
 */
async function requireSameNote(data: DataLayerInternals, noteId: string, path: string): Promise<void> {
  for await (const { path: other, kind } of data.fs.walk("")) {
    if (kind !== "file" || !isNotePath(other) || data.index.getFileKey(other) !== null) continue;
    const note = await readNoteText(data.fs, other).catch(() => null);
    if (note?.frontmatter["id"] === noteId) throw new NoteMovedError(path, other);
  }
}

async function updateAtItsPlace(
  data: DataLayerInternals,
  noteId: string,
  {
    fields: givenFields = {},
    body: givenBody,
    madeFrom,
    source,
    origin,
    sessionId,
    batch: callersBatch,
    ...options
  }: NoteChange,
): Promise<void> {
  data._assertLockedForNote(noteId);
  const batch = callersBatch ?? createIndexChangeBatch(origin);
  const before = requireNote(data, noteId);
  data._assertNoteMutation(before, "update");
  const finish = async (bodyChanged: boolean, changedKeys = Object.keys(givenFields), held = before) => {
    const after = data.index.getNoteMeta(noteId) ?? before;
    recordNoteUpdate(batch, held, after, {
      changedKeys,
      bodyChanged,
      ...(origin !== undefined && { origin }),
      ...(options.changeRunId !== undefined && { runId: options.changeRunId }),
    });
    // The index file can wait: what it misses after a crash, the next start finds by the files' times.
    if (!callersBatch) await data.index.commitAndSaveIndexChanges(batch, { deferSave: true });
  };

  let fields = givenFields;
  const { title, ...otherFields } = givenFields;
  if (typeof title === "string" && title !== before.title) {
    await data._renameCore(
      noteId,
      title,
      {},
      { changeSet: batch, recordVaultChange: false, ...(origin && { origin }) },
    );
    fields = otherFields;
    if (Object.keys(fields).length === 0 && givenBody === undefined) return finish(false);
  }

  const { preloadedNote } = options;
  const meta = preloadedNote?.meta ?? requireNote(data, noteId);
  const path = notePath(meta);
  if (preloadedNote && preloadedNote.path !== path) {
    throw new Error(`Preloaded note path changed before update: ${preloadedNote.path} !== ${path}`);
  }
  let kept: NoteFileRead | undefined;
  const result = await untilReplaced(path, async (isFirst) => {
    const file = (isFirst ? preloadedNote?.note : undefined) ?? (await readNoteFile(data.fs, path));
    if (!isFirst) assertNotEmptied(file.size);
    assertWritable(file, noteId, path);
    if (!Object.hasOwn(file.frontmatter, "id") && data.workspace.isPersonal) await requireSameNote(data, noteId, path);
    options.precondition?.(meta, file.frontmatter, file.content);
    const change: NoteRevision | null = options.revise ? options.revise(file) : { fields, body: givenBody, madeFrom };
    if (!change) return null;

    // Another try adds a version only if it replaces something that the other program wrote.
    if (!kept || replacesNews(change, file, kept)) {
      // A session keeps one version of what it replaces itself, but every text that somebody else wrote meanwhile.
      if (!isFirst || !options.skipSnapshot) {
        const run = sessionId ?? (source === "manual" && change.body === undefined ? editRun(data.now()) : undefined);
        await (run === undefined || isForeign(data, noteId, file)
          ? data._snapshotNote(noteId, meta, source, file.rawText)
          : data._snapshotNoteForSession(noteId, meta, source, run, file.rawText));
      }
      kept = file;
    }
    options.beforeWrite?.();

    const updated = change.updated ?? new Date(data.now()).toISOString();
    const frontmatter =
      change.madeFrom === undefined
        ? overlay(file.frontmatter, change.fields ?? {}, meta, updated)
        : wholeHeader(change.fields ?? {}, meta, updated);
    const body = data._normalizeBlockIdsForWrite(
      change.body ?? file.content,
      options.isTyped ? file.content : undefined,
    );
    const text = patchNoteFile(change.madeFrom ?? file.rawText, frontmatter, body);
    const bytes = await encodeInSlices(text);
    // Whoever types in a long note must not wait for all of this at a time.
    await nextTurnIfLong(body);
    const condition = await ifStill(file.rawText);
    const isIndexed = data.index.getSourceFingerprint(path)?.hash === condition.replaces.sha256;
    const indexing = data.index.links.indexingOf(noteId);
    if (meta.private && !isChecked(frontmatter["private"])) await data._foreseeAudience(noteId);
    const written = await writeNote(data, noteId, path, bytes, options, condition);
    options.onWritten?.(bytes);
    // As the next look at the file reads it: names within a map stay there, whatever was to become of them.
    const { own, inner } = readProperties(withoutByteOrderMark(text));
    return { file, change, frontmatter: own, inner, body, written, isIndexed, indexing };
  });
  if (!result) return;
  const { file, change, frontmatter, inner, body, written, isIndexed, indexing } = result;

  const bodyWritten = change.body !== undefined || body !== file.content;
  // After this write, the index takes the file for known: also what another program wrote just before.
  const bodyChanged = bodyWritten || !isIndexed;
  if (bodyChanged) await prepareLinks(body);
  const after = buildNoteMeta(frontmatter, meta.filename, meta.subdir, written.lastModified, body, inner);
  // Somebody may have read the new text already, to list its backlinks.
  const indexedBody = isIndexed && data.index.links.indexingOf(noteId) === indexing ? file.content : undefined;
  indexWrittenNote(data, batch, after, bodyChanged ? body : null, written, indexedBody);
  // The other program's words are in the file, but in no version yet.
  if (kept !== file) data.ownWrites.set(noteId, UNKNOWN_WRITE);
  if (bodyWritten) {
    await nextTurnIfLong(body);
    const oldBody = file.content;
    await data._reconcileLinkBindingsForBodyChange(noteId, oldBody, body, {
      bindingRewrites: change.linkBindingRewrites ?? options.linkBindingRewrites ?? [],
    });
    if (change.body !== undefined) {
      data._afterLockedWrite(noteId, () => data._followHeadingRenames(noteId, oldBody, body, origin));
    }
  }
  if (bodyChanged) await nextTurnIfLong(body);
  const removable = change.madeFrom === undefined ? {} : file.frontmatter;
  const changedKeys = Object.keys({ ...givenFields, ...change.fields, ...removable });
  const held = isIndexed ? before : metaOfFile(file, meta);
  // Whoever shows the note, the writer too, hears of what another program had changed there just before.
  if (diffNoteMetaKeys(before, held).length > 0) recordNoteUpdate(batch, before, held, { origin: null });
  await finish(bodyChanged, changedKeys, held);
  data._takeOwnText(noteId, "markdown", file.rawText, { by: origin ?? source, isTyping: options.isTyped });
  const newTitle = data.index.getNoteMeta(noteId)?.title ?? before.title;
  data.deps.onNoteChanged?.(noteId, newTitle, body);
}

/** What a file says of its note, which has the given name and place. */
function metaOfFile(file: NoteFileRead, meta: NoteMeta): NoteMeta {
  const { own, inner } = readProperties(withoutByteOrderMark(file.rawText));
  const header = withOwnFields(Object.entries(own), meta);
  return buildNoteMeta(header, meta.filename, meta.subdir, file.lastModified, file.content, inner);
}

/** A note, or a file without an id, that is about to be read. */
export function requireFile(data: DataLayerInternals, key: FileKey): NoteMeta {
  const meta = data.index.getFile(key);
  if (!meta) throw noteNotFoundError(key);
  data._assertNoteRead(meta);
  return meta;
}

export function requireNote(data: DataLayerInternals, noteId: string): NoteMeta {
  const meta = data.index.getNoteMeta(noteId);
  if (!meta) throw noteNotFoundError(noteId);
  return meta;
}

/** A note file as this application has just written it. */
export type WrittenNote = Pick<VerifiedNoteWrite, "lastModified" | "size" | "verified"> & { readonly hash: string };

/**
 * Takes a note that was just written into the index, so that the file's own event finds nothing new. `body` is null
 * when it is the old one; `indexedBody` is the one that the index knows, if the caller has it.
 */
export function indexWrittenNote(
  data: DataLayerInternals,
  batch: IndexChangeBatch,
  meta: NoteMeta,
  body: string | null,
  { lastModified, size, hash }: Omit<WrittenNote, "verified">,
  indexedBody?: string,
): void {
  const { index, ownWrites } = data;
  ownWrites.set(meta.id, { lastModified, size });
  index.upsertNoteMeta(meta);
  index.setSourceFingerprint(notePath(meta), { size, modifiedAt: lastModified, hash });
  index.recordNoteWriteTime(meta.id, lastModified);
  if (body === null) {
    index.links.indexPropertyLinks(meta.id);
    return;
  }
  index.links.indexNoteLinks(meta.id, body, indexedBody);
  batch.indexedDocuments.set(meta.id, { kind: "upsert", id: meta.id, title: meta.title, content: body });
}

/** Writes the file of a note. The caller has its turn, and puts what was written into the index. */
export async function writeNote(
  data: DataLayerInternals,
  noteId: string,
  path: string,
  bytes: Uint8Array,
  options: UpdateOptions,
  condition: VaultCondition,
): Promise<WrittenNote> {
  data.index.markNoteWriteStarted(noteId);
  try {
    const hash = await hashOf(bytes);
    const written = await data._mutateSynced([path], () =>
      writeNoteBytesVerified(data.fs, path, bytes, hash, condition),
    );
    return { ...written, hash };
  } catch (error) {
    data.index.markNoteWriteFailed(noteId);
    data.ownWrites.set(noteId, UNKNOWN_WRITE);
    if (isFileChangedError(error)) options.onFileChanged?.();
    throw error;
  }
}

/** Whether a change takes anything from `file` that wasn't in `kept` yet. */
function replacesNews(
  { fields = {}, body, keepsText, madeFrom }: NoteRevision,
  file: NoteFileRead,
  kept: NoteFileRead,
): boolean {
  if (madeFrom !== undefined) return file.rawText !== kept.rawText;
  if (body !== undefined && !keepsText && file.content !== kept.content) return true;
  return Object.keys(fields).some(
    (key) => !jsonEqual(ownValue(file.frontmatter, key), ownValue(kept.frontmatter, key)),
  );
}

/** After a failure nobody knows what the file holds. */
export const UNKNOWN_WRITE = { lastModified: -1, size: -1 };

function isForeign(data: DataLayerInternals, noteId: string, file: NoteFileRead): boolean {
  const own = data.ownWrites.get(noteId);
  return own !== undefined && (own.lastModified !== file.lastModified || own.size !== file.size);
}

export function assertWritable(file: NoteFileRead, noteId: string, path: string): void {
  assertUtf8(file, path);
  const { id } = file.frontmatter;
  if (typeof id === "string" && id !== "" && id !== noteId) throw new OtherNoteError(path);
}

function overlay(current: NoteFrontmatter, fields: NoteFields, meta: NoteMeta, now: string): NoteFrontmatter {
  const { content: _, ...changes } = fields;
  return withOwnFields([...Object.entries(current), ...Object.entries(changes), ["updated", now]], meta);
}

/** The header of another text. One that tells no times was written by another program, and goes without them. */
function wholeHeader(fields: NoteFields, meta: NoteMeta, now: string): NoteFrontmatter {
  const times = Object.hasOwn(fields, "updated") ? [["updated", now] as const] : [];
  return withOwnFields([...Object.entries(fields), ...times], meta);
}

function withOwnFields(
  entries: readonly (readonly [string, FrontmatterValue | undefined])[],
  meta: NoteMeta,
): NoteFrontmatter {
  const header = recordFrom([...entries, ["id", meta.id] as const]);
  // Another program may have dropped it, and a file without one is no note.
  if (!Object.hasOwn(header, "title") || header["title"] === undefined) header["title"] = meta.title;
  for (const key of Object.keys(header)) if (header[key] === undefined) delete header[key];
  return header;
}

function typeChangeError(): Error {
  return new Error("Declared note-type changes must use commitNoteTypeChange.");
}

type TextOfNote = Pick<NoteRecord, "frontmatter" | "content" | "rawText"> & Partial<Pick<NoteFileRead, "inner">>;

/** A note as everybody reads it, from its header and its text. */
export function noteRecordOf(
  { frontmatter: properties, inner = {}, content, rawText }: TextOfNote,
  meta: NoteMeta,
): NoteRecord {
  const frontmatter: NoteFrontmatter = recordFrom([...Object.entries(inner), ...Object.entries(properties)]);
  const value = (key: string) => frontmatter[key] ?? null;
  const text = (key: string) => (typeof frontmatter[key] === "string" ? frontmatter[key] : null);
  // Other programs write a single item without brackets. It must not be lost with the first one that is added.
  const list = (key: string) => {
    const written = frontmatter[key] ?? "";
    return Array.isArray(written) ? written : written === "" ? [] : [written];
  };
  const { habitQuantity } = frontmatter;
  return {
    id: frontmatter["id"] as string,
    type: noteTypeOf(frontmatter),
    title: text("title") ?? meta.title,
    content,
    tags: list("tags"),
    created: frontmatter["created"],
    updated: frontmatter["updated"],
    private: frontmatter["private"] === true,
    status: value("status"),
    priority: value("priority"),
    due: value("due"),
    date: value("date"),
    start: meta.start ?? null,
    end: meta.end ?? null,
    allDay: meta.allDay ?? null,
    attendees: list("attendees"),
    habitQuantity: typeof habitQuantity === "number" ? habitQuantity : null,
    habitUnit: text("habitUnit"),
    habitMode: text("habitMode"),
    ...habitFieldsOf(meta),
    mealPlanning: meta.mealPlanning ?? null,
    drawingFile: text("drawingFile"),
    inkFile: text("inkFile"),
    filename: meta.filename,
    subdir: meta.subdir,
    customProperties: recordFrom(
      // Whoever copies them takes whole maps, and nothing of them twice.
      Object.entries(properties).filter(([key, entry]) => entry !== undefined && isCustomPropertyEntry(key, entry)),
    ),
    frontmatterKeys: Object.keys(properties),
    frontmatter: properties,
    rawText,
  };
}
