import { FencedCodeTracker } from "../text/code-blocks";
import { findCodeSpans, type TextSpan, touchesSpan } from "../text/inline-code";
import { MARKDOWN_LINK } from "../text/plain-links";
import type { LinkSpecSummary, LinkTargetSpec, WikilinkOccurrence, WikilinkSpan, WikilinkTarget } from "./records";

/**
 * A wikilink; the group is its inside. That may hold pairs of single brackets, as in `[[[Draft] Plan [2]]]`, but
 * `[[[Plan]]]` is a link in brackets.
 */
export const WIKILINK_SOURCE = /\[\[(?!\[[^[\]\r\n]*\]\])([^[\]\r\n]*(?:\[[^[\]\r\n]*\][^[\]\r\n]*)*)\]\]/.source;
const WIKILINK = new RegExp(WIKILINK_SOURCE, "y");

/** Takes the inside of a wikilink apart. Nothing is trimmed, so that every part can be put back as it was. */
export function parseWikilinkTarget(inner: string): WikilinkTarget {
  const path = withoutAlias(inner);
  const hash = path.indexOf("#");
  const caret = path.indexOf("^", hash + 1);
  const parts: { -readonly [Key in keyof WikilinkTarget]: WikilinkTarget[Key] } = {
    target: path.slice(0, hash >= 0 ? hash : caret >= 0 ? caret : undefined),
  };
  if (path !== inner) parts.alias = inner.slice(inner.indexOf("|") + 1);
  if (inner[path.length] === "\\") parts.escapedAlias = true;
  if (hash >= 0) parts.heading = path.slice(hash + 1, caret >= 0 ? caret : undefined);
  if (caret >= 0) parts.block = path.slice(caret + 1);
  return parts;
}

