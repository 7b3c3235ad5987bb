/*
 * Hashes, seals, opens and unpacks long content, either as a task in a worker or called directly
 * where there are none. `doLongContentTask` picks the work by the task's kind. The functions below
 * it are also what `long-content.ts` falls back on without workers, so both ways must give the
 * same result.
 */
import { hashOf } from "../../../shared/json/digest";
import type { TaskContext } from "../../import/worker-task";
import type { FilePayloadMeta } from "../../records/sync/file-payload";
import { gunzipWithLimit } from "./gzip";
import { type ContentToSeal, openContent, type SealedContent, sealContent } from "./payload";

/** What is done with the content of a video. */
export type LongContentTask =
  | { readonly kind: "hash"; readonly bytes: Uint8Array<ArrayBuffer> | Blob }
  | { readonly kind: "seal"; readonly vaultKey: Uint8Array; readonly content: ContentToSeal }
  | { readonly kind: "open"; readonly vaultKey: Uint8Array; readonly content: ContentToOpen }
  | { readonly kind: "unpack"; readonly packed: Uint8Array<ArrayBuffer>; readonly size: number };

export interface UnpackedContent {
  readonly bytes: Uint8Array;
  /**
   * Hash of the unpacked bytes, not of the packed ones.
   */
  readonly contentHash: string;
}

export interface ContentToOpen {
  readonly vaultId: string;
  readonly meta: FilePayloadMeta;
  readonly sealed: Blob;
}

/** Does it for a window, which gets sealed bytes only as a reference to them. */
export async function doLongContentTask(
  task: LongContentTask,
  { handOver }: Pick<TaskContext<never>, "handOver">,
): Promise<string | SealedContent | Uint8Array | UnpackedContent> {
  switch (task.kind) {
    case "hash":
      return task.bytes instanceof Blob ? hashOfBlob(task.bytes) : hashOf(task.bytes);
    case "seal": {
      const sealed = await sealContent(task.vaultKey, task.content);
      // The spread comes first, so that the Blob replaces the bytes in `content`.
      return { ...sealed, content: new Blob([sealed.content as Uint8Array<ArrayBuffer>]) };
    }
    case "open": {
      const bytes = await openBlob(task.vaultKey, task.content);
      handOver(bytes);
      return bytes;
    }
    case "unpack": {
      const unpacked = await unpack(task.packed, task.size);
      // The hash must be finished by now, since `unpack` reads the same bytes for it.
      handOver(unpacked.bytes);
      return unpacked;
    }
  }
}

export async function unpack(packed: Uint8Array, size: number): Promise<UnpackedContent> {
  // `size` is only an upper bound. With 10, eleven bytes fail with a RangeError, but nine come
  // through, and only their hash can tell the difference.
  const bytes = await gunzipWithLimit(packed, size);
  return { bytes, contentHash: await hashOf(bytes) };
}

export async function hashOfBlob(blob: Blob): Promise<string> {
  return hashOf(new Uint8Array(await blob.arrayBuffer()));
}

export async function openBlob(vaultKey: Uint8Array, { vaultId, meta, sealed }: ContentToOpen): Promise<Uint8Array> {
  // The whole Blob is read into memory here, as `openContent` takes only bytes.
  return openContent(vaultKey, vaultId, meta, new Uint8Array(await sealed.arrayBuffer()));
}
