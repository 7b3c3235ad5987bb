import { withoutComments } from "../../../../shared/up-to-last";
import { buildElement } from "../../../kit/build-element";
import type { WikilinkTarget } from "../../../note/links/records";
import type { LinkTargetResolution } from "../../../note/links/resolve-link-target";
import { linkTargetSpec, parseWikilinkTarget, readTitleFirst } from "../../../note/links/wikilinks";
import { headingPlainText } from "../../../note/text/heading-plain-text";
import { noteTitleKey } from "../../../note/title-key";
import type { LinkBehavior, LinkPolicy } from "../contracts/link-policy";
import { type AssetLink, linkStateTitle, lookupAssetLink, resolveLinkTitle } from "./asset-links";
import type { LinkData } from "./ports";
import {
  createTaskLinkToggle,
  findNoteMeta,
  keepOneBox,
  type LinkedTask,
  setWikilinkTaskState,
  syncTaskToggle,
  taskStateOfMeta,
} from "./task-links";

/** What a link is drawn with. */
export interface LinkContext {
  readonly sourceNoteId: string;
  readonly linkPolicy?: LinkPolicy | null;
  readonly dataModule: LinkData | null;
  /** Links can be reached and pressed by keyboard. */
  readonly interactive?: boolean;
}

export type BrokenLinkReason = "target" | "note" | "heading" | "block";

/** Takes the inside of a wikilink apart for showing it. Titles and names of files may hold "#" and "^" themselves. */
export function parseWikilinkParts(inner: string, data: LinkData | null): WikilinkTarget {
  const parts = readTitleFirst(parseWikilinkTarget(inner), (name) => data?.isLinkName?.(name) ?? false);
  return { ...parts, target: parts.target.trim() };
}

/** The name of a target as a reader expects it: without its folder and the ending of note files. */
export function linkDisplayName(target: string): string {
  return target
    .trim()
    .replace(/\.md$/i, "")
    .replace(/^.*\/(?=.)/, "");
}

/** The same for the note that a link leads to, whose title may hold a slash itself. */
export function linkedNoteName(target: string, noteId: string | null, data: LinkData | null): string {
  const whole = target.trim();
  const title = noteId && whole.includes("/") ? findNoteMeta(data, noteId)?.title : null;
  return title && noteTitleKey(title) === noteTitleKey(whole) ? whole : linkDisplayName(whole);
}

export function linkDisplayText({ alias, target, heading }: WikilinkTarget, name = linkDisplayName(target)): string {
  if (alias) return alias;
  return heading ? [name, headingPlainText(heading)].filter(Boolean).join(" › ") : name;
}

/** What a policy says about a link. A policy that fails reveals nothing where notes are shared. */
export function askLinkPolicy(policy: LinkPolicy, sourceNoteId: string, parts: WikilinkTarget): LinkBehavior {
  try {
    return policy.getLinkBehavior(sourceNoteId, linkTargetSpec(parts));
  } catch {
    return { state: policy.context === "shared" ? "unavailable" : "unresolved" };
  }
}

