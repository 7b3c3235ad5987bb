/*
 * Makes a handwriting note out of a Markdown wrapper and an ink sidecar that belong together.
 * `createInk` encodes both, finds a free name, saves them in the journal and only then lets
 * `finish` write them into the vault. `resumeInkCreation` takes the saved bytes from the journal
 * and goes through the same `finish`, so its steps must bear being repeated. Both hold the
 * writer's authority and the note's lock meanwhile, and turn errors into a "blocked" result with a
 * reason.
 */
import { alreadyExistsError } from "../../../../shared/fs/errors";
import { validateVaultRelativePath } from "../../../../shared/fs/paths";
import { VaultWriterUnavailableError } from "../../../../shared/fs/writer-authority-types";
import { recordFrom } from "../../../note/properties/plain-data";
import { serializeNoteFile } from "../../../note/text/note-file";
import { noteFilenameForTitle } from "../../../note/text/note-filename";
import type { FrontmatterValue } from "../../../note/text/records";
import { InkFileOperationError, InkFormatError } from "../../../records/ink/errors";
import { encodeInkDocument } from "../../../records/ink/ink-document";
import { isInkOperationId } from "../../../records/ink/lifecycle";
import { inkSidecarPaths } from "../../../records/ink/note-paths";
import { createIndexChangeBatch, recordPathChange } from "../../index/change-batch";
import { notePath } from "../../index/path-rules";
import type { DataLayerInternals } from "../internals";
import { addFolders, inCreationTurn } from "../notes/note-creation";
import { knownFolder } from "../notes/note-names";
import type { InkBlockedReason, InkCreationRequest, InkCreationResult } from "../operations/ink";
import { WorkspacePolicyError } from "../workspace/workspace-context";
import { sameBytes } from "../writing/file-comparison";
import {
  clearInkCreation,
  completeInkCreation,
  createInkCreationIntent,
  type InkCreationFiles,
  type InkCreationIntent,
  readCompletedInkCreation,
  readInkCreation,
  saveInkCreation,
} from "./ink-creation-journal";
import {
  beginInkLifecycleOperation,
  finishInkLifecycleOperation,
  isPendingFor,
  readInkLifecycleRecord,
} from "./ink-lifecycle";
import { checkInkCreationProperties } from "./ink-properties";
import { acquireInkWriter } from "./ink-writer";

/** Creates an ink note: both of its files, or none, also over a crash. */
export async function createInk(
  data: DataLayerInternals,
  request: InkCreationRequest,
  check: () => void,
): Promise<InkCreationResult> {
  const { operationId, noteId, title } = request;
  try {
    // Checked first, because the operation id becomes a folder and file name in the journal.
    if (!isInkOperationId(operationId) || !isInkOperationId(noteId)) {
      throw new InkFileOperationError("invalid-input");
    }
    const writer = await acquireInkWriter(data);
    if (!writer) return { status: "blocked", reason: "writer-unavailable" };
    check();
    const completed = await readCompletedInkCreation(data, operationId, check);
    // The same operation asked for again makes no second note. The resume answers
    // "already-created", or does the last steps if the lifecycle record is still pending.
    if (completed) return resumeInkCreation(data, operationId, check);
    // Both files are encoded before the turn begins, so a request with a wrong sheet or property
    // is refused before anything is written.
    const files: InkCreationFiles = { wrapper: wrapperOf(data, request), sidecar: encodeSheet(request) };
    return await inCreationTurn(data, title, async () => {
      // Prepared while the new note isn't there yet, and run only once it is. If `place` throws,
      // the links stay as they are.
      const keepLinkTargets = title === "" ? null : await data._prepareCreateDisambiguation(title);
      // The authority is taken outside and the note's lock inside. `resumeInkCreation` nests them
      // the same way, and the two should stay alike.
      await writer.authority.run(() => data._lockedWrite(noteId, () => place(data, request, files, check)));
      // The note is there, whatever becomes of links to another one of its name.
      await keepLinkTargets?.().catch((error) => console.warn("Links to a note of the same title are late", error));
      return { status: "created", noteId } as const;
    });
  } catch (error) {
    return { status: "blocked", reason: blockedReasonOf(error) };
  }
}

