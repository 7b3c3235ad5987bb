import { buildElement } from "../shell/kit/build-element";

/** Shows the page of an ink note, where handwriting is installed. */
export type MountInkPreview = (host: HTMLElement, noteId: string) => { destroy(): void };

let installed: MountInkPreview | null = null;

/** Lets cards show handwriting. The answer takes that back. */
export function installInkCardPreview(mount: MountInkPreview): () => void {
  installed = mount;
  return () => {
    if (installed === mount) installed = null;
  };
}

export function mountInkCardPreview(host: HTMLElement, noteId: string): { destroy(): void } {
  if (installed) return installed(host, noteId);
  host.replaceChildren(buildElement("p", { class: "quimbel-item-card-note", text: "Ink preview unavailable" }));
  return { destroy: () => host.replaceChildren() };
}