/** A wikilink of a preview, as far as it is known at once. `resolveRenderedWikilinks` finds out the rest. */
export function renderWikilink(inner: string, context: LinkContext): HTMLElement {
  const data = context.dataModule;
  const parts = parseWikilinkParts(inner, data);
  const { linkPolicy: policy, sourceNoteId } = context;
  const behavior = policy && sourceNoteId ? askLinkPolicy(policy, sourceNoteId, parts) : null;
  if (behavior?.state === "unavailable") {
    return buildElement("span", { class: "md-wikilink-unavailable", text: linkDisplayText(parts) || "Untitled" });
  }
  const policyTarget = behavior?.state === "target" ? behavior.target.noteId : null;
  const titleTarget = behavior ? null : resolveLinkTitle(data, parts, sourceNoteId);
  const asset = policyTarget || titleTarget ? null : lookupAssetLink(parts.target, data);
  const kind = asset ? "note" : parts.block ? "block" : parts.heading ? "heading" : "note";
  const noteId = policyTarget ?? (kind === "note" ? titleTarget : null);
  const unresolved = asset ? asset.state === "missing" : behavior?.state === "unresolved";

  const link = buildElement("span", { class: "md-wikilink" });
  link.classList.toggle("md-wikilink--unresolved", unresolved);
  describeLinkState(link, asset, unresolved);
  const bar = inner.indexOf("|");
  const attributes = link.dataset;
  attributes.wikilinkTarget = bar < 0 ? inner : inner.slice(0, parts.escapedAlias ? bar - 1 : bar);
  attributes.wikilinkRaw = inner;
  attributes.wikilinkNoteTarget = parts.target;
  attributes.wikilinkKind = kind;
  if (sourceNoteId) attributes.wikilinkSourceNoteId = sourceNoteId;
  if (parts.heading !== undefined) attributes.wikilinkHeading = parts.heading;
  if (parts.block !== undefined) attributes.wikilinkBlock = parts.block;
  if (parts.alias !== undefined) attributes.wikilinkAlias = parts.alias;
  if (noteId) attributes.wikilinkNoteId = noteId;
  if (policyTarget) attributes.wikilinkPolicyTarget = "true";
  if (!asset && (kind === "note" ? !policy : policyTarget !== null || !policy)) attributes.wikilinkResolvable = "true";

  const name = linkedNoteName(parts.target, policyTarget ?? titleTarget, data);
  if (parts.alias) link.append(parts.alias);
  else if (kind === "block") link.append(...blockLabel(linkDisplayText(parts, name)));
  else if (kind === "heading") link.append(headingPlainText(parts.heading!));
  else link.append(name || "Untitled");
  showTask(link, noteId ? taskStateOfMeta(findNoteMeta(data, noteId)) : null, data);
  tellAsLink(link, context);
  return link;
}

/** A Markdown link to a file that is no note. Its path counts from the folder of its own note. */
export function renderFileLink(path: string, label: string, context: LinkContext): HTMLElement {
  const link = buildElement("span", {
    class: "md-wikilink md-wikilink--asset",
    "data-wikilink-target": path,
    "data-wikilink-source-note-id": context.sourceNoteId || undefined,
    text: label,
  });
  return tellAsLink(link, context);
}

/** A Markdown link to something that isn't there. */
export function renderLostLink(path: string, label: string, context: LinkContext): HTMLElement {
  const link = buildElement("span", {
    class: "md-wikilink md-wikilink--unresolved",
    "data-lost-path": path,
    "data-wikilink-source-note-id": context.sourceNoteId || undefined,
    title: linkStateTitle("asset", "missing"),
    text: label,
  });
  return tellAsLink(link, context);
}

/**
 * Lets something that leads elsewhere be told as a link, and be reached where the text is there to be used. Whoever
 * shows the note listens for presses of the mouse, so the keyboard makes one.
 */
export function tellAsLink(link: HTMLElement, { interactive }: Pick<LinkContext, "interactive">): HTMLElement {
  link.setAttribute("role", "link");
  if (!interactive) return link;
  link.tabIndex = 0;
  link.addEventListener("keydown", (event) => {
    if (event.key !== "Enter" || event.target !== link) return;
    event.preventDefault();
    link.dispatchEvent(new MouseEvent("mousedown", { bubbles: true, cancelable: true }));
  });
  return link;
}

function describeLinkState(link: HTMLElement, asset: AssetLink | null, unresolved: boolean): void {
  if (asset) {
    const state = asset.state === "missing" ? "missing" : asset.ambiguous ? "ambiguous" : "ok";
    link.classList.add("md-wikilink--asset");
    link.classList.toggle("md-wikilink--asset-missing", state === "missing");
    link.dataset.linkKind = "asset";
    link.dataset.linkState = state;
    link.title = linkStateTitle("asset", state, asset.state === "found" ? asset.path : "");
  } else if (unresolved) {
    link.dataset.linkKind = "note";
    link.dataset.linkState = "missing";
    link.title = linkStateTitle("note", "missing");
  }
}

function blockLabel(name: string): (Node | string)[] {
  return [
    buildElement("span", { class: "md-wikilink-label", text: name || "Untitled" }),
    " ",
    buildElement("span", { class: "md-wikilink-block-badge", "aria-label": "Block link", text: "¶" }),
  ];
}

