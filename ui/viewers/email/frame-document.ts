import createPurifier, { type Config } from "dompurify";
import { toBase64 } from "../../../shared/base64";
import { emailFrameCsp } from "../../../shared/email-frame";
import { escapeMarkup } from "../../../shared/escape-markup";
import { Slices } from "../../../shared/slices";
import { normalizeContentId } from "./content-ids";
import type { EmailAttachment } from "./message";
import type { ShownBody } from "./shown-body";

export interface EmailFrameDocument {
  readonly html: string;
  /** How many things of the web the body would load. */
  readonly remoteReferences: number;
  /** The content ids of the pictures that the body shows. */
  readonly shownIds: ReadonlySet<string>;
}

const MAX_IMAGE_BYTES = 5 * 1024 * 1024;
const MAX_TOTAL_IMAGE_BYTES = 20 * 1024 * 1024;

const RULES = {
  RETURN_DOM: true,
  ADD_TAGS: ["style"],
  ADD_ATTR: ["target", "background", "bgcolor"],
  ALLOW_DATA_ATTR: false,
  FORBID_TAGS: `script noscript template iframe frame frameset object embed applet base meta link form input button
    textarea select option audio video source track portal`.split(/\s+/),
} as const satisfies Config;

/** Mail is written for white paper, whatever the window looks like. */
const BASE_STYLE = `
  :root { color-scheme: light; background: #fff; }
  body { margin: 16px; color: #222; font: 14px/1.5 system-ui, sans-serif; overflow-wrap: anywhere; }
  img { max-width: 100%; height: auto; }
  pre.email-plain-text { margin: 0; font: inherit; white-space: pre-wrap; }
  blockquote { margin: 0 0 0 4px; padding-left: 12px; border-left: 2px solid #ccc; }
`;

