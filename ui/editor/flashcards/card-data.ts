import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import { requireVaultData } from "../../vault/data-layer/workspace-scope";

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
  | "getSubdirForType"
  | "subscribeWithHints"
>;

export function openFlashcardData(): FlashcardData {
  return requireVaultData();
}