/** Goes on with a creation that a crash has interrupted. */
export async function resumeInkCreation(
  data: DataLayerInternals,
  operationId: string,
  check: () => void,
): Promise<InkCreationResult> {
  try {
    if (!isInkOperationId(operationId)) throw new InkFileOperationError("invalid-input");
    const completed = await readCompletedInkCreation(data, operationId, check);
    if (completed) {
      const { noteId } = completed;
      // `finish` writes the completed record before it ends the lifecycle operation. A crash
      // between the two leaves a creation that is completed and pending at once, which must go
      // through `finish` again rather than count as done.
      if (!isPendingFor(await readInkLifecycleRecord(data, noteId, check), operationId)) {
        // The crash may have come just before the last clean-up, so the saved files can still be
        // lying there.
        await clearInkCreation(data, operationId);
        return { status: "already-created", operationId, noteId };
      }
    }
    const writer = await acquireInkWriter(data);
    if (!writer) return { status: "blocked", operationId, reason: "writer-unavailable" };
    // The request is gone after a restart, so the paths and the bytes come from the journal alone.
    const saved = await readInkCreation(data, operationId, check);
    if (!saved) {
      // It ended before anything was begun.
      await clearInkCreation(data, operationId);
      throw new InkFileOperationError("source-changed");
    }
    const { noteId } = saved.intent;
    // Uses the name that was chosen before the crash. Looking for a free one again could find the
    // note's own sidecar in the way and end in a second name.
    await writer.authority.run(() => data._lockedWrite(noteId, () => finish(data, saved.intent, saved.files, check)));
    return { status: "created", noteId };
  } catch (error) {
    return { status: "blocked", operationId, reason: blockedReasonOf(error) };
  }
}

/** Finds both files a name of their own, and writes them. */
async function place(
  data: DataLayerInternals,
  request: InkCreationRequest,
  files: InkCreationFiles,
  check: () => void,
): Promise<void> {
  const { operationId, noteId, title } = request;
  const folder = validateVaultRelativePath(request.subdir, true);
  if (folder === null) throw new InkFileOperationError("invalid-input");
  // An id that several notes share is as much taken as one that a single note has.
  if (data.index.getNoteMeta(noteId) || data.index.isDuplicateNoteId(noteId)) {
    throw new InkFileOperationError("collision");
  }
  const subdir = knownFolder(data, data.getSubdirForType("ink", folder));
  // The callback may run more than once: an "already exists" error from it leads to the next name.
  // With a stray "Ink.ink.json" in the vault, "Ink.md" is given up and the note becomes
  // "Ink-2.md".
  await data._withFreeFilename(subdir, noteFilenameForTitle(title), {}, async ({ path }) => {
    // The whole path stands in as the file name, with an empty folder. `parseInkCreationIntent`
    // does the same and compares the result.
    const pair = inkSidecarPaths({ type: "ink", subdir: "", filename: path });
    if (!pair) throw new InkFileOperationError("invalid-input");
    // Both files have to be allowed before either is saved, or a refusal for the second would come
    // with the first already begun.
    data.workspace.policy.assertCanMutate(pair.wrapperPath, "create");
    data.workspace.policy.assertCanMutate(pair.sidecarPath, "sidecar");
    // The index is asked as well as the disk, because a note can own a sidecar path whose file is
    // missing.
    const isTaken = data.index.listInkSidecarOwners(pair.sidecarPath).length > 0;
    // Handwriting that lost its note keeps its name.
    if (isTaken || (await data.fs.stat(pair.sidecarPath))) throw alreadyExistsError();
    // The last point where stopping leaves no trace. Once the intent is saved, a resume would go
    // on with the note.
    check();
    const intent = createInkCreationIntent({ operationId, noteId, ...pair }, files);
    await saveInkCreation(data, intent, files);
    await finish(data, intent, files, check);
  });
}

