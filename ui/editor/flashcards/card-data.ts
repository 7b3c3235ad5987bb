import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";

/** What flashcards need of their vault. */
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