function showTask(link: HTMLElement, task: LinkedTask | null, data: LinkData | null): void {
  setWikilinkTaskState(link, task);
  const toggle = link.querySelector<HTMLInputElement>(".task-link-toggle");
  if (!task) toggle?.remove();
  else if (toggle) syncTaskToggle(toggle, task);
  else link.prepend(createTaskLinkToggle(task, { dataModule: data }));
  const words = link.closest(".md-task-text");
  if (words) keepOneBox(words);
}

export interface WikilinkResolutionPass {
  /** False: links stay as they were drawn. */
  readonly resolveWikilinks?: boolean;
  readonly resolveWikilinkTarget?: LinkData["resolveWikilinkTarget"];
  readonly dataModule: LinkData | null;
  readonly sourceNoteId?: string;
}

/** Looks where the links of a rendered note lead, and marks those that lead nowhere. */
export async function resolveRenderedWikilinks(
  container: HTMLElement,
  options: WikilinkResolutionPass,
): Promise<readonly HTMLElement[]> {
  const links = [...container.querySelectorAll<HTMLElement>('.md-wikilink[data-wikilink-resolvable="true"]')];
  if (links.length === 0 || options.resolveWikilinks === false) return [];
  const data = options.dataModule;
  const resolve = options.resolveWikilinkTarget ?? data?.resolveWikilinkTarget?.bind(data);
  if (!resolve) return [];
  await Promise.all(
    links.map(async (link) => {
      const parts = readWikilinkParts(link);
      const sourceNoteId = options.sourceNoteId || link.dataset.wikilinkSourceNoteId;
      const targetNoteId = link.dataset.wikilinkNoteId;
      try {
        const result = await resolve(
          parts,
          sourceNoteId ? { sourceNoteId, targetSpec: parts, ...(targetNoteId && { targetNoteId }) } : undefined,
        );
        if (!container.contains(link) || !result) return;
        if (result.kind === "lost") markWikilinkBroken(link, result.reason);
        else applyWikilinkResolution(link, result, data);
      } catch {
        // The link stays as it was drawn.
      }
    }),
  );
  return links;
}

export function applyWikilinkResolution(
  link: HTMLElement,
  result: Exclude<LinkTargetResolution, { readonly kind: "lost" }>,
  data: LinkData | null,
): void {
  link.classList.remove("md-wikilink--broken", "md-wikilink--unresolved");
  const attributes = link.dataset;
  delete attributes.wikilinkBrokenReason;
  delete attributes.linkKind;
  delete attributes.linkState;
  attributes.wikilinkNoteId = result.noteId;
  const hasLines = result.kind === "block" || result.kind === "heading";
  if (hasLines) {
    attributes.wikilinkLineStart = String(result.lineStart);
    attributes.wikilinkLineEnd = String(result.lineEnd);
  } else {
    delete attributes.wikilinkLineStart;
    delete attributes.wikilinkLineEnd;
  }
  const preview = hasLines ? previewText(result.text) : "";
  link.removeAttribute("title");
  if (preview) {
    attributes.wikilinkPreview = preview;
    link.title = preview;
  }

  const meta = findNoteMeta(data, result.noteId);
  const parts = readWikilinkParts(link);
  const name = meta?.title || linkDisplayName(parts.target);
  // Words of its own stay as they are formatted.
  if (!parts.alias && result.kind === "block") {
    link.replaceChildren(...blockLabel(linkDisplayText(parts, name)));
  } else if (!parts.alias && result.kind === "inkBookmark")
    link.replaceChildren(`${name || "Untitled"} › ${result.name}`);
  else if (!parts.alias && result.kind === "heading") {
    link.replaceChildren(headingPlainText(result.heading || parts.heading || "") || name || "Untitled");
  }
  showTask(link, taskStateOfMeta(meta), data);
}

const MAX_PREVIEW_LENGTH = 240;

function previewText(text: string): string {
  const line = withoutComments(text).replace(/\s+/g, " ").trim();
  return line.length > MAX_PREVIEW_LENGTH ? `${line.slice(0, MAX_PREVIEW_LENGTH - 1)}…` : line;
}

