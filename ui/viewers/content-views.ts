/*
 * Turns the bytes of a file into what the preview shows: text, a picture, sound or film, or a
 * diagram. The four views share contentView, which reads the bytes, hands them to a draw function
 * and turns whatever is thrown into a message. A draw function builds its elements, swaps them in
 * with replaceChildren and returns a handle whose destroy gives back what the view holds. One that
 * waits in between asks isCurrent again before it touches the element, which may belong to another
 * file by then.
 */
import { assetExtension } from "../../shared/asset-viewer-registry/extensions";
import { messageOf } from "../../shared/error-message";
import { fileNameOf } from "../../shared/fs/paths";
import { harmlessPicture } from "../../shared/pictures/harmless-picture";
import { buildElement } from "../kit/build-element";
import { copyTextToClipboard } from "../kit/copy-text";
import { decodeTextBytes, looksBinary, TEXT_DISPLAY_CAP_BYTES } from "./decode-text";
import { formatBytes } from "./format-bytes";
import type { PreviewRenderer, PreviewRendererHandle, PreviewRendererInput } from "./preview-renderer";
import {
  createContentHeader,
  createViewAction,
  createViewMessage,
  createViewNotice,
  overLimitText,
} from "./view-parts";
import "./content-views.css";

/** Draws what was read of a file. Null when the reader went on meanwhile. */
type DrawContent = (
  element: HTMLElement,
  input: PreviewRendererInput,
  bytes: Uint8Array,
) => PreviewRendererHandle | null | Promise<PreviewRendererHandle | null>;

/** A view that reads the whole file, within its limit. Whatever fails is said in the view. */
function contentView(draw: DrawContent): PreviewRenderer {
  return async (element, input) => {
    const { viewer, signal } = input;
    const showMessage = (text: string, isFailure: boolean) => {
      element.replaceChildren(createViewMessage(text, { isFailure }));
      // A message holds nothing that has to be released, so no handle goes back.
      return null;
    };
    try {
      const bytes = await input.readBytes({ maxBytes: viewer.maxBytes, signal });
      // Reading takes time. If another file was chosen meanwhile, the element is left untouched,
      // and the same goes for failures below.
      if (!input.isCurrent()) return null;
      // A limit of null means none. A file over the limit gets a plain message, not one marked as
      // a failure.
      if (viewer.maxBytes !== null && bytes.length > viewer.maxBytes) {
        return showMessage(overLimitText(bytes.length, viewer), false);
      }
      // The await matters: without it, the rejection of an asynchronous draw function would pass
      // by the catch below.
      return await draw(element, input, bytes);
    } catch (error) {
      if (!input.isCurrent()) return null;
      // What was thrown may be no Error, or one with an empty message; both end in the general
      // sentence.
      return showMessage((error instanceof Error && error.message && messageOf(error)) || "Could not open file.", true);
    }
  };
}

/** Text and source code. */
export const renderTextView = contentView((element, { path, viewer }, bytes) => {
  if (looksBinary(bytes)) {
    element.replaceChildren(createViewMessage("This file is not text-previewable."));
    return null;
  }
  const { text, truncated, lossy } = decodeTextBytes(bytes);
  const size = formatBytes(bytes.length);
  const block = createTextBlock(text, false);
  // The click handler may name setWrapped before its declaration, because it runs after both
  // exist. The state lives in data-wrap as the string "true" or "false", so it is compared as
  // text.
  const wrap = createViewAction("Wrap lines", () => setWrapped(block.dataset.wrap !== "true"), { pressed: false });
  const setWrapped = (wrapped: boolean) => {
    block.dataset.wrap = String(wrapped);
    wrap.setAttribute("aria-pressed", String(wrapped));
  };
  const status = buildElement("span", { class: "file-preview-copy-status", role: "status" });
  // Copies the decoded text, so of a truncated file just the part that is shown. Success and
  // failure both end as words in the status element.
  const copy = createViewAction("Copy", async () => {
    status.textContent = await copyTextToClipboard(text).then(
      () => "Copied",
      () => "Could not copy",
    );
  });
  element.replaceChildren(
    createContentHeader(path, `${viewer.label} · ${size}`, status, wrap, copy).element,
    ...(truncated
      ? [
          createViewNotice(
            `Showing the first ${formatBytes(TEXT_DISPLAY_CAP_BYTES)} of ${size}. Open the file in another app to read the rest.`,
          ),
        ]
      : []),
    ...(lossy ? [createViewNotice("Some letters can't be read, and are shown as �.")] : []),
    block,
  );
  return { destroy() {} };
});

