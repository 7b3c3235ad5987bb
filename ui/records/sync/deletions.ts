/**
 * Asks whether these files, which are gone here, are to be deleted on all other devices. With a shared folder that is gone
 * as a whole, they are to be deleted for everybody.
 */
export type AskForDeletions = (
  paths: readonly string[],
  sharedFolder?: string,
  /** Takes the question back, as once the files are here again. */
  signal?: AbortSignal,
) => Promise<"delete" | "bring-back" | "later">;

/**
 * Asks whether these files are to stay that this older copy of the folder still has, and that were deleted elsewhere. In a
 * shared folder, they stay for everybody.
 */
export type AskForLeftovers = (paths: readonly string[], sharedFolder?: string) => Promise<"keep" | "delete" | "later">;
