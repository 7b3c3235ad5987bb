import { asPlainObject, isPlainObject } from "../../../shared/json/values";
import { ownText } from "../text/own-text";
import { noteTitleKey } from "../title-key";
import type {
  CompactReferenceSpecs,
  FileReferenceSpec,
  FileReferenceSpecs,
  LinkDestinationList,
  LinkLocation,
  OutgoingLink,
  StoredLink,
  WikilinkOccurrence,
  WikilinkTarget,
} from "./records";
import { extractWikilinks, parseWikilinkTarget } from "./wikilinks";

/** The wikilinks of a body by their text, with the lines they stand on. */
export function collectOutgoingLinks(
  body: string,
  occurrences: readonly WikilinkOccurrence[] = extractWikilinks(body),
  texts = new LinkTexts(),
): Map<string, OutgoingLink> {
  const links = new Map<string, LinkDraft>();
  let line = 1;
  let lineStart = 0;
  let lineEnd = endOfLine(body, 0);
  let location: LinkLocation = { line: 0, lineText: "" };
  for (const { raw, start, isTransclusion } of occurrences) {
    while (lineEnd < start) {
      line += 1;
      lineStart = lineEnd + 1;
      lineEnd = endOfLine(body, lineStart);
    }
    if (location.line !== line) {
      location = { line, lineText: ownText(body.slice(lineStart, lineEnd).replace(/\r$/, "")) };
    }
    const text = texts.of(raw.trim());
    const link = links.get(text.raw) ?? (createOutgoingLink(text, NOT_COUNTED) as LinkDraft);
    link.hasWikilink ||= !isTransclusion;
    link.hasTransclusion ||= isTransclusion;
    link.occurrenceCount += 1;
    link.locations.push(location);
    links.set(link.raw, link);
  }
  return links;
}

type LinkDraft = { -readonly [Key in keyof OutgoingLink]: OutgoingLink[Key] } & { locations: LinkLocation[] };

function endOfLine(body: string, from: number): number {
  const lineFeed = body.indexOf("\n", from);
  return lineFeed < 0 ? body.length : lineFeed;
}

interface LinkCounts {
  readonly hasWikilink: boolean | null;
  readonly hasTransclusion: boolean | null;
  readonly occurrenceCount: number;
}

const NOT_COUNTED: LinkCounts = { hasWikilink: false, hasTransclusion: false, occurrenceCount: 0 };

/** What the text of a link says, whichever note it stands in. */
interface LinkText {
  readonly raw: string;
  readonly target: WikilinkTarget;
  readonly normalized: string;
}

/** Takes every text apart once: the notes of a vault link to the same notes again and again. */
export class LinkTexts {
  private readonly known = new Map<string, LinkText>();

  /** `raw` is trimmed. */
  of(raw: string): LinkText {
    let text = this.known.get(raw);
    if (!text) {
      const own = ownText(raw);
      const target = parseWikilinkTarget(own);
      text = { raw: own, target, normalized: noteTitleKey(target.target) };
      this.known.set(own, text);
    }
    return text;
  }

  clear(): void {
    this.known.clear();
  }
}

function createOutgoingLink({ raw, target, normalized }: LinkText, counts: LinkCounts): OutgoingLink {
  const { kind, ref, heading, block } = fragmentOf(target);
  // All links have the same members in the same order, which makes them a third of the size.
  return {
    raw,
    normalized,
    qualified: target.target.includes("/"),
    kind,
    ref,
    heading,
    block,
    hasWikilink: counts.hasWikilink,
    hasTransclusion: counts.hasTransclusion,
    occurrenceCount: counts.occurrenceCount,
    locations: [],
    targetId: null,
  };
}

/** The part of a note that a link names. */
export function fragmentOf({
  heading,
  block,
}: Pick<WikilinkTarget, "heading" | "block">): Pick<OutgoingLink, "kind" | "ref" | "heading" | "block"> {
  const kind = block !== undefined ? "block" : heading !== undefined ? "heading" : "note";
  return { kind, ref: block ?? heading ?? "", heading, block };
}

/** How often a note refers to each destination, in the order in which they first come. */
export function groupFileReferences(
  destinations: LinkDestinationList,
  links: ReadonlyMap<string, OutgoingLink>,
): FileReferenceSpecs {
  const groups: FileReferenceSpec[] = [];
  /** Where in the list each is. What stands in a wikilink says where it leads, so that alone tells wikilinks apart. */
  const wikilinks = new Map<string, number>();
  const others = new Map<string, number>();
  // Most of these texts are those of wikilinks, which are kept already.
  const keep = (text: string) => links.get(text)?.raw ?? ownText(text);
  for (const { kind, destination, bindingSpec } of destinations) {
    const isWikilink = kind === "wikilink" && bindingSpec !== undefined;
    const places = isWikilink ? wikilinks : others;
    const key = isWikilink ? bindingSpec : `${kind}\0${destination}\0${bindingSpec ?? ""}`;
    const place = places.get(key);
    if (place !== undefined) {
      const known = groups[place]!;
      groups[place] = { ...known, count: known.count + 1 };
      continue;
    }
    places.set(key, groups.length);
    const spec = bindingSpec && keep(bindingSpec);
    const address = spec && destination === bindingSpec ? spec : keep(destination);
    groups.push(fileReferenceSpec(kind, address, spec, 1));
  }
  return { links: groups, unsupported: destinations.unsupported };
}