const IMAGE_TYPES: Readonly<Record<string, string>> = {
  png: "image/png",
  jpg: "image/jpeg",
  jpeg: "image/jpeg",
  gif: "image/gif",
  webp: "image/webp",
  svg: "image/svg+xml",
  bmp: "image/bmp",
  avif: "image/avif",
};

/** A picture. It is only ever shown by an image element, in which nothing runs and nothing is loaded. */
export const renderImageView = contentView(async (element, { path, viewer, isCurrent }, bytes) => {
  // The extension decides first, then the first type of the viewer; an empty type remains when
  // neither is known.
  const type = IMAGE_TYPES[assetExtension(path)] ?? viewer.mimeTypes[0] ?? "";
  const name = fileNameOf(path);
  const facts = `${viewer.label} · ${formatBytes(bytes.length)}`;
  const header = createContentHeader(path, facts);
  const failure = createHiddenFailure("This device cannot display this image.");
  const image = buildElement("img", { class: "file-preview-image", alt: name, draggable: "false" });
  image.addEventListener("load", () => {
    // A picture can load without reporting a width, and then the facts stay as they were.
    if (image.naturalWidth > 0) header.setFacts(`${facts} · ${image.naturalWidth}×${image.naturalHeight}`);
  });
  // This handler names stage before its declaration, which works because no source is set until
  // further down.
  image.addEventListener("error", () => {
    stage.hidden = true;
    failure.hidden = false;
  });
  const stage = buildElement("div", { class: "file-preview-image-stage" }, image);
  const setZoom = (zoom: "fit" | "actual") => {
    stage.dataset.zoom = zoom;
    stage.title = zoom === "fit" ? "Click to show actual size" : "Click to fit to window";
  };
  setZoom("fit");
  stage.addEventListener("click", (event) => {
    if (stage.dataset.zoom === "actual") {
      setZoom("fit");
      return;
    }
    // The spot that was pressed stays under the pointer.
    const fitted = image.getBoundingClientRect();
    // The fitted rectangle had to be measured before this change, and the full one after it, since
    // the zoom alters the layout.
    setZoom("actual");
    const full = image.getBoundingClientRect();
    // The share of the picture that lies before the pointer, from 0 to 1. A picture without extent
    // gives 0 instead of a division by zero.
    const pressed = (at: number, start: number, length: number) => (length > 0 ? (at - start) / length : 0);
    // With a fitted picture at 100 that is 400 wide, a click at 200 gives 0.25. If the full one
    // also starts at 100 and is 1600 wide, that spot lies at 100 + 400 = 500, so the stage scrolls
    // by 500 - 200 = 300.
    stage.scrollLeft += full.left + pressed(event.clientX, fitted.left, fitted.width) * full.width - event.clientX;
    stage.scrollTop += full.top + pressed(event.clientY, fitted.top, fitted.height) * full.height - event.clientY;
  });
  const picture = await harmlessPicture(bytes, type);
  // Asked before the object URL is made: leaving after that would return no handle, and nobody
  // could revoke the URL.
  if (!isCurrent()) return null;
  const address = URL.createObjectURL(picture);
  image.src = address;
  element.classList.add("file-preview-body-image");
  element.replaceChildren(header.element, stage, failure);
  return {
    destroy() {
      // The class goes too, since the element belongs to the caller and outlives this view.
      image.removeAttribute("src");
      element.classList.remove("file-preview-body-image");
      URL.revokeObjectURL(address);
    },
  };
});

