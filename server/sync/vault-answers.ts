/*
 * Answers what a device asks about its vault without storing a revision: the heads of files, the
 * ancestors of a revision, and where a blob can be sent or fetched. One function picks the answer
 * by the type of the question and returns frames, which the vault's line then sends. A question
 * about a blob that can't be granted gets an error frame as its answer, so the line stays open.
 * Records, room and grants are looked up by the stream of the opened vault, while the vault's id
 * goes into the frames and blob names.
 */
import type { BlobErrorCode } from "../../shared/account/codes";
import { ACCOUNT_LIMITS } from "../../shared/account/limits";
import { hashOfVaultBlob, vaultBlobRef } from "../../shared/account/revision-names";
import type {
  BlobDownloadRequest,
  BlobError,
  BlobUploadRequest,
  FileHeadsGet,
  FileRevisionLineageGet,
  VaultServerFrame,
} from "../../shared/account/vault-frames";
import type { Caller } from "../accounts/accounts";
import { isDeletion } from "../streams/revision-rules";
import type { LineContext } from "./line-context";
import { toFileRevision } from "./vault-frames";

/** A vault that somebody has shown to be theirs. */
export interface OpenedVault {
  readonly vaultId: string;
  readonly stream: number;
  readonly caller: Caller;
}

export type VaultQuestion = FileHeadsGet | FileRevisionLineageGet | BlobUploadRequest | BlobDownloadRequest;

export function answerVaultQuestion(
  sources: LineContext,
  vault: OpenedVault,
  question: VaultQuestion,
): readonly VaultServerFrame[] {
  switch (question.type) {
    case "file-heads-get":
      // Gives one frame for each path in the order asked. A path without a head gets a null
      // revision, and an empty list gets no answer at all.
      return question.paths.map((path) => headOf(sources, vault, path));
    case "file-revision-lineage-get":
      return [lineageOf(sources, vault, question)];
    case "blob-upload-request":
      return [offerUpload(sources, vault, question)];
    case "blob-download-request":
      return [offerDownload(sources, vault, question)];
  }
}

function headOf({ records }: LineContext, { vaultId, stream }: OpenedVault, path: string): VaultServerFrame {
  const head = records.head(stream, path);
  return { type: "file-head", vaultId, path, revision: head ? toFileRevision(records, vaultId, head) : null };
}

function lineageOf(
  { rules }: LineContext,
  { vaultId, stream }: OpenedVault,
  { requestId, path, headRevId, stopAtRevId }: FileRevisionLineageGet,
): VaultServerFrame {
  // The path plays no part in the walk and only goes back with the answer. So the ancestors of a
  // moved file reach back to revisions under its former path.
  const ancestors = rules
    .ancestors(stream, headRevId, stopAtRevId, ACCOUNT_LIMITS.maxLineageAncestors)
    .map((ancestor) => {
      const { revId, parentRevId, meta } = ancestor;
      return { revId, parentRevId, encryptedMeta: meta, deleted: isDeletion(ancestor) };
    });
  return { type: "file-revision-lineage", vaultId, requestId, path, headRevId, ancestors };
}

function offerUpload(
  { roomFor, grants }: LineContext,
  { vaultId, stream, caller }: OpenedVault,
  { fileId, hash, size }: BlobUploadRequest,
): VaultServerFrame {
  const blobRef = vaultBlobRef(vaultId, hash);
  // The size is the one the client states. It is held against the fixed limit first, so that a
  // blob that could never be taken isn't reported as a lack of room.
  if (size > ACCOUNT_LIMITS.maxBlobBytes) return refusal(vaultId, fileId, blobRef, "blobTooLarge");
  if (roomFor(stream, size, "blobs") !== "enough") return refusal(vaultId, fileId, blobRef, "blobLimitExceeded");
  const uploadUrl = grants.grant({ kind: "upload", stream, hash, size, caller });
  return { type: "blob-upload-response", vaultId, fileId, uploadUrl, blobRef };
}

function offerDownload(
  { records, grants }: LineContext,
  { vaultId, stream, caller }: OpenedVault,
  { fileId, revId, blobRef }: BlobDownloadRequest,
): VaultServerFrame {
  const hash = hashOfVaultBlob(vaultId, blobRef);
  if (hash === null) return refusal(vaultId, fileId, blobRef, "blobForbidden");
  const head = records.head(stream, fileId);
  // A path without any head ends here too, since undefined never equals the id that was asked for.
  if (head?.revId !== revId) return refusal(vaultId, fileId, blobRef, "staleHead");
  // The blob has to be the one that the head names. Another hash of the same vault counts as
  // unavailable, even if its bytes are stored.
  const size = head.blobHash === hash ? records.blobSize(stream, hash) : undefined;
  if (size === undefined) return refusal(vaultId, fileId, blobRef, "blobUnavailable");
  const downloadUrl = grants.grant({ kind: "download", stream, hash, size, caller });
  return { type: "blob-download-response", vaultId, blobRef, downloadUrl };
}

function refusal(vaultId: string, fileId: string, blobRef: string, code: BlobErrorCode): BlobError {
  return { type: "error", vaultId, code, message: BLOB_ERRORS[code], fileId, blobRef };
}

const BLOB_ERRORS: Readonly<Record<BlobErrorCode, string>> = {
  blobUnavailable: "The server doesn't have this content.",
  blobTooLarge: "The file is too large for the server.",
  blobForbidden: "This content belongs to another vault.",
  badRequest: "The server didn't understand the request.",
  blobLimitExceeded: "There is no room left on the server.",
  staleHead: "The file has changed meanwhile.",
};
