import { watchPageHide } from "../kit/page-hide";
import type { VaultDataLayer } from "../vault/data-layer/vault-data-layer";

// Documents that save themselves a moment after each change, such as canvases and drawings.

interface OpenDocument {
  flush(): Promise<unknown>;
  isSaved(): boolean;
}

const documents = new Set<OpenDocument>();
let savesWhenHidden = false;

/**
 * Has a document saved before the window closes or goes to another vault. `flush` rejects when it can't. The answer
 * ends that: call it once nothing is left to save. Who follows also what is saved tells that by `isSaved`.
 */
export function followOpenDocument(flush: () => Promise<unknown>, isSaved = () => false): () => void {
  // Whoever couldn't be saved says so where it is shown.
  if (!savesWhenHidden) watchPageHide(() => void flushOpenDocuments().catch(() => {}));
  savesWhenHidden = true;
  const document = { flush, isSaved };
  documents.add(document);
  return () => documents.delete(document);
}

/** Brings every open document to disk. Rejects when one can't be saved. */
export async function flushOpenDocuments(): Promise<void> {
  await Promise.all([...documents].map((document) => document.flush()));
}

/** Whether an open document holds what no file has yet. */
export function hasUnsavedDocument(): boolean {
  return [...documents].some((document) => !document.isSaved());
}

/** Only one view of a canvas or drawing can answer for it. The others read its file anew when that was changed. */
const owned = new Set<string>();

/** Lets what an open canvas or drawing refers to follow files that move, unsaved cards included. The answer ends that. */
export function ownReferences(
  data: Pick<VaultDataLayer, "registerFileReferenceSourceOwner">,
  ...[noteId, format, owner]: Parameters<VaultDataLayer["registerFileReferenceSourceOwner"]>
): () => void {
  if (owned.has(noteId)) return () => {};
  owned.add(noteId);
  const unregister = data.registerFileReferenceSourceOwner(noteId, format, owner);
  return () => {
    owned.delete(noteId);
    unregister();
  };
}

/**
 * Keeps the window until a file is stored that somebody has just added, and stands where they wanted it. `flush` saves
 * what shows it. The answer is that of `work`.
 */
export async function storeBeforeClosing<T>(work: Promise<T>, flush?: () => Promise<unknown>): Promise<T> {
  const release = followOpenDocument(() => work.then(flush));
  try {
    return await work;
  } finally {
    release();
  }
}
