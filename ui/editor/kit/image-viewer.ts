/*
 * Opens a picture in a modal layer at the end of the page, one at a time: the module keeps the
 * close function of the open viewer, and the next call runs it first. Escape, the button and a
 * click beside the dialog end in the same inner close, which gives back the keys, removes the
 * overlay and restores the focus.
 */
import { buildElement } from "../../kit/build-element";
import { trapTab } from "../../kit/focus";
import { openKeyLayer } from "../../kit/key-layers";
import { previewServices } from "./preview/services";
import "./image-viewer.css";

export interface ImageViewerOptions {
  readonly title?: string;
  readonly alt?: string;
  /** Where the picture lies in the vault, for the list of what refers to it. */
  readonly path?: string;
}

let closeOpenViewer: (() => void) | null = null;
let viewers = 0;

/** Shows a picture over the whole window. The answer closes it. */
export function openImageViewer(
  source: string,
  { title = "", alt = title, path }: ImageViewerOptions = {},
): () => void {
  if (!source) return () => {};
  closeOpenViewer?.();
  // Read only after the previous viewer has closed and returned its focus. Read earlier, this
  // would be that viewer's close button, which is gone by the time this one closes.
  const focused = document.activeElement;
  viewers += 1;
  const titleId = `quimbel-image-viewer-title-${viewers}`;
  const closeButton = buildElement("button", {
    type: "button",
    class: "quimbel-image-viewer-close kit-glyph",
    "aria-label": "Close image viewer",
    title: "Close",
    text: "×",
    onClick: () => close(),
  });
  const dialog = buildElement(
    "div",
    { class: "quimbel-image-viewer", role: "dialog", "aria-modal": "true", "aria-labelledby": titleId },
    buildElement(
      "div",
      { class: "quimbel-image-viewer-header" },
      buildElement("span", { id: titleId, class: "quimbel-image-viewer-title", text: title || alt || "Image preview" }),
      path && previewServices().createReferencesButton?.(path, () => close()),
      closeButton,
    ),
    buildElement(
      "div",
      { class: "quimbel-image-viewer-stage" },
      buildElement("img", { src: source, alt: alt || title || "Image preview", draggable: "false" }),
    ),
  );
  const overlay = buildElement(
    "div",
    {
      class: "quimbel-image-viewer-overlay",
      onClick: (event) => {
        // Clicks on the dialog or the hint bubble up to here with another target, so they leave
        // the viewer open.
        if (event.target === overlay) close();
      },
    },
    dialog,
    buildElement("div", { class: "quimbel-image-viewer-hint", text: "Click outside or press Esc to close" }),
  );
  document.body.append(overlay);
  const leaveKeys = openKeyLayer({
    element: overlay,
    handleKey(event) {
      if (event.key === "Tab") trapTab(event, dialog);
      if (event.key !== "Escape") return;
      event.preventDefault();
      event.stopPropagation();
      close();
    },
  });
  let isOpen = true;
  function close(): void {
    // The caller may still hold the returned function after the viewer has closed. A second run
    // would pull the focus away from wherever it is by then.
    if (!isOpen) return;
    isOpen = false;
    leaveKeys();
    overlay.remove();
    if (closeOpenViewer === close) closeOpenViewer = null;
    if (focused instanceof HTMLElement && focused.isConnected) focused.focus();
  }
  closeOpenViewer = close;
  closeButton.focus();
  return close;
}
