import type { VaultDataLayer } from "../../vault/data-layer/internals";
import { getWorkspaceScope } from "../../vault/data-layer/workspace-scope";

/** What flashcards need of the open vault. */
export type FlashcardData = Pick<
  VaultDataLayer,
  | "resolveAllForTitle"
  | "getDerivedReadableMetaById"
  | "get"
  | "update"
  | "create"
  | "delete_"
  | "ensureBlockAnchor"
  | "subscribeWithHints"
>;

export function openFlashcardData(): FlashcardData {
  const data = getWorkspaceScope().dataLayer;
  if (!data) throw new Error("No vault is open.");
  return data;
}

export function textOf(value: unknown): string {
  return typeof value === "string" || typeof value === "number" ? String(value).trim() : "";
}
