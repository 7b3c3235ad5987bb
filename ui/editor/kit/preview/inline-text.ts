import { validateVaultRelativePath } from "../../../../shared/fs/paths";
import { isWebScheme, readOpeningScheme } from "../../../../shared/links/link-schemes";
import { harmlessAddress, isUncheckedPicture } from "../../../../shared/pictures/harmless-picture";
import { buildElement } from "../../../kit/build-element";
import { createIcon } from "../../../kit/icons";
import { filterUntrustedAddress, isPlainRelativePath, normalizeLinkAddress } from "../../../note/links/link-addresses";
import type { LinkDefinitions } from "../../../note/links/link-definitions";
import { findWebAddresses } from "../../../note/locale/web-addresses";
import type { TagRegistry } from "../../../note/tags/records";
import { openExternalLink } from "../external-links";
import { createMathElement, type EquationCount } from "../math/math-element";
import { appendCellText, appendMarkup, type DrawnMarkup, formatLabel, type MarkupDrawing } from "./append-markup";
import { lostLinkPath, readPictureEmbed, relativeAssetLinkPath } from "./asset-links";
import { scanInlineMarkup } from "./inline-markup";
import { findPropertyTokens, readPropertyFieldContext, renderPropertyField } from "./property-fields";
import { previewServices } from "./services";
import { type LinkContext, renderFileLink, renderLostLink, renderWikilink, tellAsLink } from "./wikilinks";

/** What a line of Markdown is rendered with. */
export interface InlineContext extends LinkContext {
  /** Somebody else's text: nothing of it is loaded from the web, and its links lead only there. */
  readonly untrustedSharedContent?: boolean;
  /** False: pictures of the web show as links, so that showing the text tells nobody anything. */
  readonly remoteImages?: boolean;
  readonly hideBlockAnchors?: boolean;
  /** False: links and addresses show as text. */
  readonly renderLinks?: boolean;
  /** The note's property values, for the properties that the text names. */
  readonly sourceNoteContext?: unknown;
  /** What links such as `[words][name]` refer to. */
  readonly linkDefinitions?: LinkDefinitions;
  readonly equations?: EquationCount;
  /** The text stands in a table. */
  readonly isCell?: boolean;
  /** All there is so far of a text that is being written. */
  readonly textSoFar?: string;
}

