/*
 * Moves sealed content to and from the server in two steps. A question to the server yields a URL,
 * then the transfer carries the bytes there or back. A refusal ends either way before any bytes
 * move.
 */
import type {
  BlobDownloadResponse,
  BlobError,
  BlobUploadResponse,
  VaultServerFrame,
} from "../../../shared/account/vault-frames";
import { BlobRefusedError, contentOfBlob, type SealedBlob } from "../safety/blobs";
import type { SealedBytes } from "../safety/payload";
import type { Questions } from "./questions";

/** Brings sealed bytes to an address of the server, and back from one. */
export interface BlobTransfer {
  upload(url: string, bytes: SealedBytes): Promise<void>;
  download(url: string): Promise<SealedBytes>;
}

interface BlobPorts {
  readonly vaultId: string;
  readonly transfer: BlobTransfer;
  readonly questions: Questions;
}

/**
 * Resolves only once the transfer is through, and a failure of either step rejects to the caller.
 */
export async function uploadContent(
  { vaultId, transfer, questions }: BlobPorts,
  path: string,
  { blobRef, hash, size, bytes }: SealedBlob,
): Promise<void> {
  // Other frames may arrive meanwhile, so the blobRef ties an answer or a refusal to this content.
  const answer = await questions.ask(
    { type: "blob-upload-request", vaultId, fileId: path, hash, size },
    (frame): frame is BlobUploadResponse | BlobError =>
      (frame.type === "blob-upload-response" || isBlobError(frame)) && frame.blobRef === blobRef,
  );
  if (answer.type === "error") throw new BlobRefusedError(answer.code);
  await transfer.upload(answer.uploadUrl, bytes);
}

/** The sealed content that a revision refers to; undefined when the path has a newer one. */
export async function downloadContent(
  { vaultId, transfer, questions }: BlobPorts,
  { path, revId, blobRef }: { readonly path: string; readonly revId: string; readonly blobRef: string },
): Promise<SealedBytes | undefined> {
  const answer = await questions.ask(
    { type: "blob-download-request", vaultId, fileId: path, revId, blobRef },
    (frame): frame is BlobDownloadResponse | BlobError =>
      (frame.type === "blob-download-response" || isBlobError(frame)) && frame.blobRef === blobRef,
  );
  if (answer.type === "error") {
    // Only this refusal becomes a result. With any other code the caller gets a BlobRefusedError.
    if (answer.code === "staleHead") return undefined;
    throw new BlobRefusedError(answer.code);
  }
  return contentOfBlob(vaultId, blobRef, await transfer.download(answer.downloadUrl));
}

/**
 * An error frame without a fileId doesn't count as an answer here, whatever its code.
 */
function isBlobError(frame: VaultServerFrame): frame is BlobError {
  return frame.type === "error" && "fileId" in frame;
}
