/**
 * Asks whether so many files, which are gone here, are to be deleted on all other devices. With a shared folder that is
 * gone as a whole, they are to be deleted for everybody.
 */
export type AskForDeletions = (count: number, sharedFolder?: string) => Promise<"delete" | "bring-back" | "later">;

/**
 * Asks whether so many files are to stay that this older copy of the folder still has, and that were deleted elsewhere. In
 * a shared folder, they stay for everybody.
 */
export type AskForLeftovers = (count: number, sharedFolder?: string) => Promise<"keep" | "delete" | "later">;
