/*
 * Writes a file once and reports success only when the stored content has the expected length and
 * hash. The target is looked at first: a matching file ends the call, a different one is a
 * collision, and only a missing one leads to a write. The new file is then checked, either by the
 * digest that the storage reports or by reading it back. Failures are returned as values with a
 * code that tells whether to retry.
 */
import { isErrorNamed } from "../../../shared/fs/errors";
import type { IVaultFs } from "../../../shared/fs/types";
import { hashInSlices } from "../../../shared/json/digest";

export type CopyFailureCode = "invalid-input" | "collision" | "verify-failed" | "name-too-long" | "write-failed";

export interface CopyFailure {
  readonly kind: "failure";
  readonly code: CopyFailureCode;
  /** Whether the same call may succeed later. */
  readonly retryable: boolean;
}

export type VerifyResult = { readonly kind: "missing" | "already_verified" } | CopyFailure;
export type CopyResult = { readonly kind: "created" | "already_verified" } | CopyFailure;

/** Whether a file holds exactly these bytes. `contentHash` is "sha256:" and 64 lower-case digits. */
async function verifyExistingCopy(
  fs: IVaultFs,
  path: string,
  bytes: Uint8Array,
  contentHash: string,
): Promise<VerifyResult> {
  // The caller must pass the hash of these very bytes, since the file is compared with the hash
  // and the length, not byte by byte.
  if (!(bytes instanceof Uint8Array) || typeof contentHash !== "string" || !CONTENT_HASH.test(contentHash)) {
    return copyFailure("invalid-input");
  }
  try {
    const stat = await fs.stat(path);
    if (!stat) return { kind: "missing" };
    // A wrong size settles the matter before the file has to be read and hashed.
    if (stat.kind !== "file" || stat.symbolicLink || stat.size !== bytes.length) return copyFailure("collision");
    const found = fs.hashFile ? await fs.hashFile(path) : await measure(await fs.read(path));
    // The storage may report upper-case digits, while `contentHash` has passed a pattern that
    // allows lower-case ones only.
    const same = found.size === bytes.length && `sha256:${found.sha256.toLowerCase()}` === contentHash;
    return same ? { kind: "already_verified" } : copyFailure("collision");
  } catch (error) {
    return copyFailure(isNameTooLong(error) ? "name-too-long" : "verify-failed");
  }
}

/** Writes a file that must hold exactly these bytes. Doing it again changes nothing; other bytes are never replaced. */
export async function createVerifiedCopy(
  fs: IVaultFs,
  path: string,
  bytes: Uint8Array,
  contentHash: string,
): Promise<CopyResult> {
  const present = await verifyExistingCopy(fs, path, bytes, contentHash);
  // Either the copy is already there or the check failed; in both cases nothing is written.
  if (present.kind !== "missing") return present as CopyResult;
  try {
    if (fs.writeVerified) {
      const written = await fs.writeVerified(path, bytes, contentHash.slice("sha256:".length));
      const same = written.size === bytes.length && `sha256:${written.sha256.toLowerCase()}` === contentHash;
      return same ? { kind: "created" } : copyFailure("verify-failed");
    }
    await fs.writeNew(path, bytes);
  } catch (error) {
    // Somebody was quicker, most likely with the same copy.
    if (isErrorNamed(error, "AlreadyExistsError"))
      return settled(await verifyExistingCopy(fs, path, bytes, contentHash));
    return copyFailure(isNameTooLong(error) ? "name-too-long" : "write-failed");
  }
  // `writeNew` reports no digest, so the file is checked again. Whatever is wrong with it now,
  // even a collision, counts as "verify-failed".
  const written = await verifyExistingCopy(fs, path, bytes, contentHash);
  if (written.kind === "already_verified") return { kind: "created" };
  return copyFailure("verify-failed");
}

export function copyFailure(code: CopyFailureCode): CopyFailure {
  // Only failures that may pass are retryable; a collision, bad input or a too long name would
  // meet the same call again.
  return { kind: "failure", code, retryable: code === "verify-failed" || code === "write-failed" };
}

const CONTENT_HASH = /^sha256:[0-9a-f]{64}$/;

function settled(result: VerifyResult): CopyResult {
  // The file that blocked the write has vanished again before it could be checked, so a later try
  // may succeed.
  return result.kind === "missing" ? copyFailure("verify-failed") : (result as CopyResult);
}

function isNameTooLong(error: unknown): boolean {
  return (error as { code?: unknown } | null)?.code === "ENAMETOOLONG";
}

async function measure(bytes: Uint8Array): Promise<{ readonly size: number; readonly sha256: string }> {
  return { size: bytes.length, sha256: await hashInSlices(bytes) };
}