/** The file that a property names, by its path or, in notes of old and of other programs, by a link. */
export function linkedFileOf(value: string): string {
  const text = value.trim();
  const inner = /^!?\[\[(.+)\]\]$/.exec(text)?.[1];
  if (inner !== undefined) return parseWikilinkTarget(inner).target;
  const [link] = text.endsWith(")") ? text.matchAll(MARKDOWN_LINK) : [];
  // Behind the address, a title may stand.
  return link?.[0] === text ? link[2]!.trim().replace(/^<([^>]*)>.*$|\s+["'(].*$/s, "$1") : value;
}

/** The part of a wikilink's inside that says where it leads. */
export function withoutAlias(inner: string): string {
  const bar = inner.indexOf("|");
  return bar < 0 ? inner : inner.slice(0, inner[bar - 1] === "\\" ? bar - 1 : bar);
}

/** Longer ones are never titles. It also bounds the work for a link that consists of such signs. */
const MAX_SIGNED_TITLE = 400;

/** The titles that a link may name when titles hold "#" or "^" themselves, the longest first. */
export function* signedTitles(link: WikilinkTarget): Generator<string, void, void> {
  const { target } = link;
  const path = target + fragmentText(link);
  if (path === target || path.length > MAX_SIGNED_TITLE) return;
  for (let end = path.length; end > target.length; end -= 1) {
    if (end === path.length || path[end] === "#" || path[end] === "^") yield path.slice(0, end);
  }
}

/** Reads "C# basics#Intro" as the heading of a note where `isTitle` knows "C# basics". Other links stay as they are. */
export function readTitleFirst<Link extends WikilinkTarget>(link: Link, isTitle: (title: string) => boolean): Link {
  for (const title of signedTitles(link)) {
    if (!isTitle(title)) continue;
    const { heading, block, ...others } = link;
    const rest = parseWikilinkTarget(fragmentText(link).slice(title.length - link.target.length));
    return { ...(others as Link), ...rest, target: title };
  }
  return link;
}

/** The link as its text alone reads, which is how it is known to bindings. */
export function readTitleLast(link: WikilinkTarget): WikilinkTarget {
  return /[#^]/.test(link.target) ? parseWikilinkTarget(link.target + fragmentText(link)) : link;
}

function fragmentText({ heading, block }: WikilinkTarget): string {
  return (heading === undefined ? "" : `#${heading}`) + (block === undefined ? "" : `^${block}`);
}

/** Every wikilink of a body in order, but for those in fenced code and in code within a line. */
export function extractWikilinks(body: string): WikilinkOccurrence[] {
  return findWikilinks(body).map(occurrenceOf);
}

function occurrenceOf({ raw, isTransclusion, start, end }: WikilinkSpan): WikilinkOccurrence {
  const target = parseWikilinkTarget(raw);
  return { raw, isTransclusion, start, end, qualified: target.target.includes("/"), ...target };
}

/** The same, not taken apart. */
export function findWikilinks(body: string): WikilinkSpan[] {
  const found: WikilinkSpan[] = [];
  if (!body.includes("[[")) return found;
  if (body.includes("```") || body.includes("~~~")) collectByLines(body, found);
  else if (!body.includes("`")) collect(body, 0, [], found);
  else if (body.includes("\r")) collectByLines(body, found);
  else collectWithoutFences(body, found);
  return found;
}

function collectByLines(body: string, found: WikilinkSpan[]): void {
  const fences = new FencedCodeTracker();
  const lineBreak = body.includes("\r") ? /\r\n?|\n/g : /\n/g;
  let start = 0;
  while (start < body.length) {
    lineBreak.lastIndex = start;
    const match = lineBreak.exec(body);
    const line = body.slice(start, match?.index ?? body.length);
    if (!fences.isCode(line) && line.includes("[[")) collect(line, start, findCodeSpans(line), found);
    if (!match) break;
    start = lineBreak.lastIndex;
  }
}

/** Looks only at the lines with links, of which most texts have few. */
function collectWithoutFences(body: string, found: WikilinkSpan[]): void {
  for (let at = body.indexOf("[["); at >= 0; ) {
    const start = body.lastIndexOf("\n", at) + 1;
    const lineFeed = body.indexOf("\n", at);
    const end = lineFeed < 0 ? body.length : lineFeed;
    const line = body.slice(start, end);
    collect(line, start, findCodeSpans(line), found);
    at = body.indexOf("[[", end);
  }
}

/** The links of a text that stands at `offset` of its body and holds these spans of code. */
function collect(text: string, offset: number, code: readonly TextSpan[], found: WikilinkSpan[]): void {
  for (let at = text.indexOf("[["); at >= 0; ) {
    WIKILINK.lastIndex = at;
    const isLink = WIKILINK.test(text);
    const end = isLink ? WIKILINK.lastIndex : at + 1;
    const raw = isLink ? text.slice(at + 2, end - 2) : "";
    // Code between the brackets is part of the link: a heading may hold some.
    const isCode = code.length > 0 && (touchesSpan(code, at, at + 2) || touchesSpan(code, end - 2, end));
    if (raw.trim() !== "" && !isCode && !isEscaped(text, at)) {
      const isTransclusion = at > 0 && text[at - 1] === "!" && !isEscaped(text, at - 1);
      found.push({ raw, isTransclusion, start: offset + (isTransclusion ? at - 1 : at), end: offset + end });
    }
    at = text.indexOf("[[", end);
  }
}

function isEscaped(line: string, at: number): boolean {
  let backslashes = 0;
  while (at > backslashes && line[at - backslashes - 1] === "\\") backslashes += 1;
  return backslashes % 2 === 1;
}

/**
 * Gives wikilinks a new inside. `replace` answers the new text between the brackets, or null to leave a link;
 * everything else in the body keeps its bytes.
 */
export function rewriteWikilinks(
  body: string,
  replace: (occurrence: WikilinkOccurrence) => string | null,
  /** Tells by its inside whether a link may change at all. */
  mayChange: (inner: string) => boolean = () => true,
): { newBody: string; rewriteCount: number } {
  const parts: string[] = [];
  let at = 0;
  for (const span of findWikilinks(body)) {
    if (!mayChange(span.raw)) continue;
    const occurrence = occurrenceOf(span);
    const inner = replace(occurrence);
    if (inner === null || inner === occurrence.raw) continue;
    parts.push(body.slice(at, occurrence.start), occurrence.isTransclusion ? "![[" : "[[", inner, "]]");
    at = occurrence.end;
  }
  if (parts.length === 0) return { newBody: body, rewriteCount: 0 };
  return { newBody: parts.join("") + body.slice(at), rewriteCount: parts.length / 4 };
}

/** What a link leads to, its alias left out. */
export function linkTargetSpec({ target, heading, block }: WikilinkTarget): LinkTargetSpec {
  return { target, ...(heading === undefined ? {} : { heading }), ...(block === undefined ? {} : { block }) };
}

/** The distinct link targets of a body. */
export function collectLinkSpecSummaries(body: string): LinkSpecSummary[] {
  const summaries = new Map<string, LinkSpecSummary>();
  for (const occurrence of extractWikilinks(body)) {
    const spec = linkTargetSpec(occurrence);
    const key = JSON.stringify([spec.target, spec.heading, spec.block]);
    const known = summaries.get(key);
    summaries.set(key, {
      raw: known?.raw ?? occurrence.raw,
      spec,
      hasWikilink: known?.hasWikilink || !occurrence.isTransclusion,
      hasTransclusion: known?.hasTransclusion || occurrence.isTransclusion,
    });
  }
  return [...summaries.values()].sort(byRaw);
}

function byRaw(a: LinkSpecSummary, b: LinkSpecSummary): number {
  return a.raw.localeCompare(b.raw);
}

/**
 * The end of a note's folder that tells it from the other notes with its title, or null when its title alone
 * already leads to it or no folder can tell.
 */
export function shortestFolderQualifier(
  note: { readonly subdir: string },
  others: readonly { readonly subdir: string }[],
): string | null {
  const folder = folderSegments(note.subdir);
  const otherFolders = others.map(({ subdir }) => folderSegments(subdir));
  if (folder.length === 0 || otherFolders.every((other) => other.length > folder.length)) return null;
  for (let length = 1; length <= folder.length; length += 1) {
    const suffix = folder.slice(-length);
    const isShared = otherFolders.some((other) =>
      suffix.every((segment, index) => segment === other.at(index - length)),
    );
    if (!isShared) return suffix.join("/");
  }
  return folder.join("/");
}

function folderSegments(subdir: string): string[] {
  return subdir.split("/").filter((segment) => segment !== "");
}