function fileReferenceSpec(
  kind: FileReferenceSpec["kind"],
  destination: string,
  bindingSpec: string | undefined,
  count: number,
): FileReferenceSpec {
  return bindingSpec ? { kind, destination, bindingSpec, count } : { kind, destination, count };
}

export function storeOutgoingLink(link: OutgoingLink): StoredLink {
  const { raw, hasWikilink, hasTransclusion, occurrenceCount } = link;
  if (hasWikilink === null || hasTransclusion === null) return raw;
  return { raw, hasWikilink, hasTransclusion, occurrenceCount };
}

/** Reads a stored link, or gives null for what isn't one. */
export function parseStoredLink(stored: unknown, texts: LinkTexts): OutgoingLink | null {
  const record = asPlainObject(stored);
  const written = typeof stored === "string" ? stored : record["raw"];
  if (typeof written !== "string") return null;
  const raw = texts.of(written.trim());
  const { hasWikilink, hasTransclusion, occurrenceCount: count } = record;
  const isKnown =
    typeof hasWikilink === "boolean" && typeof hasTransclusion === "boolean" && (hasWikilink || hasTransclusion);
  if (!isKnown) return createOutgoingLink(raw, { hasWikilink: null, hasTransclusion: null, occurrenceCount: 1 });
  const occurrenceCount = typeof count === "number" && Number.isInteger(count) && count > 0 ? count : 1;
  return createOutgoingLink(raw, { hasWikilink, hasTransclusion, occurrenceCount });
}

/** Whether a note's links can be left out of what is stored, since `linksOfReferences` gives just them. */
export function followFromReferences(
  links: ReadonlyMap<string, OutgoingLink>,
  { links: references }: FileReferenceSpecs,
): boolean {
  const own = links.values();
  for (const { kind, bindingSpec, count } of references) {
    if (bindingSpec === undefined) continue;
    const link: OutgoingLink | undefined = own.next().value;
    const isSame =
      link?.raw === bindingSpec &&
      link.hasWikilink === (kind === "wikilink") &&
      link.hasTransclusion === (kind === "wiki-image") &&
      link.occurrenceCount === count;
    if (!isSame) return false;
  }
  return own.next().done === true;
}

export function linksOfReferences({ links }: FileReferenceSpecs, texts: LinkTexts): OutgoingLink[] {
  return links.flatMap(({ kind, bindingSpec, count }) => {
    if (bindingSpec === undefined) return [];
    const hasWikilink = kind === "wikilink";
    const counts = { hasWikilink, hasTransclusion: !hasWikilink, occurrenceCount: count };
    return [createOutgoingLink(texts.of(bindingSpec.trim()), counts)];
  });
}

/** Nearly all references are plain wikilinks, for which their text is enough. */
export function compactReferences({ links, unsupported }: FileReferenceSpecs): CompactReferenceSpecs {
  return {
    links: links.map((link) => {
      const { kind, destination, bindingSpec, count } = link;
      return kind === "wikilink" && destination === bindingSpec && count === 1 ? destination : link;
    }),
    unsupported,
  };
}

const DESTINATION_KINDS = new Set<unknown>(["markdown-link", "markdown-image", "wikilink", "wiki-image"]);

/** Reads a note's stored references. One that isn't right makes all of them doubtful: null. */
export function parseFileReferenceSpecs(stored: unknown): FileReferenceSpecs | null {
  if (!isPlainObject(stored) || typeof stored["unsupported"] !== "boolean" || !Array.isArray(stored["links"]))
    return null;
  const links: FileReferenceSpec[] = [];
  for (const link of stored["links"] as unknown[]) {
    if (typeof link === "string") {
      links.push({ kind: "wikilink", destination: link, bindingSpec: link, count: 1 });
      continue;
    }
    if (!isPlainObject(link)) return null;
    const { kind, destination, bindingSpec, count } = link;
    if (typeof destination !== "string" || !DESTINATION_KINDS.has(kind)) return null;
    if (bindingSpec !== undefined && typeof bindingSpec !== "string") return null;
    if (!Number.isSafeInteger(count) || (count as number) <= 0) return null;
    links.push(fileReferenceSpec(kind as FileReferenceSpec["kind"], destination, bindingSpec, count as number));
  }
  return { links, unsupported: stored["unsupported"] };
}
