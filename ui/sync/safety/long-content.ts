import { isErrorNamed } from "../../../shared/fs/errors";
import { isLong } from "../../../shared/fs/hand-over";
import { hashOf } from "../../../shared/json/digest";
import { runTask } from "../../import/worker-task";
import type { SealOptions } from "../../records/locked-notes/sealed-envelope";
import type { FilePayloadPlace } from "../../records/sync/file-payload";
import {
  type ContentToOpen,
  hashOfBlob,
  type LongContentTask,
  openBlob,
  type UnpackedContent,
  unpack,
} from "./long-content-tasks";
import {
  type ContentToSeal,
  type DecodedFilePayload,
  decodeFilePayload,
  FilePayloadError,
  openContent,
  openFileMeta,
  type SealedBytes,
  type SealedContent,
  sealContent,
} from "./payload";

// A video's bytes take the window's time wherever they are only copied. All of this happens beside it.

/** The SHA-256 of a video. Bytes that are given are gone afterwards. */
export function hashLongContent(bytes: Uint8Array<ArrayBuffer> | Blob): Promise<string> {
  if (hasWorkers()) return inWorker({ kind: "hash", bytes }, bytes);
  return bytes instanceof Blob ? hashOfBlob(bytes) : hashOf(bytes);
}

/** Seals a video, whose bytes are gone afterwards. */
export function sealLongContent(
  vaultKey: Uint8Array,
  content: ContentToSeal,
  options?: SealOptions,
): Promise<SealedContent> {
  if (hasWorkers()) return inWorker({ kind: "seal", vaultKey, content }, content.bytes);
  return sealContent(vaultKey, content, options);
}

/** Does the same as `decodeFilePayload`, also with a video. */
export async function decodeRevision(
  vaultKey: Uint8Array,
  place: FilePayloadPlace,
  content: string | SealedBytes | null,
  encryptedMeta: string,
): Promise<DecodedFilePayload> {
  if (!(content instanceof Blob)) return decodeFilePayload(vaultKey, place, content, encryptedMeta, openFromFrame);
  const meta = await openFileMeta(vaultKey, place, encryptedMeta);
  return { bytes: await openLongContent(vaultKey, { vaultId: place.vaultId, meta, sealed: content }), meta };
}

/** A short frame may hold a long table. */
const openFromFrame: typeof openContent = (vaultKey, vaultId, meta, sealed) =>
  meta.compression !== "identity" && isLong({ length: meta.size })
    ? openLongContent(vaultKey, { vaultId, meta, sealed: new Blob([sealed as Uint8Array<ArrayBuffer>]) })
    : openContent(vaultKey, vaultId, meta, sealed);

/** Unpacks what may hold far more than its length tells, but no more than `size` bytes. The packed ones are gone then. */
export function unpackContent(packed: Uint8Array<ArrayBuffer>, size: number): Promise<UnpackedContent> {
  return isLong({ length: size }) && hasWorkers()
    ? inWorker({ kind: "unpack", packed, size }, packed)
    : unpack(packed, size);
}

async function openLongContent(vaultKey: Uint8Array, content: ContentToOpen): Promise<Uint8Array> {
  if (!hasWorkers()) return openBlob(vaultKey, content);
  try {
    return await inWorker({ kind: "open", vaultKey, content }, content.sealed);
  } catch (error) {
    if (!isErrorNamed(error, "FilePayloadError")) throw error;
    const { stage, message } = error as FilePayloadError;
    throw new FilePayloadError(stage, message, error);
  }
}

function hasWorkers(): boolean {
  return typeof Worker !== "undefined";
}

/** The worker ends with its task, and gives back the memory of all that it held. */
function inWorker<Result>(task: LongContentTask, bytes: Uint8Array<ArrayBuffer> | Blob): Promise<Result> {
  const start = () => new Worker(new URL("./long-content-worker.ts", import.meta.url), { type: "module" });
  return runTask(start, task, { transfer: bytes instanceof Blob ? [] : [bytes.buffer] });
}
