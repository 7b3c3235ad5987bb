import { type SyntaxNode, type Tree, TreeFragment } from "@lezer/common";
import { type InlineParser, parser } from "@lezer/markdown";
import { nextTurn } from "../../../shared/fs/next-turn";
import { ANCHOR_FENCES, isBlockFence } from "../structure/block-fences";
import { sealingHtml } from "../text/html-blocks";
import { firstIndex, type TextSpan, touchesSpan } from "../text/inline-code";
import { singleReplacementChange } from "../text/single-replacement";
import { definitionKey } from "./link-definitions";
import type { LinkDestination, LinkDestinationKind, LinkDestinationList, WikilinkSpan } from "./records";
import { findWikilinks, parseWikilinkTarget } from "./wikilinks";

/** Code of these kinds has to say which block it stands for. */
const CHECKED_FENCES = Object.keys(ANCHOR_FENCES).filter(mayLeadToFiles);

function mayLeadToFiles(info: string): boolean {
  return isBlockFence(info) && ANCHOR_FENCES[info].mayLeadToFiles;
}

/** What every Markdown link needs, or the definition it refers to. Most notes have none, and need no parser. */
function mayHoldLinks(body: string): boolean {
  // Plain searches take a small part of the time that one expression for all of them takes.
  if (body.includes("](") || body.includes("]:")) return true;
  if ((body.includes("```") || body.includes("~~~")) && CHECKED_FENCES.some((info) => body.includes(info))) return true;
  return body.includes("<") && /<(?:[^\s<>]+[:@]|a\s|img\s)/i.test(body);
}

/** What hides a wikilink, as code does. */
function mayHideLinks(body: string): boolean {
  // A plain search for blanks would stop at every word.
  return ["`", "<", "~~~", "\t"].some((mark) => body.includes(mark)) || / {4}/.test(body);
}

/** Whether the links of a body are just these, its wikilinks, as far as that can be told without the parser. */
export function holdsOnlyWikilinks(body: string, wikilinks: { readonly length: number }): boolean {
  return !mayHoldLinks(body) && (wikilinks.length === 0 || !mayHideLinks(body));
}

/** Up to the next sign with which anything may begin or end that bears on links. */
const PLAIN_TEXT = /[^\\&`<*_[\]!]+/y;

/** Passes over words in one step. The parser would try each of its rules on every letter. */
const plainText: InlineParser = {
  name: "PlainText",
  before: "Escape",
  parse({ text, offset }, _next, position) {
    PLAIN_TEXT.lastIndex = position - offset;
    return PLAIN_TEXT.test(text) ? offset + PLAIN_TEXT.lastIndex : -1;
  },
};

/**
 * Reads the inner structure only of paragraphs in which links may stand. Wikilinks need none, and working it out takes
 * most of the time.
 */
const linkParser = parser.configure({ parseInline: [plainText], parseBlock: [sealingHtml] });
const parseInline = linkParser.parseInline.bind(linkParser);
linkParser.parseInline = (text, offset) => {
  if (!/[[<]/.test(text) || !/(?<!\[)\[(?!\[)|\]\(|[<`]/.test(text)) return [];
  return partsOf(text).flatMap(({ from, to }) => parseInline(text.slice(from, to), offset + from));
};

/**
 * A paragraph takes the parser a time that grows with the square of its length: a megabyte without a blank line would
 * take a minute. Only a link that stands across two parts is missed.
 */
const MAX_PART_LENGTH = 8192;

function partsOf(text: string): TextSpan[] {
  const parts: TextSpan[] = [];
  for (let from = 0; from < text.length; from = parts.at(-1)!.to) {
    const limit = from + MAX_PART_LENGTH;
    const part = text.slice(from, limit + 1);
    const gaps = limit < text.length ? ["\n", " "].map((gap) => from + part.lastIndexOf(gap)) : [];
    parts.push({ from, to: gaps.find((gap) => gap > from) ?? Math.min(limit, text.length) });
  }
  return parts;
}

/** In characters. Shorter texts are read in a few milliseconds. */
const LONG_TEXT = 50_000;

let lastLong: { readonly text: string; readonly tree: Tree } | null = null;
let prepared: { readonly body: string; readonly found: TreeScan } | null = null;

/** A long note is saved again and again while somebody writes in it. Only what has changed is read anew. */
function parseLinks(text: string): Tree {
  if (text.length < LONG_TEXT) return linkParser.parse(text);
  if (lastLong?.text !== text) lastLong = { text, tree: linkParser.parse(text, unchangedFragments(text)) };
  return lastLong.tree;
}

