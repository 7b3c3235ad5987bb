/**
 * Where a change of a live document comes from, as the origin of its transaction. Changes with one of these
 * are on the disk already or came from elsewhere, so nothing writes them back. Any other origin is a local edit.
 */
export const TRANSACTION_ORIGINS = {
  /** From another device. */
  remote: "remote",
  /** From another program, by way of the file. */
  external: "external",
  merge: "merge",
  /** By this person beside their editors, as a tick in a preview: undo takes it back. */
  step: "step",
} as const;

/**
 * Tags what the person changes in a view of a note that has an undo of its own, such as its map. Undo in the note's editors
 * takes that back, too.
 */
export class ViewEdit {
  constructor(readonly name: string) {}
}

export type TransactionOriginName = keyof typeof TRANSACTION_ORIGINS;

export function isWrittenOrigin(origin: unknown): boolean {
  return typeof origin === "string" && Object.hasOwn(TRANSACTION_ORIGINS, origin);
}
