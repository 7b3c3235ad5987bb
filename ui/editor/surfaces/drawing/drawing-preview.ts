/*
 * Puts a framed picture of a drawing, with a title and an edit button, into a container and draws
 * it anew when the drawing's file changes. Drawing and finding the path to watch start side by
 * side, so the picture doesn't wait for the watcher. One abort controller stands for the whole
 * preview, another for the current draw, and destroy ends both.
 */
import { failureMessage } from "../../../../shared/error-message";
import { buildElement } from "../../../kit/build-element";
import { createIcon } from "../../../kit/icons";
import type { VaultDataLayer } from "../../../vault/data-layer/vault-data-layer";
import { renderDrawingFileSvg, renderDrawingSvg } from "./drawing-svg";
import "./drawing-preview.css";

export interface DrawingPreviewOptions {
  readonly vault: VaultDataLayer | null;
  /** The drawing's note, or the path of a scene file that has none. */
  readonly drawing: { readonly noteId: string } | { readonly path: string };
  readonly title: string;
  /** Opens the drawing to draw on it. */
  readonly onOpen?: () => void;
  readonly onResize?: () => void;
}

const BODY = "cm-drawing-preview-body";

/** Shows a drawing as a picture, and follows it. */
export function mountDrawingPreview(
  container: HTMLElement,
  { vault, drawing: shown, title, onOpen, onResize }: DrawingPreviewOptions,
): { destroy(): void } {
  const body = buildElement("div", { class: `${BODY} ${BODY}--loading`, text: "Loading drawing..." });
  const open = buildElement(
    "button",
    {
      type: "button",
      class: "cm-drawing-preview-open",
      title: "Open drawing",
      onClick: (event) => {
        event.preventDefault();
        event.stopPropagation();
        onOpen?.();
      },
    },
    createIcon("edit", 14),
    "Edit",
  );
  const host = buildElement(
    "div",
    { class: "cm-drawing-preview-host" },
    buildElement(
      "div",
      { class: "cm-drawing-preview" },
      buildElement(
        "div",
        { class: "cm-drawing-preview-header" },
        buildElement("span", { class: "cm-drawing-preview-title", text: title || "Drawing" }),
        open,
      ),
      body,
    ),
  );
  container.append(host);

  const life = new AbortController();
  let drawing = new AbortController();
  const show = (state: "loaded" | "empty" | "error", content: Node | string) => {
    body.className = `${BODY} ${BODY}--${state}`;
    body.replaceChildren(content);
    // A picture, a short sentence and an error differ in height, so this is told after the new
    // content is in.
    onResize?.();
  };
  const draw = async () => {
    // Two quick changes of the file start two draws. The first is aborted here, and its own
    // signal, taken below, keeps it from showing an old picture over a newer one.
    drawing.abort();
    drawing = new AbortController();
    const { signal } = drawing;
    try {
      const name = title || "Drawing";
      const picture = await ("path" in shown
        ? renderDrawingFileSvg(vault, shown.path, name, signal)
        : renderDrawingSvg(vault, shown.noteId, name, signal));
      // The renderers also answer null when they are aborted. Without this check an outdated draw
      // would say that nothing is drawn.
      if (signal.aborted) return;
      picture?.classList.add("cm-drawing-preview-svg");
      if (picture) show("loaded", picture);
      else show("empty", "Nothing is drawn here yet.");
    } catch (error) {
      if (!signal.aborted) show("error", failureMessage("Could not preview drawing", error));
    }
  };
  let stopWatching = () => {};
  const watch = async () => {
    const path = "path" in shown ? shown.path : await vault?.resolveDrawingPath(shown.noteId);
    // The path may arrive after destroy, which by then has called the empty stopWatching.
    // Subscribing now would leave a watcher that nobody ends.
    if (vault && path && !life.signal.aborted) stopWatching = vault.onVaultFileChange(path, () => void draw());
  };
  // Without a path the picture merely stops following its file. What goes wrong in drawing is
  // shown by draw itself.
  watch().catch(() => {});
  void draw();
  return {
    destroy() {
      life.abort();
      drawing.abort();
      stopWatching();
      host.remove();
    },
  };
}
