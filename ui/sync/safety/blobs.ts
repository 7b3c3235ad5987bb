import type { BlobErrorCode } from "../../../shared/account/codes";
import { ACCOUNT_LIMITS } from "../../../shared/account/limits";
import { hashOfVaultBlob, vaultBlobRef } from "../../../shared/account/revision-names";
import { hashOf } from "../../../shared/json/digest";
import { syncedFileKind } from "../../records/sync/path-kinds";
import { hashLongContent } from "./long-content";
import type { SealedBytes } from "./payload";

/** Sealed content that is too long for a frame, as it goes to the server by itself. */
export interface SealedBlob {
  readonly blobRef: string;
  /** SHA-256 of the sealed bytes. */
  readonly hash: string;
  readonly size: number;
  readonly bytes: SealedBytes;
}

/** The server has no room for it, wants none of it, or doesn't have it. */
export class BlobRefusedError extends Error {
  override readonly name = "BlobRefusedError";

  constructor(readonly code: BlobErrorCode) {
    super(`The server refused a file's content: ${code}.`);
  }
}

/** Whether so many sealed bytes travel beside the frames. Files that merge never do: their versions must be at hand. */
export function travelsAsBlob(path: string, size: number, longest: number = ACCOUNT_LIMITS.maxInlineContentLength) {
  return 4 * Math.ceil(size / 3) > longest && syncedFileKind(path) === "opaque";
}

export async function blobOfContent(vaultId: string, bytes: SealedBytes): Promise<SealedBlob> {
  const hash = await hashOfSealed(bytes);
  return { blobRef: vaultBlobRef(vaultId, hash), hash, size: bytes instanceof Blob ? bytes.size : bytes.length, bytes };
}

function hashOfSealed(bytes: SealedBytes): Promise<string> {
  return bytes instanceof Blob ? hashLongContent(bytes) : hashOf(bytes);
}

/** The sealed content that a revision refers to. Fails for any other bytes, whoever sent them. */
export async function contentOfBlob<Bytes extends SealedBytes>(
  vaultId: string,
  blobRef: string,
  bytes: Bytes,
): Promise<Bytes> {
  const hash = hashOfVaultBlob(vaultId, blobRef);
  if (hash === null) throw new Error("normal file revision has no blob reference");
  if ((await hashOfSealed(bytes)) !== hash) throw new Error("normal file blob ciphertext hash mismatch");
  return bytes;
}
