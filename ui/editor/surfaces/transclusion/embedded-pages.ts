import { mountDrawingPreview } from "../drawing/drawing-preview";

export interface EmbeddedPageOptions {
  readonly noteId: string;
  readonly title: string;
  onOpen(): void;
  onResize(): void;
}

type MountEmbeddedPage = (container: HTMLElement, options: EmbeddedPageOptions) => { destroy(): void };

/** The types of notes that hold no text but a page of their own, with what shows it where the note is embedded. */
const EMBEDDED_PAGES: ReadonlyMap<string | undefined, MountEmbeddedPage> = new Map<string, MountEmbeddedPage>([
  ["drawing", (container, { noteId, ...options }) => mountDrawingPreview(container, { drawingId: noteId, ...options })],
]);

export function embeddedPageOf(type: string | undefined): MountEmbeddedPage | null {
  return EMBEDDED_PAGES.get(type) ?? null;
}
