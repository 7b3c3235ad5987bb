/**
 * Asks whether so many files, which are gone here, are to be deleted on all other devices. With a shared folder that is
 * gone as a whole, they are to be deleted for everybody.
 */
export type AskForDeletions = (count: number, sharedFolder?: string) => Promise<"delete" | "bring-back" | "later">;
