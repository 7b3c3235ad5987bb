import { validateVaultRelativePath } from "../../../shared/fs/paths";
import type { SourceBatchWrite } from "../startup/source-write-runtime";

/**
 * Lends `body` the right to write some paths, or any when there are none, until it has ended. Its writes run one after
 * another; after a failed one there are no others, and the batch has failed.
 */
export async function runWithBatchWrites<T>(
  paths: readonly string[] | null,
  writePath: SourceBatchWrite,
  body: (write: SourceBatchWrite) => Promise<T>,
): Promise<T> {
  const reserved = paths && new Set(paths);
  let hasEnded = false;
  let tail: Promise<unknown> = Promise.resolve();
  let failure: { readonly error: unknown } | null = null;
  const write: SourceBatchWrite = async (path, request) => {
    if (hasEnded || validateVaultRelativePath(path) === null || (reserved && !reserved.has(path))) {
      throw new Error("Source batch capability is expired or outside its reserved paths");
    }
    const result = tail.then(async () => {
      if (failure) throw failure.error;
      try {
        return await writePath(path, request);
      } catch (error) {
        failure = { error };
        throw error;
      }
    });
    tail = result.catch(() => {});
    return result;
  };
  try {
    const result = await body(write);
    hasEnded = true;
    await tail;
    // The closures above set it, which the compiler can't see.
    const failed = failure as { readonly error: unknown } | null;
    if (failed) throw failed.error;
    return result;
  } finally {
    hasEnded = true;
    await tail;
  }
}