/** Does what is left to do, whatever a crash has left. The caller has the note's turn. */
async function finish(
  data: DataLayerInternals,
  intent: InkCreationIntent,
  files: InkCreationFiles,
  check: () => void,
): Promise<void> {
  const { operationId, noteId, wrapperPath, sidecarPath } = intent;
  const known = data.index.getNoteMeta(noteId);
  // On a resume the index may know the note already, from the first attempt. That is fine at the
  // intended path, but the same id anywhere else belongs to another file.
  if (known && notePath(known) !== wrapperPath) throw new InkFileOperationError("collision");
  // Comes before either file is written, so that a note found half made is known to be pending.
  await beginInkLifecycleOperation(data, noteId, operationId, "legacy", check);
  // The note comes last: nobody shall see one without its handwriting.
  await writeOnce(data, sidecarPath, files.sidecar);
  // Stopping here or below leaves the saved files and the pending lifecycle record, which is what
  // a resume needs.
  check();
  await writeOnce(data, wrapperPath, files.wrapper);
  check();
  await publish(data, intent);
  // The order of these three matters. The completed record comes first, so that a repeated request
  // finds it. The lifecycle ends next, and the saved files go last, because a resume still needs
  // them as long as the lifecycle is pending.
  await completeInkCreation(data, intent);
  await finishInkLifecycleOperation(data, noteId, operationId, "active", check);
  await clearInkCreation(data, operationId);
}

/**
 * Can be repeated: a file that already has exactly these bytes counts as written, and one with
 * other bytes stops the creation without being touched.
 */
async function writeOnce(data: DataLayerInternals, path: string, bytes: Uint8Array): Promise<void> {
  const { fs } = data;
  if (await fs.stat(path)) {
    // Written before the crash. Anything else there is somebody's own.
    if (sameBytes(await fs.read(path), bytes)) return;
    throw new InkFileOperationError("collision");
  }
  await data._mutateSynced([path], () => fs.writeNew(path, bytes));
}

async function publish(data: DataLayerInternals, { wrapperPath, sidecarPath, noteId }: InkCreationIntent) {
  const { index, fs } = data;
  // Both paths go into one batch, so the index reports the wrapper and its sidecar together.
  const batch = createIndexChangeBatch("ink-create");
  await index.reindexVaultPath(fs, wrapperPath, "created", batch, { authoritative: true });
  const note = index.getNoteMeta(noteId);
  // The note is looked up again after the reindexing, because its folder comes from the index
  // entry and not from the intent.
  if (note) addFolders(data, batch, note.subdir);
  recordPathChange(batch, sidecarPath, "created");
  await index.commitAndSaveIndexChanges(batch, { deferSave: true });
}

function encodeSheet({ initialSheet, noteId }: InkCreationRequest): Uint8Array {
  // The wrapper gets the request's note id, so a sheet with another id would make a pair that
  // doesn't match.
  if (initialSheet.id !== noteId) throw new InkFileOperationError("invalid-input");
  return encodeInkDocument(initialSheet);
}

function wrapperOf(data: DataLayerInternals, request: InkCreationRequest): Uint8Array {
  const { noteId, title, createdAt, tags = [], body = "" } = request;
  // One time serves for both fields: a `createdAt` of 0 gives "1970-01-01T00:00:00.000Z" as
  // created and as updated.
  const created = new Date(createdAt).toISOString();
  // Empty tags leave no `tags` field at all. The caller's own properties come last, after a check
  // that refuses those the application writes itself, such as `type`.
  const header = recordFrom<FrontmatterValue | undefined>([
    ...Object.entries({ id: noteId, title, created, updated: created, type: "ink" }),
    ...Object.entries(tags.length > 0 ? { tags: [...tags] } : {}),
    ...Object.entries(checkInkCreationProperties(request.properties)),
  ]);
  return serializeNoteFile(header, data._normalizeBlockIdsForWrite(body));
}

/**
 * Errors that are expected become a reason without a word in the console. Anything else is logged,
 * since "storage" alone wouldn't tell what happened.
 */
function blockedReasonOf(error: unknown): InkBlockedReason {
  if (error instanceof InkFileOperationError) return error.code;
  if (error instanceof InkFormatError) return "invalid-input";
  if (error instanceof WorkspacePolicyError) return "inaccessible";
  if (error instanceof VaultWriterUnavailableError) return "writer-unavailable";
  console.warn("An ink note could not be written", error);
  return "storage";
}