function unchangedFragments(text: string): readonly TreeFragment[] {
  const change = lastLong && singleReplacementChange(lastLong.text, text);
  if (!lastLong || !change) return [];
  const { from, to, insert } = change;
  const changed = { fromA: from, toA: to, fromB: from, toB: from + insert.length };
  return TreeFragment.applyChanges(TreeFragment.addTree(lastLong.tree), [changed]);
}

const PARSE_TURN_MS = 8;

/** Parses a long body between the person's keys, so that its links are found quickly when they are asked for next. */
export async function prepareLinks(body: string): Promise<void> {
  if (body.length < LONG_TEXT || !(mayHoldLinks(body) || (body.includes("[[") && mayHideLinks(body)))) return;
  const text = withoutDeepNesting(withLineFeeds(body));
  if (lastLong?.text === text) return;
  const parse = linkParser.startParse(text, unchangedFragments(text));
  let tree: Tree | null = null;
  while (!tree) {
    const end = performance.now() + PARSE_TURN_MS;
    while (!tree && performance.now() < end) tree = parse.advance();
    await nextTurn();
  }
  lastLong = { text, tree };
  prepared = { body, found: scanTree(body, tree, findWikilinks(body)) };
  await nextTurn();
}

const HIDDEN_NODES = new Set(["FencedCode", "CodeBlock", "InlineCode", "HTMLBlock", "CommentBlock"]);

/** Every link of a body, in any syntax, outside code and HTML. */
export function extractLinkDestinations(
  body: string,
  wikilinks: readonly WikilinkSpan[] = findWikilinks(body),
): LinkDestinationList {
  const found = scanBody(body, wikilinks);
  const destinations: LinkDestination[] = [];
  for (const occurrence of wikilinks) {
    if (touchesSpan(found.hidden, occurrence.start, occurrence.start + 1)) continue;
    const { raw, start, end } = occurrence;
    const { target } = parseWikilinkTarget(raw);
    const opening = body.indexOf("[[", start) + 2;
    const from = opening + raw.length - raw.trimStart().length;
    // Written out, as are most links of a vault: spreading one object into another takes several times as long.
    const address = destinationAt(body, { from, to: from + target.trim().length });
    destinations.push({
      destination: address.destination,
      from: address.from,
      to: address.to,
      kind: occurrence.isTransclusion ? "wiki-image" : "wikilink",
      location: start,
      occurrenceRange: { from: start, to: end },
      bindingSpec: raw,
    });
  }
  for (const link of found.links) {
    const address = link.address ?? found.definitions.get(link.label);
    if (!address) continue;
    destinations.push({
      ...destinationAt(body, address),
      kind: link.kind,
      location: link.range.from,
      occurrenceRange: link.range,
    });
  }
  destinations.sort((a, b) => a.location - b.location);
  return asList(destinations, found.unsupported);
}

interface FoundLink {
  readonly kind: LinkDestinationKind;
  readonly range: TextSpan;
  readonly address: TextSpan | null;
  /** Under which the address stands elsewhere, when the link has none of its own. */
  readonly label: string;
}

interface TreeScan {
  readonly hidden: readonly TextSpan[];
  readonly links: readonly FoundLink[];
  readonly definitions: ReadonlyMap<string, TextSpan>;
  readonly unsupported: boolean;
}

const NOTHING: TreeScan = { hidden: [], links: [], definitions: new Map(), unsupported: false };

function scanBody(body: string, wikilinks: readonly WikilinkSpan[]): TreeScan {
  if (prepared?.body === body) return prepared.found;
  if (holdsOnlyWikilinks(body, wikilinks)) return NOTHING;
  return scanTree(body, parseLinks(withoutDeepNesting(withLineFeeds(body))), wikilinks);
}