// Blanks are looked at from their first one on: a long run of them must not cost quadratic time.
const MIND_MAP_MARKER = /(?<![ \t])[ \t]*<!--mm:[A-Za-z\d]{2,16}(?: bg=#[\da-f]{6})?-->/gi;
const HIDDEN_ANCHOR = /(?<!\s)\s*<!--\^=[\w-]{8,}-->\s*$/;
const PLAIN_ANCHOR = /(^|\s)\^[A-Za-z\d-]+\s*$/;

/** Renders the text of a block with all that it holds. */
export function renderInlineText(element: HTMLElement, text: string, context: InlineContext): void {
  renderInlineMarkup(element, context.hideBlockAnchors ? withoutAnchors(text) : text, context);
}

/** The text of a block without the marks by which links and mind maps find it. */
export function withoutAnchors(text: string): string {
  if (!text.includes("^") && !text.includes("<!--mm:")) return text;
  return text.replace(MIND_MAP_MARKER, "").replace(HIDDEN_ANCHOR, "").replace(PLAIN_ANCHOR, "$1").trimEnd();
}

export function renderInlineMarkup(element: HTMLElement, text: string, context: InlineContext): void {
  const marked = scanInlineMarkup(text, {
    definitions: context.linkDefinitions,
    isUnfinished: context.textSoFar?.endsWith(text.trimEnd()) ?? false,
  });
  appendMarkup(element, text, marked, {
    draw: (markup) => createMarkupElement(markup, context),
    drawText: (parent, plain) => {
      if (context.isCell) appendCellText(parent, plain, (line) => renderPlainRun(parent, line, context));
      else renderPlainRun(parent, plain, context);
    },
  });
}

/** The element of one construct, or null for one that shows as it is written. */
function createMarkupElement(markup: DrawnMarkup, context: InlineContext): HTMLElement | null {
  switch (markup.type) {
    case "math":
      return createMathElement(markup.source, markup.display, false, context.equations);
    case "image":
      return createImage(markup.alt, markup.source, context);
    case "embed":
      return createEmbed(markup.inner, context);
    case "wikilink":
    case "link": {
      const inLink = { ...context, renderLinks: false };
      return createFormattedLink(markup, context, (part) => createMarkupElement(part, inLink));
    }
    case "tag":
      return createPill("md-tag-pill", `#${markup.name}`, context);
    case "mention":
      return createPill("md-mention-pill", `@${markup.name}`, context);
    case "footnote":
    case "footnoteStart":
      return createFootnoteMark(markup.type, markup.label, context);
  }
}

/** A press leads from one to the other. */
export function createFootnoteMark(
  type: "footnote" | "footnoteStart",
  label: string,
  context: Pick<LinkContext, "interactive">,
): HTMLElement {
  const className = type === "footnote" ? "md-footnote-ref" : "md-footnote-backref";
  const name = type === "footnote" ? `Footnote ${label}` : `Footnote ${label}, back to the text`;
  const mark = buildElement("span", {
    class: className,
    "data-footnote-label": label,
    "aria-label": name,
    text: label,
  });
  return tellAsLink(mark, context);
}

function createPill(className: string, text: string, context: InlineContext): HTMLElement {
  const pill = buildElement("span", { class: className, text });
  colourPill(pill, previewServices().tagRegistry?.() ?? {});
  return tellAsLink(pill, context);
}

/** Gives the tags and mentions inside an element the colours of the registry. */
export function applyTagColours(element: HTMLElement, registry: TagRegistry): void {
  for (const pill of element.querySelectorAll<HTMLElement>(".md-tag-pill, .md-mention-pill")) {
    colourPill(pill, registry);
  }
}

/** Gives one tag or mention the colour of the registry. */
export function colourPill(pill: HTMLElement, registry: TagRegistry): void {
  const key = (pill.textContent ?? "").trim().replace(/^#/, "");
  const entry = Object.hasOwn(registry, key) ? registry[key] : undefined;
  pill.style.color = entry?.color ?? "";
  // Two more digits make the colour nearly transparent.
  pill.style.background = entry?.color ? (entry.bg ?? `${entry.color}26`) : "";
}

function createImage(alt: string, source: string, context: InlineContext): HTMLElement {
  const isAddress = /^(?:[a-z][a-z\d+.-]*:|\/\/)/i.test(source);
  if (context.remoteImages === false && isAddress && !/^(?:data|blob):/i.test(source)) {
    // Links don't nest.
    const link = context.renderLinks === false ? null : createOutsideLink(alt || source, source, context);
    return link ?? buildElement("span", { text: alt || source });
  }
  const image = buildElement("img", { class: "md-image-img", alt: alt || source, loading: "lazy" });
  const holder = buildElement("span", { class: "md-image-embed" }, image);
  const isAllowed = !context.untrustedSharedContent || (!isAddress && isSharedPath(source));
  if (!isAllowed) holder.classList.add("md-image-embed--unavailable");
  else if (isUncheckedPicture(source)) void harmlessAddress(source).then((address) => (image.src = address ?? ""));
  else if (/^(?:https?|data|blob):/i.test(source)) image.src = source;
  else Object.assign(holder.dataset, { filename: source, besideNote: "true" });
  return holder;
}

function isSharedPath(path: string): boolean {
  return isPlainRelativePath(path) && validateVaultRelativePath(path) !== null;
}

function createEmbed(inner: string, context: InlineContext): HTMLElement {
  const picture = readPictureEmbed(inner);
  if (picture && (!context.untrustedSharedContent || isSharedPath(picture.name))) {
    const { name, caption, width } = picture;
    const image = buildElement("img", { class: "md-image-img", alt: caption || name, loading: "lazy" });
    if (width !== null) {
      image.style.width = `${width}px`;
      image.style.maxWidth = "100%";
    }
    return buildElement("div", { class: "md-image-embed", "data-filename": name }, image);
  }
  return buildElement("span", { class: "md-transclusion", "data-embed-ref": inner, text: `![[${inner}]]` });
}

/** A link, or null for one that leads nowhere. `draw` makes the pictures and formulas among its words. */
export function createFormattedLink(
  markup: DrawnMarkup & { readonly type: "wikilink" | "link" },
  context: InlineContext,
  draw: MarkupDrawing["draw"],
): HTMLElement | null {
  if (markup.type === "wikilink") {
    const link = renderWikilink(markup.inner, context);
    formatLabel(link, link.dataset["wikilinkAlias"] ?? "", draw);
    return link;
  }
  const link = createLink(markup.label, markup.destination, context);
  if (link) formatLabel(link, markup.label, draw);
  return link;
}

function createLink(label: string, destination: string, context: InlineContext): HTMLElement | null {
  if (context.renderLinks === false) return null;
  if (/^quimbel-pdf:/i.test(destination)) {
    if (context.untrustedSharedContent) return null;
    const name = "Open PDF annotation";
    const attributes = { class: "md-pdf-annotation-jump", href: destination, title: name, "aria-label": name };
    return buildElement("a", attributes, createExternalLinkIcon());
  }
  if (!context.untrustedSharedContent) {
    const target = context.dataModule?.markdownLinkTarget?.(destination, { sourceNoteId: context.sourceNoteId });
    if (target) return renderWikilink(`${target}|${label}`, context);
    const path = relativeAssetLinkPath(destination);
    if (path) return renderFileLink(path, label, context);
  }
  const outside = createOutsideLink(label, destination, context);
  const lost = outside || context.untrustedSharedContent ? null : lostLinkPath(destination);
  return lost ? renderLostLink(lost, label, context) : outside;
}

function createOutsideLink(label: string, destination: string, context: InlineContext): HTMLElement | null {
  const normalized = normalizeLinkAddress(destination);
  const address = context.untrustedSharedContent ? filterUntrustedAddress(normalized) : normalized;
  if (address === null) return null;
  const link = buildElement("a", { class: "md-link", href: address, rel: "noopener noreferrer", text: label });
  if (isWebScheme(readOpeningScheme(address))) {
    link.target = "_blank";
    return link;
  }
  // Another program gets such a link, and only if the person allowed it.
  const open = (event: Event) => {
    event.preventDefault();
    if (event.type === "click") void openExternalLink(address);
  };
  link.addEventListener("click", open);
  link.addEventListener("auxclick", open);
  return link;
}

/** The text between constructs: properties that it names, and web addresses. */
function renderPlainRun(element: HTMLElement, text: string, context: InlineContext): void {
  let at = 0;
  const tokens = findPropertyTokens(text);
  const source = tokens.length > 0 ? readPropertyFieldContext(context) : null;
  for (const token of tokens) {
    if (token.from > at) renderTextWithUrls(element, text.slice(at, token.from), context);
    renderPropertyField(element, token, source);
    at = token.to;
  }
  if (at < text.length) renderTextWithUrls(element, text.slice(at), context);
}

export function renderTextWithUrls(element: HTMLElement, text: string, context: InlineContext): void {
  let at = 0;
  // Looking for addresses costs more than all the rest, and none goes without one of these.
  const found = context.renderLinks !== false && MAY_HOLD_ADDRESS.test(text) ? findWebAddresses(text) : [];
  for (const address of found) {
    const link = createOutsideLink(address.text, address.text, context);
    if (!link) continue;
    if (address.from > at) element.append(text.slice(at, address.from));
    element.append(link);
    at = address.to;
  }
  // Most elements hold a text and nothing else, which is faster to set.
  if (at === 0 && !element.firstChild) element.textContent = text;
  else if (at < text.length) element.append(text.slice(at));
}

const MAY_HOLD_ADDRESS = /:\/\//;

/** The sign of a link that leaves the text. */
export function createExternalLinkIcon(): SVGSVGElement {
  const icon = createIcon("open-outside", 15);
  icon.setAttribute("stroke-width", "2");
  return icon;
}
