/*
 * Turns a property value into a picture, a player or a post inside a given element, and hands back
 * a function that ends it. The value is sorted first: a picture in the vault, an address on the
 * web, or neither. Vault pictures load at once and follow changes of the vault, web pictures wait
 * until they come near to view, and videos and posts wait for a press. In a shared workspace
 * anything from the web is replaced by a notice before a request can start.
 */
import { fileNameOf } from "../../../shared/fs/paths";
import { whenVaultChanges } from "../../editor/live-preview/vault-changes";
import { imageValuePath } from "../../editor/properties/reference-candidates";
import { createImageReferenceDisplay } from "../../editor/properties/reference-display";
import { buildElement } from "../../kit/build-element";
import { createButton } from "../../kit/controls";
import { createIcon } from "../../kit/icons";
import { classifyMediaUrl, isVaultImagePath, type MediaUrl } from "../../note/links/media-url";
import { isSharedWorkspace, type MediaData } from "./cover-image";
import { whenNearViewport } from "./near-viewport";
import { POST_EMBED_ORIGIN, VIDEO_EMBED_ORIGIN } from "./origins";
import "./property-media.css";

export interface PropertyMediaOptions {
  readonly dataApi: MediaData;
  /** The value belongs to a property of images. */
  readonly imagePath?: boolean;
}

type Cleanup = () => void;

/**
 * Shows a value that points at a picture, a video or a post as that. Null when it does not: the caller then shows it
 * as usual. Whoever draws the element again calls the answer first.
 */
export function renderPropertyMedia(
  element: HTMLElement,
  value: unknown,
  { dataApi, imagePath = false }: PropertyMediaOptions,
): Cleanup | null {
  // Numbers, lists and blank text all end up as the empty string and are declined.
  const text = typeof value === "string" ? value.trim() : "";
  if (!text) return null;
  const path = imagePath ? imageValuePath(dataApi, text) : text;
  // A path into the vault counts only for a property of images. In any other property the text
  // "plain.png" goes to the check for web addresses instead.
  const isVaultImage = imagePath && isVaultImagePath(path);
  const media = isVaultImage ? null : classifyMediaUrl(path);
  if (!isVaultImage && !media) return null;
  // Nothing on the element is changed before this point, so a declined value leaves it as it was.
  element.classList.add("quimbel-search-property-media");
  if (!media) return showVaultImage(element, path, dataApi);
  // Has to come before the branches below, which put web addresses into pictures and frames. Vault
  // pictures have already returned.
  if (isSharedWorkspace(dataApi)) {
    showUnavailable(element, "External media unavailable", media.url);
    return () => {};
  }
  return media.type === "external-image" ? showWebImage(element, media.url) : showFrame(element, media);
}

/**
 * The picture stands in the element until its address is missing or it fails to load; then a
 * reference display takes its place.
 */
function showVaultImage(element: HTMLElement, path: string, dataApi: MediaData): Cleanup {
  const image = createImage(path);
  element.replaceChildren(image);
  let reference: { destroy(): void } | null = null;
  let isWanted = true;
  const giveUp = () => {
    // A filled reference means the replacement is already shown. A second failure would otherwise
    // build another display, and the first would never be destroyed.
    if (!isWanted || reference) return;
    const display = createImageReferenceDisplay({ vault: dataApi, value: path });
    reference = display;
    element.replaceChildren(display.el);
  };
  image.addEventListener("error", giveUp);
  const load = () =>
    void dataApi.getAssetUrl(path).then((address) => {
      // The address may arrive after the cleanup has run; it must then change nothing.
      if (!isWanted) return;
      // After a vault change the address is often the same, and only a different one is set, such
      // as "blob:new" after "blob:old".
      if (!address) giveUp();
      else if (image.src !== address) image.src = address;
    }, giveUp);
  load();
  // Another program may put another picture into the file.
  const stop = whenVaultChanges(dataApi, load);
  return () => {
    // Set first, so that an answer still under way finds the picture unwanted and builds no
    // display after the cleanup.
    isWanted = false;
    stop();
    reference?.destroy();
  };
}

function showWebImage(element: HTMLElement, url: string): Cleanup {
  showPlaceholder(element, url);
  return whenNearViewport(element, () => {
    // The path alone goes in, so the host can't end up in the alternative text.
    const image = createImage(new URL(url).pathname);
    image.addEventListener("error", () => showUnavailable(element, "Image unavailable", url), { once: true });
    image.src = url;
    element.replaceChildren(image);
    return undefined;
  });
}

