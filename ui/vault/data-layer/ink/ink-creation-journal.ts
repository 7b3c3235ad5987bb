/*
 * Keeps a journal of ink note creations, so that one a crash has cut short can be gone on with. An
 * operation has a folder under `pending` with the bytes of both files and, written last, an intent
 * that names their paths and carries a hash over them. Reading it back gives null without an
 * intent, and throws when the parts don't fit together. A finished creation leaves a small record
 * under `completed`, outside the pending folder, so that clearing the one doesn't lose the other.
 */
import { fileNameOf, folderOf } from "../../../../shared/fs/paths";
import { sha256Hex } from "../../../../shared/json/digest";
import { checkInkRecord } from "../../../records/ink/check-record";
import { INK_LIMITS } from "../../../records/ink/constants";
import { InkFileOperationError } from "../../../records/ink/errors";
import { isInkOperationId } from "../../../records/ink/lifecycle";
import { type InkPair, inkSidecarPaths } from "../../../records/ink/note-paths";
import { readInkJson } from "../../../records/ink/read-json";
import type { DataLayerInternals } from "../internals";
import { STATE_FOLDER } from "../vault-files";
import { readFileExactly } from "../writing/exact-files";
import { listStateRecords } from "../writing/state-records";

const ROOT = `${STATE_FOLDER}/ink-creation`;
export const INK_CREATION_PENDING = `${ROOT}/pending`;
/**
 * Bounds what is read for an intent, pending or completed, before it is parsed. The saved note
 * files have a limit of their own, `INK_LIMITS.bytes`.
 */
const MAX_INTENT_BYTES = 64 * 1024;
const MAX_TEXT = 4096;

/** A new ink note that is being written. Its two files lie beside it until both are in the vault. */
export interface InkCreationIntent extends InkPair {
  readonly version: 1;
  readonly kind: "create";
  readonly operationId: string;
  readonly noteId: string;
  /** Ties the saved files to the note and its folder. */
  readonly requestHash: string;
  readonly stage: "saved" | "complete";
}

export interface InkCreationFiles {
  readonly wrapper: Uint8Array;
  readonly sidecar: Uint8Array;
}

type Files = Pick<DataLayerInternals, "fs">;

/**
 * The same eight fields that `createInkCreationIntent` sets. A field added to the intent has to be
 * added here too, as the parsed record is checked against this list.
 */
const KEYS = ["version", "kind", "operationId", "noteId", "requestHash", "wrapperPath", "sidecarPath", "stage"];

export function createInkCreationIntent(
  note: Pick<InkCreationIntent, "operationId" | "noteId" | "wrapperPath" | "sidecarPath">,
  files: InkCreationFiles,
): InkCreationIntent {
  const { operationId, noteId, wrapperPath, sidecarPath } = note;
  const requestHash = requestHashOf(noteId, wrapperPath, files);
  return { version: 1, kind: "create", operationId, noteId, requestHash, wrapperPath, sidecarPath, stage: "saved" };
}

/**
 * Hashes the note id, the folder and the hashes of both files. Only the folder of the wrapper's
 * path goes in: "Work/Ink.md" and "Work/Ink-2.md" count the same here. The order of the keys in
 * the JSON is part of the result, so changing it would make creations that are already saved look
 * broken.
 */
function requestHashOf(noteId: string, wrapperPath: string, { wrapper, sidecar }: InkCreationFiles): string {
  const wrapperHash = sha256Hex(wrapper);
  return sha256Hex(
    JSON.stringify({ noteId, subdir: folderOf(wrapperPath), wrapperHash, sidecarHash: sha256Hex(sidecar) }),
  );
}

/** Throws for a record that can't be trusted. */
export function parseInkCreationIntent(bytes: Uint8Array): InkCreationIntent {
  try {
    const intent = checkInkRecord(readInkJson(bytes, { maxStringLength: MAX_TEXT }), KEYS) as Record<string, unknown> &
      InkCreationIntent;
    const { version, kind, operationId, noteId, requestHash, wrapperPath, sidecarPath, stage } = intent;
    // The sidecar's path is worked out again from the wrapper's, with the whole path as the file
    // name, just as when the pair was made. A record whose two paths don't belong together is
    // refused.
    const pair = inkSidecarPaths({ type: "ink", subdir: "", filename: wrapperPath });
    const isSound =
      version === 1 &&
      kind === "create" &&
      isInkOperationId(operationId) &&
      isInkOperationId(noteId) &&
      /^[a-f0-9]{64}$/.test(requestHash) &&
      pair?.sidecarPath === sidecarPath &&
      (stage === "saved" || stage === "complete");
    if (isSound) return intent;
  } catch {
    // Whatever is wrong with the file, its reader learns the same.
  }
  throw new InkFileOperationError("operation-conflict");
}