/** Shows that a link leads nowhere any more, with a button to mend it where a note holds it. */
export function markWikilinkBroken(link: HTMLElement, reason: BrokenLinkReason = "target"): void {
  link.classList.add("md-wikilink--broken");
  link.classList.remove("md-wikilink--unresolved");
  const attributes = link.dataset;
  attributes.linkKind = "note";
  attributes.linkState = "missing";
  attributes.wikilinkBrokenReason = reason;
  delete attributes.wikilinkNoteId;
  delete attributes.wikilinkLineStart;
  delete attributes.wikilinkLineEnd;
  delete attributes.wikilinkPreview;
  showTask(link, null, null);
  const lost = reason === "heading" ? "heading" : reason === "block" ? "block" : "note";
  link.title = `The ${lost} isn't there any more`;

  const parts = readWikilinkParts(link);
  const name = linkDisplayName(parts.target);
  if (!parts.alias)
    link.replaceChildren(
      ...(parts.block ? blockLabel(linkDisplayText(parts, name)) : [parts.heading || name || "Missing link"]),
    );
  if (!attributes.wikilinkSourceNoteId) return;
  const reconnect = buildElement("button", { type: "button", class: "md-wikilink-reconnect", text: "Reconnect" });
  const ask = (event: Event) => {
    event.preventDefault();
    event.stopPropagation();
    const { wikilinkTarget: target, wikilinkRaw: raw, wikilinkSourceNoteId: sourceNoteId } = attributes;
    const detail = { target, raw, parts, reason, sourceNoteId };
    link.dispatchEvent(new CustomEvent("wikilinkReconnect", { bubbles: true, detail }));
  };
  reconnect.addEventListener("mousedown", ask);
  // From the keyboard a press comes as a click alone.
  reconnect.addEventListener("click", (event) => {
    if (event.detail === 0) ask(event);
  });
  link.append(" ", reconnect);
}

/** Reads a rendered link back. */
export function readWikilinkParts(link: HTMLElement): WikilinkTarget {
  const { wikilinkNoteTarget, wikilinkAlias, wikilinkHeading, wikilinkBlock } = link.dataset;
  return {
    target: wikilinkNoteTarget ?? "",
    ...(wikilinkAlias !== undefined && { alias: wikilinkAlias }),
    ...(wikilinkHeading !== undefined && { heading: wikilinkHeading }),
    ...(wikilinkBlock && { block: wikilinkBlock }),
  };
}

/** What a rendered link, of a preview or of an editor, leads to as written; null for an element that is no link. */
export function readWikilinkTarget(link: HTMLElement): string | null {
  return link.dataset.wikilinkTarget || null;
}

export interface WikilinkClickDetail {
  readonly target: string;
  readonly raw: string;
  readonly noteId: string | undefined;
  readonly kind: string;
  readonly sourceNoteId?: string;
  readonly lineNumber?: number;
  readonly highlightLine?: true;
  readonly blockId?: string;
  readonly heading?: string;
}

/** What a press on a link, of a preview or of an editor, asks to open. */
export function readWikilinkClickDetail(
  link: HTMLElement,
  options: { readonly sourceNoteId?: string } = {},
): string | WikilinkClickDetail {
  const attributes = link.dataset;
  const target = attributes.wikilinkTarget ?? "";
  const sourceNoteId = options.sourceNoteId || attributes.wikilinkSourceNoteId;
  const { wikilinkNoteId: noteId, wikilinkBlock: blockId, wikilinkHeading: heading } = attributes;
  if (!noteId && !sourceNoteId && !blockId && !heading) return target;
  const lineNumber = Number(attributes.wikilinkLineStart ?? Number.NaN);
  return {
    target,
    raw: attributes.wikilinkRaw ?? target,
    noteId,
    kind: attributes.wikilinkKind || "note",
    ...(sourceNoteId && { sourceNoteId }),
    ...(Number.isFinite(lineNumber) && { lineNumber, highlightLine: true as const }),
    ...(blockId && { blockId }),
    ...(heading && { heading }),
  };
}