/** To look at a list tells nobody of it: the other site learns of it only when somebody wants to see what it has. */
function showFrame(element: HTMLElement, media: Exclude<MediaUrl, { readonly type: "external-image" }>): Cleanup {
  // Does nothing until the frame is opened. The cleanup calls it through a function of its own,
  // since it is replaced later.
  let end = () => {};
  const open = (event: MouseEvent) => {
    // Keeps the press from also reaching handlers of the elements around it.
    event.stopPropagation();
    const frame = createFrame(media);
    frame.addEventListener("error", () => showUnavailable(element, "Media unavailable", media.url));
    element.replaceChildren(frame);
    // Only posts report a height; a video keeps the one from its styles.
    const stopFollowing = media.type === "tweet" ? followHeight(frame) : () => {};
    end = () => {
      stopFollowing();
      frame.remove();
    };
  };
  const label = media.type === "youtube" ? "Play video" : "Show post";
  element.replaceChildren(createLink(media.url), createButton({ label, small: true, onClick: open }));
  return () => end();
}

function createFrame(media: Exclude<MediaUrl, { readonly type: "external-image" }>): HTMLIFrameElement {
  const isVideo = media.type === "youtube";
  const frame = buildElement("iframe", {
    class: "quimbel-search-property-media-frame",
    "data-media-type": media.type,
    title: isVideo ? "YouTube video" : "X post",
    loading: "lazy",
    referrerpolicy: isVideo ? "strict-origin-when-cross-origin" : "no-referrer",
    ...(isVideo
      ? { allowfullscreen: true, allow: "encrypted-media; fullscreen; picture-in-picture" }
      : { scrolling: "no" }),
  });
  // Set last, when the referrer policy and the permissions are already on the frame.
  frame.src = isVideo ? videoAddress(media.id, media.start) : postAddress(media.id);
  return frame;
}

function videoAddress(id: string, start: number): string {
  // A start of 0 is left out: 42 gives "?start=42", 0 gives nothing.
  return `${VIDEO_EMBED_ORIGIN}/embed/${encodeURIComponent(id)}${start ? `?start=${start}` : ""}`;
}

function postAddress(id: string): string {
  // Anything but "light" counts as dark, a missing theme too.
  const theme = document.documentElement.dataset.theme === "light" ? "light" : "dark";
  const query = new URLSearchParams({ id, theme, dnt: "1", align: "left", maxwidth: "550" });
  return `${POST_EMBED_ORIGIN}/embed/Tweet.html?${query}`;
}

/** A post tells how high it is once it is drawn. */
function followHeight(frame: HTMLIFrameElement): Cleanup {
  const listener = ({ source, data }: MessageEvent) => {
    // Every open post listens on the same window, so each takes only the messages of its own
    // frame.
    if (source !== frame.contentWindow) return;
    const message = data?.["twttr.embed"];
    // A missing height becomes NaN, which fails the comparison below and leaves the frame as it
    // is. A height of 612.3 becomes 613px.
    const height = message?.method === "twttr.private.resize" ? Number(message.params?.[0]?.height) : 0;
    if (height > 0) frame.style.height = `${Math.ceil(height)}px`;
  };
  window.addEventListener("message", listener);
  // The window would otherwise hold on to the listener, and with it the removed frame.
  return () => window.removeEventListener("message", listener);
}

/**
 * Leaves the source unset, so that callers can listen for errors before loading begins.
 */
function createImage(path: string): HTMLImageElement {
  return buildElement("img", {
    class: "quimbel-search-property-media-image",
    alt: fileNameOf(path.replace(/[?#].*$/s, "")) || "Image",
    loading: "lazy",
    decoding: "async",
  });
}

function showPlaceholder(element: HTMLElement, url: string): void {
  element.replaceChildren(createLink(url));
}

function showUnavailable(element: HTMLElement, text: string, url: string): void {
  const notice = buildElement("span", { class: "quimbel-search-property-media-notice", title: url });
  notice.append(createIcon("image", 14), text);
  element.replaceChildren(notice);
}

function createLink(url: string): HTMLElement {
  return buildElement("a", {
    class: "quimbel-search-property-media-link",
    href: url,
    target: "_blank",
    rel: "noopener noreferrer",
    text: url.replace(/^https?:\/\/(?:www\.)?/i, ""),
  });
}