function scanTree(body: string, tree: Tree, wikilinks: readonly WikilinkSpan[]): TreeScan {
  const hidden: TextSpan[] = [];
  const links: FoundLink[] = [];
  const definitions = new Map<string, TextSpan>();
  let unsupported = false;
  tree.iterate({
    enter: (ref) => {
      const { name, from, to } = ref;
      if (name === "HTMLBlock" || name === "HTMLTag") links.push(...htmlLinks(body, from, to));
      if (HIDDEN_NODES.has(name)) {
        hidden.push({ from, to });
        if (name === "FencedCode" && !namesItsBlock(body, ref.node)) unsupported = true;
        return false;
      }
      if (name === "LinkReference") {
        const label = ref.node.getChild("LinkLabel");
        const address = ref.node.getChild("URL");
        const key = label && definitionKey(body.slice(label.from + 1, label.to - 1));
        if (key && address && !definitions.has(key)) definitions.set(key, address);
        return false;
      }
      if (name === "Autolink") {
        const address = ref.node.getChild("URL")!;
        links.push({ kind: "markdown-link", range: spanOf(address), address, label: "" });
        return false;
      }
      if (name !== "Link" && name !== "Image") return true;
      // To Markdown, the inner brackets of a wikilink are a link too.
      if (isInside(wikilinks, from)) return false;
      const kind = name === "Link" ? "markdown-link" : "markdown-image";
      const address = ref.node.getChild("URL");
      links.push({ kind, range: { from, to }, address, label: address ? "" : linkLabel(body, ref.node) });
      // A picture may stand for the text of a link. The text of a picture is never a link.
      return name === "Link";
    },
  });
  links.push(...linksAroundBrackets(body, { hidden, links, wikilinks }));
  return { hidden, links, definitions, unsupported };
}

/** The address of a link or picture stands in quotes at the end of what this finds. */
const HTML_LINK = /<(?:(a)\s(?:[^<>]*?\s)?href|img\s(?:[^<>]*?\s)?src)\s*=\s*(?:"([^"<>\n]+)"|'([^'<>\n]+)')/gi;

function* htmlLinks(body: string, start: number, end: number): Iterable<FoundLink> {
  for (const match of body.slice(start, end).matchAll(HTML_LINK)) {
    const [written, isLink, double, single] = match;
    const to = start + match.index + written.length - 1;
    const address = { from: to - (double ?? single)!.length, to };
    const kind = isLink ? "markdown-link" : "markdown-image";
    yield { kind, range: { from: start + match.index, to: to + 1 }, address, label: "" };
  }
}

