import { Slot } from "../../shared/slot";
import { buildElement } from "../kit/build-element";
import type { InkCardPresentation } from "../records/item-card/ink-presentation";

export interface InkCardPreviewOptions {
  /** Whether somebody may write on the card. False when left out. */
  readonly editable?: boolean;
  /** How many rows the page has. */
  onRows?(count: number): void;
  /** Whether somebody writes on the card now. */
  onWriting?(isWriting: boolean): void;
}

export interface InkCardPreview {
  setView(view: Required<InkCardPresentation>): void;
  /** How many rows the card has room for. */
  visibleRows(): number;
  destroy(): void;
}

/** Shows the page of an ink note, where handwriting is installed. */
export type MountInkPreview = (host: HTMLElement, noteId: string, options: InkCardPreviewOptions) => InkCardPreview;

const installed = new Slot<MountInkPreview>();

/** Lets cards show handwriting. The answer takes that back. */
export function installInkCardPreview(mount: MountInkPreview): () => void {
  return installed.put(mount);
}

export function mountInkCardPreview(
  host: HTMLElement,
  noteId: string,
  options: InkCardPreviewOptions = {},
): InkCardPreview {
  const mount = installed.current;
  if (mount) return mount(host, noteId, options);
  host.replaceChildren(buildElement("p", { class: "quimbel-item-card-note", text: "Ink preview unavailable" }));
  return { setView() {}, visibleRows: () => 0, destroy: () => host.replaceChildren() };
}
