/** Asks whether so many files, which are gone here, are to be deleted on all other devices. */
export type AskForDeletions = (count: number) => Promise<"delete" | "bring-back" | "later">;
