import {
  EMBED_FRAME_PAGE,
  EMBED_SANDBOX,
  embedDocumentPolicy,
  FRAME_DOCUMENT,
  FRAME_READY,
  MAX_EMBED_HTML_BYTES,
  MAX_TRUSTED_EMBED_HTML_BYTES,
  TRUSTED_EMBED_FRAME_PAGE,
} from "./policies";

export type EmbedDocument =
  | { readonly ok: true; readonly srcdoc: string }
  | { readonly ok: false; readonly reason: "too-large"; readonly maxBytes: number };

/**
 * Makes of an HTML file the document of an embed frame: with the policy that keeps it to itself. Only the frame parses
 * it, since a page can be written so that this takes hours.
 */
export function buildEmbedDocument(
  html: string,
  { trusted = false }: { readonly trusted?: boolean } = {},
): EmbedDocument {
  if (typeof html !== "string") throw new TypeError("Embed HTML must be a string.");
  const maxBytes = trusted ? MAX_TRUSTED_EMBED_HTML_BYTES : MAX_EMBED_HTML_BYTES;
  if (isLongerThan(html, maxBytes)) return { ok: false, reason: "too-large", maxBytes };
  const policy = `<meta http-equiv="Content-Security-Policy" content="${embedDocumentPolicy(trusted)}">`;
  return { ok: true, srcdoc: `<!DOCTYPE html>${policy}${html}` };
}

function isLongerThan(text: string, bytes: number): boolean {
  // No character takes more than three bytes for each of its units, so most texts need no count.
  return text.length > bytes || (text.length * 3 > bytes && new TextEncoder().encode(text).length > bytes);
}

export interface EmbedFrameOptions {
  readonly srcdoc: string;
  readonly title?: string;
  readonly trusted?: boolean;
  /** The frame page that takes the document. Null runs the document without one. */
  readonly frameUrl?: string | null;
  /** What the document may do, and whatever it leads the frame to. */
  readonly sandbox?: string;
}

/** What each frame on a frame page is to show. */
const documents = new WeakMap<HTMLIFrameElement, string>();
const listening = new WeakSet<Window>();

/** A frame for an embedded document, cut off from the application and its files. */
export function createEmbedFrame({
  srcdoc,
  title = "Interactive embed",
  trusted = false,
  frameUrl = defaultFrameUrl(trusted),
  sandbox = EMBED_SANDBOX,
}: EmbedFrameOptions): HTMLIFrameElement {
  if (typeof srcdoc !== "string") throw new TypeError("An embed srcdoc string is required.");
  const frame = document.createElement("iframe");
  frame.referrerPolicy = "no-referrer";
  frame.setAttribute("allow", "");
  frame.title = title;
  frame.setAttribute("sandbox", sandbox);
  if (frameUrl) {
    documents.set(frame, srcdoc);
    if (!listening.has(window)) {
      listening.add(window);
      window.addEventListener("message", relayEmbedDocument);
    }
    frame.setAttribute("data-quimbel-embed-frame", "");
    frame.src = frameUrl;
  } else {
    frame.srcdoc = srcdoc;
  }
  return frame;
}

/** The application serves the frame pages beside its own. Elsewhere, as in tests, there are none. */
function defaultFrameUrl(trusted: boolean): string | null {
  if (!/^(?:https?|app):$/.test(location.protocol)) return null;
  return new URL(trusted ? TRUSTED_EMBED_FRAME_PAGE : EMBED_FRAME_PAGE, `${location.origin}/`).href;
}

/** Hands a frame page its document, once it asks. */
export function relayEmbedDocument(event: MessageEvent): void {
  if ((event.data as { type?: unknown } | null)?.type !== FRAME_READY) return;
  const frames = document.querySelectorAll<HTMLIFrameElement>("iframe[data-quimbel-embed-frame]");
  const frame = [...frames].find((candidate) => candidate.contentWindow === event.source);
  const html = frame && documents.get(frame);
  if (!frame || html === undefined) return;
  if (isReachable(frame)) {
    console.error("[html-embed] embed-frame is not sandboxed; the embed was not loaded.");
    return;
  }
  frame.contentWindow?.postMessage({ type: FRAME_DOCUMENT, html }, "*");
}

function isReachable(frame: HTMLIFrameElement): boolean {
  try {
    return frame.contentDocument !== null;
  } catch {
    return false;
  }
}
