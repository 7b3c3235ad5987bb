import type { VaultDataLayer } from "../../../vault/data-layer/vault-data-layer";
import { mountDrawingPreview } from "../drawing/drawing-preview";

export interface EmbeddedPageOptions {
  readonly vault: VaultDataLayer | null;
  readonly noteId: string;
  readonly title: string;
  onOpen(): void;
  onResize(): void;
}

export type MountEmbeddedPage = (container: HTMLElement, options: EmbeddedPageOptions) => { destroy(): void };

/** The types of notes that hold no text but a page of their own, with what shows it where the note is embedded. */
const EMBEDDED_PAGES = new Map<string, MountEmbeddedPage>([
  [
    "drawing",
    (container, { noteId, ...options }) => mountDrawingPreview(container, { drawing: { noteId }, ...options }),
  ],
]);

/** Lets embeds show the notes of a type as pages. The answer takes that back. */
export function installEmbeddedPage(type: string, mount: MountEmbeddedPage): () => void {
  EMBEDDED_PAGES.set(type, mount);
  return () => EMBEDDED_PAGES.delete(type);
}

export function embeddedPageOf(type: string | undefined): MountEmbeddedPage | null {
  return (type !== undefined && EMBEDDED_PAGES.get(type)) || null;
}
