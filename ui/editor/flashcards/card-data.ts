import type { VaultDataLayer } from "../../vault/data-layer/internals";
import { requireVaultData } from "../../vault/data-layer/workspace-scope";
import type { MatchCard } from "./matcher";

/** What flashcards need of the open vault. */
export type FlashcardData = Pick<
  VaultDataLayer,
  | "resolveAllForTitle"
  | "getFile"
  | "get"
  | "update"
  | "create"
  | "delete_"
  | "ensureBlockAnchor"
  | "subscribeWithHints"
  | "adoptAndOpen"
>;

export function openFlashcardData(): FlashcardData {
  return requireVaultData();
}

/** The note that a card is. A file of another program becomes one with its first use. */
export async function cardNoteId({ id, file }: MatchCard, data: FlashcardData): Promise<string> {
  return file ? data.adoptAndOpen(file) : id;
}
