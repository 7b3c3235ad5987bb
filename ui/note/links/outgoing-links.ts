import { atOnce } from "../../../shared/slices";
import { ownText } from "../text/own-text";
import { noteTitleKey } from "../title-key";
import {
  extractLinkDestinations,
  holdsOnlyWikilinks,
  type LocalLinkDestination,
  parseLocalLinkDestination,
} from "./link-destinations";
import type {
  FileReferenceSpec,
  FileReferenceSpecs,
  LinkDestinationList,
  LinkFragmentKind,
  LinkLocation,
  OutgoingLink,
  WikilinkSpan,
  WikilinkTarget,
} from "./records";
import { findWikilinks, parseWikilinkTarget, withoutAlias } from "./wikilinks";

/** The wikilinks of a body by their text, with the lines they stand on. */
export function collectOutgoingLinks(
  body: string,
  spans: readonly WikilinkSpan[] = findWikilinks(body),
  addresses = new LinkAddresses(),
): Map<string, IndexedLink> {
  return collectLinks(body, spans, (raw) => new IndexedLink(raw, addresses, NOT_COUNTED));
}

/** The same for whoever has no use for the lines, whose texts take most of the time. */
export function countOutgoingLinks(spans: readonly WikilinkSpan[], addresses: LinkAddresses): IndexedLink[] {
  const links = new Map<string, IndexedLink>();
  for (const span of spans) {
    const raw = span.raw.trim();
    let link = links.get(raw);
    if (!link) {
      link = new IndexedLink(raw, addresses, NOT_COUNTED);
      links.set(link.raw, link);
    }
    link.count(span.isTransclusion);
  }
  return [...links.values()];
}

/** The Markdown links of a body that lead to Markdown files. */
export function collectMarkdownLinks(
  body: string,
  destinations: LinkDestinationList,
  addresses: LinkAddresses,
): IndexedLink[] {
  const spans = destinations
    .filter(leadsToMarkdown)
    .map(({ destination, location }) => ({ raw: destination, start: location, isTransclusion: false }));
  if (spans.length === 0) return [];
  return [...collectLinks(body, spans, (raw) => new IndexedLink(raw, addresses, NOT_COUNTED, "markdown")).values()];
}

