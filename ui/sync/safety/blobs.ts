import { ACCOUNT_LIMITS } from "../../../shared/account/limits";
import { hashOfVaultBlob, vaultBlobRef } from "../../../shared/account/revision-names";
import { fromBase64, toBase64 } from "../../../shared/base64";
import { hashOf } from "../../../shared/json/digest";
import { syncedFileKind } from "../records/path-kinds";

/** Sealed content that is too long for a frame, as it goes to the server by itself. */
export interface SealedBlob {
  readonly blobRef: string;
  /** SHA-256 of the sealed bytes. */
  readonly hash: string;
  readonly bytes: Uint8Array;
}

/** Whether sealed content travels beside the frames. Files that merge never do: their versions must be at hand. */
export function travelsAsBlob(path: string, encryptedContent: string | null): encryptedContent is string {
  return (
    encryptedContent !== null &&
    encryptedContent.length > ACCOUNT_LIMITS.maxInlineContentLength &&
    syncedFileKind(path) === "opaque"
  );
}

export async function blobOfContent(vaultId: string, encryptedContent: string): Promise<SealedBlob> {
  const bytes = fromBase64(encryptedContent);
  const hash = await hashOf(bytes);
  return { blobRef: vaultBlobRef(vaultId, hash), hash, bytes };
}

/** The sealed content that a revision refers to. Fails for any other bytes, whoever sent them. */
export async function contentOfBlob(vaultId: string, blobRef: string, bytes: Uint8Array): Promise<string> {
  const hash = hashOfVaultBlob(vaultId, blobRef);
  if (hash === null) throw new Error("normal file revision has no blob reference");
  if ((await hashOf(bytes)) !== hash) throw new Error("normal file blob ciphertext hash mismatch");
  return toBase64(bytes);
}
