import { hashOfShareBlob, shareBlobRef } from "../../shared/account/revision-names";
import type {
  ShareBlobPut,
  ShareFileAddress,
  ShareFileRevision,
  ShareOperation,
  ShareRevisionDelete,
  ShareRevisionPut,
} from "../../shared/account/share-frames";
import type { ShareRole } from "../../shared/account/share-records";
import type { StoredRevision, StreamRecords } from "../records/stream-records";
import { isDeletion, type PutRequest } from "../streams/revision-rules";
import { FRAME_OVERHEAD, readContent } from "./sealed-content";

export type ShareWriteFrame = ShareRevisionPut | ShareBlobPut | ShareRevisionDelete;

/** What the frames of a line have in common. */
export interface ShareScope {
  readonly shareSpaceId: string;
  readonly keyGeneration: number;
}

export const WRITE_OPERATIONS: Readonly<Record<ShareWriteFrame["type"], ShareOperation>> = {
  "share-file-revision-put": "put",
  "share-file-blob-put": "blob-put",
  "share-file-revision-delete": "delete",
};

/** Where a file of a share lies in its stream. No id of a root has a slash. */
export function streamAddress({ rootScopeId, pathToken }: Omit<ShareFileAddress, "shareSpaceId">): string {
  return `${rootScopeId}/${pathToken}`;
}

/** The root of such an address. */
export function rootIn(address: string): string {
  return address.slice(0, address.indexOf("/"));
}

/** Who writes, as the server knows them: members see the role. */
export function shareAuthor(role: ShareRole, userId: string, deviceId: string): string {
  return `${role}/${userId}/${deviceId}`;
}

/** A stored revision as members get it. Its content is read, unless the caller has it. */
export function toShareRevision(
  records: StreamRecords,
  { shareSpaceId, keyGeneration }: ShareScope,
  revision: StoredRevision,
  content: string | null = readContent(records, revision),
): ShareFileRevision {
  const { address, revId, parentRevId, mergeParentRevId, blobHash, meta, author, clock, createdAt } = revision;
  const rootScopeId = rootIn(address);
  return {
    shareSpaceId,
    rootScopeId,
    pathToken: address.slice(rootScopeId.length + 1),
    keyGeneration,
    revId,
    parentRevId,
    mergeParentRevId,
    encryptedContent: content,
    blobRef: blobHash === null ? null : shareBlobRef(shareSpaceId, blobHash),
    encryptedMeta: meta,
    deleted: isDeletion(revision),
    serverClock: clock,
    createdAt,
    authorRole: author.startsWith("owner/") ? "owner" : "editor",
  };
}

/** At most what a revision takes in a frame, in bytes. */
export function shareSizeInFrame({ encryptedContent, encryptedMeta, pathToken }: ShareFileRevision): number {
  return FRAME_OVERHEAD + (encryptedContent?.length ?? 0) + encryptedMeta.length + 6 * pathToken.length;
}

/** Null when the blob is none of this share. */
export function toSharePutRequest(frame: ShareWriteFrame, author: string): PutRequest | null {
  const { shareSpaceId, baseRevId, mergeParentRevId, clientSeq, encryptedMeta: meta } = frame;
  const blobHash = frame.type === "share-file-blob-put" ? hashOfShareBlob(shareSpaceId, frame.blobRef) : null;
  if (frame.type === "share-file-blob-put" && blobHash === null) return null;
  const content = frame.type === "share-file-revision-put" ? Buffer.from(frame.encryptedContent, "base64") : null;
  const address = streamAddress(frame);
  return { address, baseRevId, mergeParentRevId, clientSeq, content, blobHash, meta, author };
}
