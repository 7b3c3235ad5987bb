import createPurifier, { type Config } from "dompurify";
import { emailFrameCsp } from "../../../shared/email-frame";
import { normalizeContentId } from "./content-ids";
import type { EmailAttachment } from "./message";
import type { ShownBody } from "./shown-body";

export interface EmailFrameDocument {
  readonly html: string;
  /** How many things of the web the body would load. */
  readonly remoteReferences: number;
  /** The content ids of the pictures that the body shows. */
  readonly referencedIds: ReadonlySet<string>;
}

const MAX_IMAGE_BYTES = 5 * 1024 * 1024;
const MAX_TOTAL_IMAGE_BYTES = 20 * 1024 * 1024;

const RULES: Config = {
  WHOLE_DOCUMENT: true,
  RETURN_DOM: true,
  ADD_TAGS: ["style"],
  ADD_ATTR: ["target", "background", "bgcolor"],
  ALLOW_DATA_ATTR: false,
  FORBID_TAGS: `script noscript template iframe frame frameset object embed applet base meta link form input button
    textarea select option audio video source track portal`.split(/\s+/),
};

/** Mail is written for white paper, whatever the window looks like. */
const BASE_STYLE = `
  :root { color-scheme: light; background: #fff; }
  body { margin: 16px; color: #222; font: 14px/1.5 system-ui, sans-serif; overflow-wrap: anywhere; }
  img { max-width: 100%; height: auto; }
  pre.email-plain-text { margin: 0; font: inherit; white-space: pre-wrap; }
  blockquote { margin: 0 0 0 4px; padding-left: 12px; border-left: 2px solid #ccc; }
`;

const REMOTE = /^\s*(?:https?:)?\/\//i;
const REMOTE_IN_STYLE = /url\(\s*["']?\s*(?:https?:)?\/\//gi;

/** Makes of a message's body a document that can't run anything, and that loads only what its policy allows. */
export function buildEmailFrameDocument(
  body: ShownBody,
  attachments: readonly EmailAttachment[],
  allowsRemoteImages: boolean,
): EmailFrameDocument {
  const images = inlineImageDataUrls(attachments);
  const referencedIds = new Set<string>();
  let remoteReferences = 0;
  const countStyle = (style: string) => {
    remoteReferences += style.match(REMOTE_IN_STYLE)?.length ?? 0;
  };
  // An instance of its own, so that its hooks concern nobody else.
  const purifier = createPurifier(window);
  purifier.addHook("uponSanitizeAttribute", (_, attribute) => {
    const { attrName: name, attrValue: value } = attribute;
    const id = name === "src" ? /^\s*cid:(.*)$/is.exec(value)?.[1] : undefined;
    if (id !== undefined) {
      const contentId = normalizeContentId(id);
      referencedIds.add(contentId);
      const image = images.get(contentId);
      if (image) attribute.attrValue = image;
      else attribute.keepAttr = false;
    } else if (name === "style") countStyle(value);
    else if (["src", "background", "poster", "srcset"].includes(name) && REMOTE.test(value)) remoteReferences++;
  });
  purifier.addHook("afterSanitizeAttributes", (element) => {
    if (element.nodeName !== "A" || !element.hasAttribute("href")) return;
    element.setAttribute("target", "_blank");
    element.setAttribute("rel", "noopener noreferrer");
  });
  const source = body.html ?? `<pre class="email-plain-text">${escapeHtml(body.text ?? "")}</pre>`;
  const root = purifier.sanitize(source, { ...RULES, RETURN_DOM: true }) as HTMLElement;
  const styles = [...root.querySelectorAll("style")];
  for (const style of styles) countStyle(style.textContent ?? "");
  const headStyles = styles.filter((style) => style.closest("head")).map((style) => style.outerHTML);
  const head = [
    '<meta charset="utf-8">',
    `<meta http-equiv="Content-Security-Policy" content="${emailFrameCsp(allowsRemoteImages)}">`,
    '<meta name="referrer" content="no-referrer">',
    '<base target="_blank">',
    `<style>${BASE_STYLE}</style>`,
    ...headStyles,
  ];
  const content = root.querySelector("body")?.outerHTML ?? "<body></body>";
  return {
    html: `<!DOCTYPE html><html><head>${head.join("")}</head>${content}</html>`,
    remoteReferences,
    referencedIds,
  };
}

/** The pictures that a message brings along, as addresses that hold them, by their content ids. */
function inlineImageDataUrls(attachments: readonly EmailAttachment[]): ReadonlyMap<string, string> {
  const urls = new Map<string, string>();
  let total = 0;
  for (const { contentId, content, mimeType, size } of attachments) {
    const isImage = /^image\/(?!svg\+xml)[\w.+-]+$/.test(mimeType);
    if (!contentId || !content || !isImage || size > MAX_IMAGE_BYTES || total + size > MAX_TOTAL_IMAGE_BYTES) continue;
    total += size;
    urls.set(contentId.toLowerCase(), `data:${mimeType};base64,${toBase64(content)}`);
  }
  return urls;
}

function toBase64(bytes: Uint8Array): string {
  const parts: string[] = [];
  for (let from = 0; from < bytes.length; from += 0x8000)
    parts.push(String.fromCharCode(...bytes.subarray(from, from + 0x8000)));
  return btoa(parts.join(""));
}

const ENTITIES: Readonly<Record<string, string>> = { "&": "&amp;", "<": "&lt;", ">": "&gt;", '"': "&quot;" };
const escapeHtml = (text: string) => text.replace(/[&<>"]/g, (sign) => ENTITIES[sign] ?? sign);
