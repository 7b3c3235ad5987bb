/** A shared folder from which files are gone: whoever shares it loses them, too. */
export interface SharedFolderLoss {
  readonly folder: string;
  /** With all that lay in it. */
  readonly isGone: boolean;
}

/**
 * Asks whether these files, which are gone here, are to be deleted on all other devices. Those of a shared folder are to go
 * from there for everybody. Here, somebody may only have moved them elsewhere.
 */
export type AskForDeletions = (
  paths: readonly string[],
  shared?: SharedFolderLoss,
  /** Takes the question back, as once the files are here again. */
  signal?: AbortSignal,
) => Promise<"delete" | "bring-back" | "later">;

/**
 * Asks whether these files are to stay that this older copy of the folder still has, and that were deleted elsewhere. In a
 * shared folder, they stay for everybody.
 */
export type AskForLeftovers = (paths: readonly string[], sharedFolder?: string) => Promise<"keep" | "delete" | "later">;
