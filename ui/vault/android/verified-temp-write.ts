import { atomicWrite, isSha256 } from "../../../shared/fs/atomic-write";
import type { VerifiedWriteResult } from "../../../shared/fs/types";

/** How a storage writes beside a file and then puts that in its place. */
export interface VerifiedTempSteps {
  writeTemp(temp: string, bytes: Uint8Array): Promise<void>;
  /** Puts the content in its place only if it is what was expected, and answers what is there now. */
  commit(temp: string, path: string): Promise<VerifiedWriteResult>;
  delete(temp: string): Promise<void>;
}

/** Replaces a file through one beside it, and gives what the storage found there afterwards. */
export async function verifiedTempWrite(
  steps: VerifiedTempSteps,
  path: string,
  bytes: Uint8Array,
): Promise<VerifiedWriteResult> {
  let result: VerifiedWriteResult | null = null;
  const rename = async (temp: string, to: string) => {
    result = await steps.commit(temp, to);
  };
  await atomicWrite({ rename, delete: steps.delete }, steps.writeTemp, path, bytes);
  if (!result) throw new Error(`The storage did not say what it wrote to ${path}`);
  return result;
}

/** An expected hash as the storages compare it. */
export function checkedSha256(hash: string): string {
  const lower = hash.toLowerCase();
  if (!isSha256(lower)) throw new TypeError("Invalid SHA-256");
  return lower;
}
