import { bytesIn } from "../../shared/account/checks";
import { hashOfVaultBlob, vaultBlobRef } from "../../shared/account/revision-names";
import type { FileRevision, FileRevisionPut, FileRevisionRename } from "../../shared/account/vault-frames";
import type { StoredRevision, StreamRecords } from "../records/stream-records";
import { isDeletion, type MoveRequest, type PutRequest } from "../streams/revision-rules";
import { FRAME_OVERHEAD, readContent } from "./sealed-content";

/** A stored revision as the devices of its vault get it. Its content is read, unless the caller has it. */
export function toFileRevision(
  records: StreamRecords,
  vaultId: string,
  revision: StoredRevision,
  content: string | null = readContent(records, revision),
): FileRevision {
  const { address, revId, parentRevId, mergeParentRevId, blobHash, meta, author, clock, createdAt } = revision;
  return {
    vaultId,
    path: address,
    revId,
    parentRevId,
    mergeParentRevId,
    encryptedContent: content,
    blobRef: blobHash === null ? null : vaultBlobRef(vaultId, blobHash),
    encryptedMeta: meta,
    deleted: isDeletion(revision),
    deviceId: author,
    serverClock: clock,
    createdAt,
  };
}

/** At most what a revision takes in a frame, in bytes. */
export function sizeInFrame({ encryptedContent, path, encryptedMeta }: FileRevision): number {
  // Some characters take an escape of six.
  return FRAME_OVERHEAD + (encryptedContent?.length ?? 0) + 6 * (path.length + encryptedMeta.length);
}

/** Null when the content is no base64, or the blob none of this vault. */
export function toPutRequest(frame: FileRevisionPut, author: string): PutRequest | null {
  const { vaultId, path, baseRevId, clientSeq, encryptedContent, isUpdate, blobRef = null, encryptedMeta } = frame;
  const blobHash = blobRef === null ? null : hashOfVaultBlob(vaultId, blobRef);
  const content = encryptedContent === null ? null : Buffer.from(encryptedContent, "base64");
  // The decoder leaves out what it can't read.
  const isWhole = content === null || content.length === bytesIn(encryptedContent!);
  if (!isWhole || (blobRef !== null && blobHash === null)) return null;
  return {
    address: path,
    baseRevId,
    mergeParentRevId: null,
    clientSeq,
    content,
    ...(isUpdate && { isUpdate }),
    blobHash,
    meta: encryptedMeta,
    author,
  };
}

export function toMoveRequest(frame: FileRevisionRename, author: string): MoveRequest {
  const { fromPath, toPath, fromBaseRevId, toBaseRevId, clientSeq, encryptedMeta, encryptedMetaDelete } = frame;
  return {
    fromAddress: fromPath,
    toAddress: toPath,
    fromBaseRevId,
    toBaseRevId,
    clientSeq,
    meta: encryptedMeta,
    metaOfDeletion: encryptedMetaDelete,
    author,
  };
}
