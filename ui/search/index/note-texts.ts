import { SEARCH_BATCH_BYTES } from "./limits";
import { type SearchDocument, type SearchSource, sizeOf } from "./records";

/** The texts that were just written, so that the index need not read them from the disk. */
export class NoteTextCache {
  private readonly documents = new Map<string, SearchDocument>();
  private bytes = 0;

  get({ id, revision }: SearchSource): SearchDocument | null {
    const document = this.documents.get(id);
    return document?.revision === revision ? document : null;
  }

  /** A text for which there is no room is left out. */
  put(document: SearchDocument): void {
    this.forget({ id: document.id });
    const size = sizeOf(document);
    if (this.bytes + size > SEARCH_BATCH_BYTES) return;
    this.documents.set(document.id, document);
    this.bytes += size;
  }

  /** With a revision, only that one. */
  forget({ id, revision }: { readonly id: string; readonly revision?: string }): void {
    const document = this.documents.get(id);
    if (!document || (revision !== undefined && revision !== document.revision)) return;
    this.documents.delete(id);
    this.bytes -= sizeOf(document);
  }

  clear(): void {
    this.documents.clear();
    this.bytes = 0;
  }
}