/** Sound and film, with the platform's own controls. */
export const renderMediaView = contentView((element, { path, viewer }, bytes) => {
  const isVideo = viewer.id === "video";
  const facts = [viewer.label, formatBytes(bytes.length)];
  const header = createContentHeader(path, facts.join(" · "));
  const failure = createHiddenFailure("This device cannot play this file.");
  const player = buildElement(isVideo ? "video" : "audio", {
    class: `file-preview-media file-preview-${isVideo ? "video" : "audio"}`,
    controls: true,
    preload: "metadata",
    playsinline: isVideo,
    "aria-label": `${viewer.label}: ${fileNameOf(path)}`,
  });
  player.addEventListener("loadedmetadata", () => {
    const known = [...facts];
    // The duration can be NaN or infinite, and is left out then.
    if (Number.isFinite(player.duration)) known.push(formatDuration(player.duration));
    // A video file that holds sound alone has a width of 0 and gets no dimensions.
    if (player instanceof HTMLVideoElement && player.videoWidth > 0) {
      known.push(`${player.videoWidth}×${player.videoHeight}`);
    }
    header.setFacts(known.join(" · "));
  });
  const stage = buildElement("div", { class: "file-preview-media-stage" }, player);
  player.addEventListener("error", () => {
    stage.hidden = true;
    failure.hidden = false;
  });
  const type = viewer.mimeTypes[0] ?? "";
  // Nothing is awaited in this view, so the check that contentView made before drawing still holds
  // here.
  const address = URL.createObjectURL(new Blob([bytes as Uint8Array<ArrayBuffer>], { type }));
  player.src = address;
  element.replaceChildren(header.element, stage, failure);
  return {
    destroy() {
      player.pause();
      // Taking the attribute away does not unload the player by itself; the call of load that
      // follows does, so the order counts.
      player.removeAttribute("src");
      // Lets go of what was read of the file.
      player.load();
      URL.revokeObjectURL(address);
    },
  };
});

/** A file that holds one diagram. */
export const renderMermaidFileView = contentView(async (element, { path, viewer, isCurrent }, bytes) => {
  const text = new TextDecoder().decode(bytes);
  // Imported on demand, so that the diagram code is loaded when a diagram is opened.
  const { renderMermaidSvg } = await import("../editor/kit/diagrams/diagram-renderer");
  let failure = "";
  // Caught here and not left to contentView, which would replace everything with a message. This
  // way the source can still be read.
  const svg = await renderMermaidSvg(text).catch((error: unknown) => {
    failure = (error instanceof Error && error.message) || "This diagram could not be rendered.";
    return null;
  });
  if (!isCurrent()) return null;
  const { createMermaidView } = await import("../editor/kit/diagrams/mermaid-view");
  // The second import is another wait, so the question is asked again.
  if (!isCurrent()) return null;

  const source = createTextBlock(text, true);
  const stage = buildElement("div", { class: "file-preview-mermaid-stage" });
  if (svg !== null) {
    const { toolbar, figure } = createMermaidView({ svg, text, label: fileNameOf(path) });
    stage.append(toolbar, figure);
  }
  // Source and stage are never visible together, and the button's pressed state follows the
  // source.
  const showSource = (shown: boolean) => {
    source.hidden = !shown;
    stage.hidden = shown;
    toggle.setAttribute("aria-pressed", String(shown));
  };
  const toggle = createViewAction("Source", () => showSource(source.hidden === true), { pressed: svg === null });
  showSource(svg === null);
  // Without a drawing the stage is empty, so there is nothing to switch to.
  toggle.disabled = svg === null;
  element.replaceChildren(
    createContentHeader(path, `${viewer.label} · ${formatBytes(bytes.length)}`, toggle).element,
    ...(svg === null ? [createViewNotice(`Could not render this diagram: ${failure}`, true)] : []),
    stage,
    source,
  );
  return { destroy() {} };
});

function createTextBlock(text: string, wrapped: boolean): HTMLElement {
  // The tabindex lets the keyboard reach the block and scroll it.
  return buildElement("pre", {
    class: "file-preview-text",
    tabindex: "0",
    "data-wrap": String(wrapped),
    text,
  });
}

function createHiddenFailure(text: string): HTMLElement {
  const message = createViewMessage(text, { isFailure: true });
  message.hidden = true;
  return message;
}

/** "1:05", or "1:00:00" from an hour on. */
function formatDuration(duration: number): string {
  // Rounded before it is split: 59.6 becomes 60 and gives "1:00", where rounding the rest alone
  // would give "0:60".
  const seconds = Math.round(duration);
  const two = (value: number) => String(value).padStart(2, "0");
  const minutes = Math.floor(seconds / 60);
  if (minutes < 60) return `${minutes}:${two(seconds % 60)}`;
  // 3725 seconds are 62 minutes and 5 seconds, hence "1:02:05".
  return `${Math.floor(minutes / 60)}:${two(minutes % 60)}:${two(seconds % 60)}`;
}
