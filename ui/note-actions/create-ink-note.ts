/*
 * Creates an ink note through the vault and puts a refusal into words. createInkNote draws the
 * ids, builds the empty sheet and sends a single createInk request. When that comes back blocked,
 * inkCreationMessage picks the text from the reason, from canWriteInk and from whether the vault
 * is being edited elsewhere. A refusal is returned as a value, while a rejected createInk reaches
 * the caller as an error.
 */
import { asTitle } from "../../shared/fs/note-title";
import { INK_NEEDS_DESKTOP, INK_WRITTEN_ELSEWHERE } from "../records/ink/errors";
import { createEmptyInkSheet } from "../records/ink/ink-document";
import { vaultEditedElsewhereMessage } from "../sync/vault-write-owner";
import type { InkBlockedReason } from "../vault/data-layer/operations/ink";
import type { VaultDataLayer } from "../vault/data-layer/vault-data-layer";

export interface NewInkNote {
  readonly title: string;
  /** The vault's own folder when left out. */
  readonly subdir?: string;
  readonly tags?: readonly string[];
  /** Markdown that stands beside the handwriting. */
  readonly body?: string;
  readonly properties?: Readonly<Record<string, unknown>>;
  /**
   * Called four times for one note, so a replacement that repeats itself would give the note and
   * the operation the same id.
   */
  readonly uuid?: () => string;
  readonly now?: () => number;
}

export type CreatedInkNote =
  | { readonly status: "created"; readonly noteId: string; readonly operationId: string }
  /** The message is for the person. */
  | {
      readonly status: "blocked";
      readonly reason: InkBlockedReason;
      readonly operationId: string;
      readonly message: string;
    };

/** Creates an ink note with an empty page: both of its files, or none. */
export async function createInkNote(
  data: Pick<VaultDataLayer, "createInk" | "canWriteInk">,
  { title, subdir = "", tags = [], body, properties, uuid = () => crypto.randomUUID(), now = Date.now }: NewInkNote,
): Promise<CreatedInkNote> {
  const [noteId, operationId] = [uuid(), uuid()];
  const initialSheet = createEmptyInkSheet({ id: noteId, paragraphId: `p-${uuid()}`, styleId: `pen-${uuid()}` });
  // An empty body is still sent, because the key is left out for undefined alone.
  const result = await data.createInk({
    operationId,
    noteId,
    title: asTitle(title),
    subdir,
    createdAt: now(),
    initialSheet,
    tags: [...tags],
    ...(body !== undefined && { body }),
    ...(properties && { properties }),
  });
  if (result.status !== "blocked") return { status: "created", noteId, operationId };
  const { reason } = result;
  return { status: "blocked", reason, operationId, message: inkCreationMessage(data, reason) };
}

const MESSAGES: Readonly<Record<InkBlockedReason, string>> = {
  "writer-unavailable": INK_WRITTEN_ELSEWHERE,
  "invalid-input": "That title or folder cannot be used for an ink note.",
  inaccessible: "You do not have write access to that folder.",
  collision: "A file with that name already exists in the folder.",
  "operation-conflict": "An earlier ink creation is still being recovered. Try again shortly.",
  "source-changed": "The folder changed while the ink note was being created. Try again.",
  storage: "The ink note could not be written to storage.",
};

export function inkCreationMessage(
  { canWriteInk }: Pick<VaultDataLayer, "canWriteInk">,
  reason: InkBlockedReason,
): string {
  // Has to come first: where ink can't be written at all, naming another device would mislead.
  if (reason === "writer-unavailable" && !canWriteInk) return INK_NEEDS_DESKTOP;
  const isLocked = reason === "writer-unavailable" || reason === "inaccessible";
  // Null when no other device is known to hold the vault. The table then answers, so
  // "inaccessible" falls back to the missing write access to the folder.
  const elsewhere = isLocked ? vaultEditedElsewhereMessage("The ink note could not be created") : null;
  return elsewhere ?? MESSAGES[reason];
}