const ADDRESS_IN_PARENTHESES =
  /\(\s*(<[^<>\n]*>|[^\s()<>]+(?:\([^\s()]*\)[^\s()]*)*)(?:\s+(?:"[^"\n]*"|'[^'\n]*'))?\s*\)/y;

/** To the parser, `[b]` is a link itself, and so it finds none in `[a [b]](c)`. */
function* linksAroundBrackets(
  body: string,
  { hidden, links, wikilinks }: Pick<TreeScan, "hidden" | "links"> & { readonly wikilinks: readonly WikilinkSpan[] },
): Iterable<FoundLink> {
  const known = new Set(links.map(({ address }) => address?.from));
  for (let at = body.indexOf("]("); at >= 0; at = body.indexOf("](", at + 2)) {
    ADDRESS_IN_PARENTHESES.lastIndex = at + 1;
    const match = body[at - 1] === "\\" ? null : ADDRESS_IN_PARENTHESES.exec(body);
    const from = match ? at + 1 + match[0].indexOf(match[1]!) : 0;
    if (!match || known.has(from) || touchesSpan(hidden, at, at + 1) || isInside(wikilinks, at)) continue;
    const opening = openingBracket(body, at);
    const words = body.slice(opening + 1, at);
    if (opening < 0 || !words.includes("[") || words.includes("](")) continue;
    const isImage = body[opening - 1] === "!";
    yield {
      kind: isImage ? "markdown-image" : "markdown-link",
      range: { from: isImage ? opening - 1 : opening, to: at + 1 + match[0].length },
      address: { from, to: from + match[1]!.length },
      label: "",
    };
  }
}

const LONGEST_WORDS = 1000;

/** Where the bracket opens that closes here, or -1 when that is not in sight. */
function openingBracket(body: string, closing: number): number {
  let open = 0;
  for (let at = closing; at >= Math.max(0, closing - LONGEST_WORDS); at -= 1) {
    const sign = body[at];
    if (sign === "\n" && body[at - 1] === "\n") return -1;
    if ((sign !== "[" && sign !== "]") || body[at - 1] === "\\") continue;
    open += sign === "]" ? 1 : -1;
    if (open === 0) return at;
  }
  return -1;
}

function isInside(wikilinks: readonly WikilinkSpan[], offset: number): boolean {
  const next = firstIndex(wikilinks, ({ end }) => end > offset);
  return next < wikilinks.length && wikilinks[next]!.start <= offset;
}

function linkLabel(body: string, node: SyntaxNode): string {
  const label = node.getChild("LinkLabel");
  if (label && label.to - label.from > 2) return definitionKey(body.slice(label.from + 1, label.to - 1));
  const textStart = body.indexOf("[", node.from) + 1;
  return definitionKey(body.slice(textStart, body.indexOf("]", textStart)));
}

/** Fenced code is as it should be unless it claims to be a block that may lead to files, and doesn't say which. */
function namesItsBlock(body: string, node: SyntaxNode): boolean {
  const info = node.getChild("CodeInfo");
  if (!info || !mayLeadToFiles(body.slice(info.from, info.to).trim())) return true;
  const text = node.getChildren("CodeText").map(({ from, to }) => body.slice(from, to));
  if (text.length === 0) return true;
  try {
    const value: unknown = JSON.parse(text.join(""));
    if (typeof value !== "object" || value === null || Array.isArray(value)) return false;
    const entries = Object.entries(value);
    return entries.length === 1 && entries[0]![0] === "id" && typeof entries[0]![1] === "string";
  } catch {
    return false;
  }
}

function destinationAt(body: string, span: TextSpan): Pick<LinkDestination, "destination" | "from" | "to"> {
  const isBracketed = span.to - span.from > 1 && body[span.from] === "<" && body[span.to - 1] === ">";
  const from = isBracketed ? span.from + 1 : span.from;
  const to = isBracketed ? span.to - 1 : span.to;
  return { destination: body.slice(from, to), from, to };
}

function spanOf({ from, to }: TextSpan): TextSpan {
  return { from, to };
}

function asList(destinations: LinkDestination[], unsupported: boolean): LinkDestinationList {
  return Object.assign(destinations, { unsupported });
}

/** The parser knows line feeds only. The text keeps its length, and so the offsets in it. */
function withLineFeeds(body: string): string {
  return body.includes("\r") ? body.replace(/\r(\n?)/g, (_, lineFeed: string) => (lineFeed ? " \n" : "\n")) : body;
}

const DEEP_NESTING = /^((?:[ \t]{0,4}(?:>|[-*+][ \t]|\d{1,9}[.)][ \t])){64})./gm;

/** An address within which the next begins. The parser would follow each to the end of its part. */
const OPEN_ADDRESS = /\]\((?=[^()\s]*\]\()/g;

/**
 * The parser reads a line anew for each list or quote that it opens, and for each address that nobody closes. Beyond any
 * sense, they are made plain text.
 */
function withoutDeepNesting(body: string): string {
  return body.length > MAX_PART_LENGTH ? body.replace(DEEP_NESTING, "$1x").replace(OPEN_ADDRESS, "]x") : body;
}

/** Where a link leads within the vault. */
export interface LocalLinkDestination {
  readonly path: string;
  /** The query or anchor behind the path, as written. */
  readonly suffix: string;
  /** The path counts from the root of the vault. */
  readonly root: boolean;
}

const ENTITY = /&(?:amp|quot|#\d{1,7}|#x[\da-f]{1,6});/gi;

function readEntity(written: string): string {
  if (!written.startsWith("&#")) return written.toLowerCase() === "&amp;" ? "&" : '"';
  const code = /x/i.test(written) ? Number.parseInt(written.slice(3), 16) : Number.parseInt(written.slice(2), 10);
  return code > 0 && code <= 0x10_ff_ff ? String.fromCodePoint(code) : written;
}

/** Reads the destination of a Markdown link as a path, or gives null when it leads elsewhere. */
export function parseLocalLinkDestination(destination: string): LocalLinkDestination | null {
  const plain = destination.replace(/\\([!-/:-@[-`{-~])/g, "$1");
  const text = plain.includes("&") ? plain.replace(ENTITY, readEntity) : plain;
  if (text === "" || text.startsWith("#") || text.startsWith("//") || /^[a-z][a-z\d+.-]*:/i.test(text)) return null;
  const split = text.search(/[?#]/);
  const path = split < 0 ? text : text.slice(0, split);
  try {
    return {
      path: path.includes("%") ? decodeURIComponent(path) : path,
      suffix: text.slice(path.length),
      root: path.startsWith("/"),
    };
  } catch {
    return null;
  }
}

export interface EmbedTarget {
  readonly target: string;
  readonly alias: string;
  readonly embed: boolean;
}

/** Reads the value of an image property: an embed, or the plain name of a file. */
export function parseEmbedTarget(value: unknown): EmbedTarget | null {
  const text = value === null || value === undefined ? "" : String(value).trim();
  if (text === "") return null;
  const inner = /^!\[\[(.*)\]\]$/s.exec(text)?.[1];
  if (inner === undefined) return { target: text, alias: "", embed: false };
  const bar = inner.indexOf("|");
  const target = (bar < 0 ? inner : inner.slice(0, bar)).trim();
  return target === "" ? null : { target, alias: bar < 0 ? "" : inner.slice(bar + 1).trim(), embed: true };
}