const REMOTE = /^\s*(?:https?:)?\/\//i;
const REMOTE_IN_STYLE = /url\(\s*(?:["']\s*)?(?:https?:)?\/\//gi;

/**
 * Makes of a message's body a document that can't run anything, and that loads only what its policy allows. Long bodies
 * are checked in parts, so that the window goes on meanwhile.
 */
export async function buildEmailFrameDocument(
  body: ShownBody,
  attachments: readonly EmailAttachment[],
  allowsRemoteImages: boolean,
): Promise<EmailFrameDocument> {
  const purifier = new BodyPurifier(inlineImageDataUrls(attachments));
  const source = body.html ?? `<pre class="email-plain-text">${escapeMarkup(body.text ?? "")}</pre>`;
  const page = await parseInParts(source);
  const styles = [...page.head.querySelectorAll("style")].map((style) => purifier.purifyStyle(style));
  const content = await purifier.purify(page.body);
  const head = [
    '<meta charset="utf-8">',
    `<meta http-equiv="Content-Security-Policy" content="${emailFrameCsp(allowsRemoteImages)}">`,
    '<meta name="referrer" content="no-referrer">',
    '<base target="_blank">',
    `<style>${BASE_STYLE}</style>`,
    ...styles,
  ];
  return {
    html: `<!DOCTYPE html><html><head>${head.join("")}</head>${content}</html>`,
    remoteReferences: purifier.remoteReferences,
    shownIds: purifier.shownIds,
  };
}

const PART_CODE_UNITS = 64 * 1024;

/** A document that belongs to no window: nothing in it runs or loads. */
async function parseInParts(source: string): Promise<Document> {
  const page = document.implementation.createHTMLDocument();
  const slices = new Slices();
  page.open();
  for (let from = 0; from < source.length; from += PART_CODE_UNITS) {
    page.write(source.slice(from, from + PART_CODE_UNITS));
    if (slices.due()) await slices.rest();
  }
  page.close();
  return page;
}

/** Elements that only hold others, so that these can be checked one by one. */
const CONTAINERS = new Set(
  "BODY DIV CENTER SECTION ARTICLE MAIN BLOCKQUOTE TABLE TBODY TR TD TH UL OL LI SPAN P FONT".split(" "),
);
/** Checking this many elements at a time takes a few milliseconds. */
const ELEMENTS_AT_ONCE = 200;

class BodyPurifier {
  readonly shownIds = new Set<string>();
  remoteReferences = 0;
  private readonly slices = new Slices();
  /** An instance of its own, so that its hooks concern nobody else. */
  private readonly purifier = createPurifier(window);

  constructor(private readonly images: ReadonlyMap<string, string>) {
    this.purifier.addHook("uponSanitizeAttribute", (_, attribute) => this.checkAttribute(attribute));
    this.purifier.addHook("afterSanitizeAttributes", (element) => {
      if (element.nodeName === "STYLE") this.countStyle(element.textContent ?? "");
      if (element.nodeName !== "A" || !element.hasAttribute("href")) return;
      element.setAttribute("target", "_blank");
      element.setAttribute("rel", "noopener noreferrer");
    });
  }

  purifyStyle(style: HTMLStyleElement): string {
    this.countStyle(style.textContent ?? "");
    // Within a style nothing is markup but its end.
    return `<style>${(style.textContent ?? "").replaceAll("</", "<\\/")}</style>`;
  }

  /** The checked markup of an element with all that is in it. Takes its content away. */
  async purify(element: Element): Promise<string> {
    const children = [...element.childNodes];
    element.replaceChildren();
    const shell = this.check(element);
    const end = shell.lastIndexOf("</");
    const parts: string[] = [];
    // Pictures load as soon as they belong to the window's own document, so nothing may leave the one it came in.
    const page = element.ownerDocument;
    let together = page.createDocumentFragment();
    let size = 0;
    const flush = async () => {
      if (size > 0) parts.push(this.check(together));
      together = page.createDocumentFragment();
      size = 0;
      if (this.slices.due()) await this.slices.rest();
    };
    for (const child of children) {
      const elements = child instanceof Element ? child.getElementsByTagName("*").length : 0;
      if (elements > ELEMENTS_AT_ONCE && CONTAINERS.has(child.nodeName)) {
        await flush();
        parts.push(await this.purify(child as Element));
        continue;
      }
      together.append(child);
      size += elements + 1;
      if (size > ELEMENTS_AT_ONCE) await flush();
    }
    await flush();
    return shell.slice(0, end) + parts.join("") + shell.slice(end);
  }

  private check(node: Node): string {
    const body = this.purifier.sanitize(node, RULES) as HTMLElement;
    return node.nodeName === "BODY" ? body.outerHTML : body.innerHTML;
  }

  private checkAttribute(attribute: { attrName: string; attrValue: string; keepAttr: boolean }): void {
    const { attrName: name, attrValue: value } = attribute;
    const id = name === "src" ? /^\s*cid:(.*)$/is.exec(value)?.[1] : undefined;
    if (id !== undefined) {
      const contentId = normalizeContentId(id);
      const image = this.images.get(contentId);
      if (image) {
        attribute.attrValue = image;
        this.shownIds.add(contentId);
      } else attribute.keepAttr = false;
    } else if (name === "style") this.countStyle(value);
    else if (["src", "background", "poster", "srcset"].includes(name) && REMOTE.test(value)) this.remoteReferences++;
  }

  private countStyle(style: string): void {
    this.remoteReferences += style.match(REMOTE_IN_STYLE)?.length ?? 0;
  }
}

/** Pictures that a browser shows. One of SVG could take forever to draw. */
const SHOWN_IMAGE = /^image\/(?!svg|tiff|hei[cf]|(?:x-)?[ew]mf)[\w.+-]+$/i;

/** The pictures that a message brings along, as addresses that hold them, by their content ids. */
function inlineImageDataUrls(attachments: readonly EmailAttachment[]): ReadonlyMap<string, string> {
  const urls = new Map<string, string>();
  let total = 0;
  for (const { contentId, content, mimeType, size } of attachments) {
    const isImage = SHOWN_IMAGE.test(mimeType);
    if (!contentId || !content || !isImage || size > MAX_IMAGE_BYTES || total + size > MAX_TOTAL_IMAGE_BYTES) continue;
    total += size;
    urls.set(contentId.toLowerCase(), `data:${mimeType};base64,${toBase64(content)}`);
  }
  return urls;
}