function leadsToMarkdown({ kind, destination }: Pick<FileReferenceSpec, "kind" | "destination">): boolean {
  return kind === "markdown-link" && /\.(?:md|markdown)(?:[?#]|$)/i.test(destination) && isLocal(destination);
}

function isLocal(destination: string): boolean {
  return parseLocalLinkDestination(destination) !== null;
}

function collectLinks(
  body: string,
  spans: readonly Pick<WikilinkSpan, "raw" | "start" | "isTransclusion">[],
  create: (raw: string) => IndexedLink,
): Map<string, IndexedLink> {
  const links = new Map<string, IndexedLink>();
  let line = 1;
  let lineStart = 0;
  let lineEnd = endOfLine(body, 0);
  let lineText = "";
  for (const span of spans) {
    while (lineEnd < span.start) {
      line += 1;
      lineStart = lineEnd + 1;
      lineEnd = endOfLine(body, lineStart);
      lineText = "";
    }
    lineText ||= ownText(body.slice(lineStart, body[lineEnd - 1] === "\r" ? lineEnd - 1 : lineEnd));
    const raw = span.raw.trim();
    let link = links.get(raw);
    if (!link) {
      link = create(raw);
      links.set(link.raw, link);
    }
    link.addOccurrence(span.isTransclusion, line, lineText);
  }
  return links;
}

function endOfLine(body: string, from: number): number {
  const lineFeed = body.indexOf("\n", from);
  return lineFeed < 0 ? body.length : lineFeed;
}

type LinkCounts = Pick<OutgoingLink, "hasWikilink" | "hasTransclusion" | "occurrenceCount">;

export const NOT_COUNTED: LinkCounts = { hasWikilink: false, hasTransclusion: false, occurrenceCount: 0 };

/**
 * Where a link comes from. Only the wikilinks of the body are stored by themselves: the others follow from the note's
 * references and properties.
 */
export type LinkForm = "wikilink" | "property" | "markdown";

/** A vault has several links for each note, so one holds only what it doesn't share with those to the same place. */
export class IndexedLink implements OutgoingLink {
  readonly raw: string;
  readonly address: LinkAddress;
  /** As its text reads, until the title of its note turns out to hold "#" or "^". */
  part: LinkPart;
  hasWikilink: boolean | null;
  hasTransclusion: boolean | null;
  occurrenceCount: number;
  targetId: string | null = null;
  /** Most links stand only once. 0 while no line is known. */
  private line = 0;
  private lineText = "";
  private laterLocations: LinkLocation[] | null = null;

  /** `raw` is trimmed. */
  constructor(
    raw: string,
    addresses: LinkAddresses,
    counts: LinkCounts,
    readonly form: LinkForm = "wikilink",
  ) {
    const text = form === "markdown" ? raw : withoutAlias(raw);
    this.address = form === "markdown" ? addresses.ofPath(text) : addresses.of(text);
    this.raw = text === raw ? this.address.text : ownText(raw);
    this.part = this.address.part;
    this.hasWikilink = counts.hasWikilink;
    this.hasTransclusion = counts.hasTransclusion;
    this.occurrenceCount = counts.occurrenceCount;
  }

  count(isTransclusion: boolean): void {
    this.hasWikilink ||= !isTransclusion;
    this.hasTransclusion ||= isTransclusion;
    this.occurrenceCount += 1;
  }

  addOccurrence(isTransclusion: boolean, line: number, lineText: string): void {
    this.count(isTransclusion);
    if (this.line === 0) {
      this.line = line;
      this.lineText = lineText;
    } else if (this.laterLocations) this.laterLocations.push({ line, lineText });
    else this.laterLocations = [{ line, lineText }];
  }

  /** For a link whose lines aren't known, as after a start. */
  countWithoutLines(isTransclusion: boolean, count: number): void {
    this.hasWikilink = !isTransclusion;
    this.hasTransclusion = isTransclusion;
    this.occurrenceCount = count;
  }

  /** Lines have come or gone below `line`. Tells whether any of this link's stand there. */
  moveLines(line: number, added: number): boolean {
    const last = this.laterLocations?.at(-1)?.line ?? this.line;
    if (last <= line) return false;
    if (this.line > line) this.line += added;
    this.laterLocations &&= this.laterLocations.map((location) =>
      location.line > line ? { ...location, line: location.line + added } : location,
    );
    return true;
  }

  get locations(): readonly LinkLocation[] {
    const { line, lineText } = this;
    return line === 0 ? [] : [{ line, lineText }, ...(this.laterLocations ?? [])];
  }

  get normalized(): string {
    return this.address.normalized;
  }

  get qualified(): boolean {
    return this.address.qualified;
  }

  get kind(): LinkFragmentKind {
    return this.part.kind;
  }

  get ref(): string {
    return this.part.ref;
  }

  get heading(): string | undefined {
    return this.part.heading;
  }

  get block(): string | undefined {
    return this.part.block;
  }
}

type LinkPart = Pick<OutgoingLink, "kind" | "ref" | "heading" | "block">;

/** What a link says of where it leads, whichever note it stands in and whatever its alias. */
class LinkAddress {
  private key: string | undefined;

  constructor(
    readonly text: string,
    readonly target: WikilinkTarget,
    readonly qualified: boolean,
    readonly part: LinkPart,
    /** Of a Markdown link. */
    readonly path?: LocalLinkDestination,
  ) {}

  /** Worked out once somebody looks for the note: who only reads the links of a whole vault doesn't. */
  get normalized(): string {
    this.key ??= noteTitleKey(this.target.target);
    return this.key;
  }
}

/** Takes every address apart once: the notes of a vault link to the same notes again and again. */
export class LinkAddresses {
  private readonly known = new Map<string, LinkAddress>();
  private readonly paths = new Map<string, LinkAddress>();

  /** Of a Markdown link into the vault. */
  ofPath(given: string): LinkAddress {
    let address = this.paths.get(given);
    if (!address) {
      const text = ownText(given);
      const path = parseLocalLinkDestination(text)!;
      address = new LinkAddress(text, { target: path.path }, true, WHOLE_NOTE, path);
      this.paths.set(text, address);
    }
    return address;
  }

  of(given: string): LinkAddress {
    let address = this.known.get(given);
    if (!address) {
      const text = ownText(given);
      const target = parseWikilinkTarget(text);
      address = new LinkAddress(text, target, target.target.includes("/"), fragmentOf(target));
      this.known.set(text, address);
    }
    return address;
  }

  clear(): void {
    this.known.clear();
    this.paths.clear();
  }
}

const WHOLE_NOTE: LinkPart = { kind: "note", ref: "", heading: undefined, block: undefined };

/** The part of a note that a link names. */
export function fragmentOf({ heading, block }: Pick<WikilinkTarget, "heading" | "block">): LinkPart {
  if (block !== undefined) return { kind: "block", ref: block, heading, block };
  return heading === undefined ? WHOLE_NOTE : { kind: "heading", ref: heading, heading, block };
}

/** A note's references as they are kept. Those of most notes are just their wikilinks, which then stand for them. */
export type KeptReferences = FileReferenceSpecs | readonly IndexedLink[];

/** The references of a body, whose wikilinks are known, and those of its links that lead to Markdown files by path. */
export function collectReferences(
  body: string,
  spans: readonly WikilinkSpan[],
  links: readonly IndexedLink[],
  addresses: LinkAddresses,
): { readonly references: KeptReferences; readonly markdownLinks: readonly IndexedLink[] } {
  const areAlike =
    spans.every(({ raw }) => raw === raw.trim()) && links.every((link) => link.hasWikilink !== link.hasTransclusion);
  if (areAlike && holdsOnlyWikilinks(body, spans)) return { references: links, markdownLinks: NO_LINKS };
  const destinations = extractLinkDestinations(body, spans);
  return {
    references: keepReferences(groupFileReferences(destinations), links),
    markdownLinks: collectMarkdownLinks(body, destinations, addresses),
  };
}

const NO_LINKS: readonly IndexedLink[] = [];

/** The same links from stored references, without their lines. */
export function markdownLinksOf(references: KeptReferences, addresses: LinkAddresses): readonly IndexedLink[] {
  if (!("unsupported" in references)) return NO_LINKS;
  const links = new Map<string, IndexedLink>();
  for (const reference of references.links) {
    if (!leadsToMarkdown(reference)) continue;
    const counts = { hasWikilink: true, hasTransclusion: false, occurrenceCount: reference.count };
    const link = new IndexedLink(reference.destination.trim(), addresses, counts, "markdown");
    links.set(link.raw, link);
  }
  return links.size === 0 ? NO_LINKS : [...links.values()];
}

export function keepReferences(references: FileReferenceSpecs, links: readonly IndexedLink[]): KeptReferences {
  const areLinks =
    !references.unsupported &&
    references.links.length === links.length &&
    followFromReferences(links, references) &&
    links.every((link, index) => destinationOf(link) === references.links[index]!.destination);
  return areLinks ? links : references;
}

/** Whether a note's links can be left out of what is stored, since its references give just them. */
export function followFromReferences(
  links: readonly OutgoingLink[],
  { links: references }: FileReferenceSpecs,
): boolean {
  let own = 0;
  for (const { kind, bindingSpec, count } of references) {
    if (bindingSpec === undefined) continue;
    const link = links[own++];
    const isSame =
      link?.raw === bindingSpec &&
      link.hasWikilink === (kind === "wikilink") &&
      link.hasTransclusion === (kind === "wiki-image") &&
      link.occurrenceCount === count;
    if (!isSame) return false;
  }
  return own === links.length;
}

export function specsOf(references: KeptReferences): FileReferenceSpecs {
  return atOnce(specsInSteps(references));
}

const SPECS_AT_ONCE = 500;

/** The same for whoever lets others have their turn: some notes have a hundred thousand. */
export function* specsInSteps(references: KeptReferences): Generator<void, FileReferenceSpecs, void> {
  if ("unsupported" in references) return references;
  const links: FileReferenceSpec[] = [];
  for (const link of references) {
    const kind = link.hasWikilink ? "wikilink" : "wiki-image";
    links.push(fileReferenceSpec(kind, destinationOf(link), link.raw, link.occurrenceCount));
    if (links.length % SPECS_AT_ONCE === 0) yield;
  }
  return { links, unsupported: false };
}

function destinationOf({ address }: IndexedLink): string {
  return address.target.target.trim();
}

/** How often a note refers to each destination, in the order in which they first come. */
export function groupFileReferences(destinations: LinkDestinationList): FileReferenceSpecs {
  const groups: FileReferenceSpec[] = [];
  /** Where in the list each is. What stands in a wikilink says where it leads, so that alone tells wikilinks apart. */
  const wikilinks = new Map<string, number>();
  const others = new Map<string, number>();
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
    const spec = bindingSpec && ownText(bindingSpec);
    const address = spec && destination === bindingSpec ? spec : ownText(destination);
    groups.push(fileReferenceSpec(kind, address, spec, 1));
  }
  return { links: groups, unsupported: destinations.unsupported };
}

export function fileReferenceSpec(
  kind: FileReferenceSpec["kind"],
  destination: string,
  bindingSpec: string | undefined,
  count: number,
): FileReferenceSpec {
  return bindingSpec ? { kind, destination, bindingSpec, count } : { kind, destination, count };
}