export async function saveInkCreation(
  { fs }: Files,
  intent: InkCreationIntent,
  { wrapper, sidecar }: InkCreationFiles,
): Promise<void> {
  // The operation id is the folder's name, so saving the same operation again writes over its own
  // three files.
  const folder = `${INK_CREATION_PENDING}/${intent.operationId}`;
  await fs.write(`${folder}/wrapper.bytes`, wrapper);
  await fs.write(`${folder}/sidecar.bytes`, sidecar);
  // Last: without it, nothing was begun.
  await fs.write(`${folder}/intent.json`, encode(intent));
}

/** Null when there is no such operation. */
export async function readInkCreation(
  files: Files,
  operationId: string,
  check: () => void,
): Promise<{ readonly intent: InkCreationIntent; readonly files: InkCreationFiles } | null> {
  const folder = `${INK_CREATION_PENDING}/${operationId}`;
  const intentBytes = await readFileExactly(files.fs, `${folder}/intent.json`, MAX_INTENT_BYTES, check);
  // Saved bytes without an intent count as nothing: the crash came before the last write of
  // `saveInkCreation`, and the vault's own files weren't touched yet.
  if (!intentBytes) return null;
  const intent = parseInkCreationIntent(intentBytes);
  const wrapper = await readFileExactly(files.fs, `${folder}/wrapper.bytes`, INK_LIMITS.bytes, check);
  const sidecar = await readFileExactly(files.fs, `${folder}/sidecar.bytes`, INK_LIMITS.bytes, check);
  // The id inside must be that of the folder, both files must be there, and their bytes must still
  // give the hash from when they were saved. A half-written or changed file thus ends in a
  // conflict instead of in the vault.
  const isWhole =
    intent.operationId === operationId &&
    wrapper !== null &&
    sidecar !== null &&
    intent.requestHash === requestHashOf(intent.noteId, intent.wrapperPath, { wrapper, sidecar });
  if (!isWhole) throw new InkFileOperationError("operation-conflict");
  return { intent, files: { wrapper, sidecar } };
}

export async function completeInkCreation({ fs }: Files, intent: InkCreationIntent): Promise<void> {
  // Written beside the pending folder, not over its intent, which keeps the stage "saved".
  await fs.write(completedPath(intent.operationId), encode({ ...intent, stage: "complete" }));
}

export async function readCompletedInkCreation(
  { fs }: Files,
  operationId: string,
  check: () => void,
): Promise<InkCreationIntent | null> {
  const bytes = await readFileExactly(fs, completedPath(operationId), MAX_INTENT_BYTES, check);
  // A missing record is passed on as null, while a damaged one throws.
  return bytes && parseInkCreationIntent(bytes);
}

/** What is left of a finished creation harms nobody. */
export async function clearInkCreation({ fs }: Files, operationId: string): Promise<void> {
  // A failed delete is swallowed, since the note is already made, or was never begun, when this
  // runs.
  await fs.deleteDir(`${INK_CREATION_PENDING}/${operationId}`, { recursive: true }).catch(() => {});
}

/** Only this run can ask for one of its own creations again. */
export async function clearCompletedInkCreations({ fs }: Files, begun: ReadonlySet<string>): Promise<void> {
  for (const path of await listStateRecords({ fs }, `${ROOT}/completed`)) {
    // The file name without its ending is the operation id: "abc.json" stays if `begun` has "abc",
    // and goes otherwise.
    if (!begun.has(fileNameOf(path).replace(/\.json$/, ""))) await fs.delete(path);
  }
}

function completedPath(operationId: string): string {
  return `${ROOT}/completed/${operationId}.json`;
}

function encode(intent: InkCreationIntent): Uint8Array<ArrayBuffer> {
  return new TextEncoder().encode(JSON.stringify(intent));
}
