import { asPlainObject, isPlainObject } from "../../../shared/json/values";
import {
  collectReferences,
  countOutgoingLinks,
  fileReferenceSpec,
  followFromReferences,
  IndexedLink,
  type KeptReferences,
  keepReferences,
  LinkAddresses,
  markdownLinksOf,
  specsOf,
} from "./outgoing-links";
import type {
  CompactReferenceSpecs,
  FileReferenceSpec,
  FileReferenceSpecs,
  OutgoingLink,
  StoredLink,
  StoredNoteLinks,
} from "./records";
import { parseReferences } from "./stored-references";
import { findWikilinks } from "./wikilinks";

/** Whoever reads a note's stored links may pause after so many: some notes have a hundred thousand. */
const LINKS_AT_ONCE = 500;

/** The links of a body as the index file keeps them: without their lines, and in few words. */
export function storedLinksOf(body: string, addresses = new LinkAddresses()): StoredNoteLinks {
  const spans = findWikilinks(body);
  const links = countOutgoingLinks(spans, addresses);
  const { references } = collectReferences(body, spans, links, addresses);
  return { references: storeReferences(references), links: storeWikilinks(links, references) };
}

export function storeReferences(references: KeptReferences): CompactReferenceSpecs {
  return compactReferences(specsOf(references));
}

/** Nothing where the note's references tell its links. */
export function storeWikilinks(
  links: readonly OutgoingLink[],
  references: KeptReferences | undefined,
): StoredLink[] | undefined {
  const follow = references && (!("unsupported" in references) || followFromReferences(links, references));
  return follow ? undefined : links.map(storeOutgoingLink);
}

export interface ReadLinks {
  readonly wikilinks: readonly IndexedLink[];
  readonly markdownLinks: readonly IndexedLink[];
  readonly references: KeptReferences | null;
}

/** Takes the stored links of a note apart, some at each step. A note without links of its own has those of its references. */
export function* readNoteLinks(stored: StoredNoteLinks, addresses: LinkAddresses): Generator<void, ReadLinks, void> {
  const text = stored.references;
  const references = yield* readReferences(typeof text === "string" ? yield* parseReferences(text) : text);
  // Of those with the same text, the last counts.
  const links = new Map<string, IndexedLink>();
  if (references && references.links.length > LINKS_AT_ONCE) yield;
  if (Array.isArray(stored.links)) {
    for (const [at, link] of (stored.links as unknown[]).entries()) {
      if (at % LINKS_AT_ONCE === LINKS_AT_ONCE - 1) yield;
      const read = parseStoredLink(link, addresses);
      if (read) links.set(read.raw, read);
    }
  } else {
    for (const [at, { kind, bindingSpec, count }] of (references?.links ?? []).entries()) {
      if (at % LINKS_AT_ONCE === LINKS_AT_ONCE - 1) yield;
      if (bindingSpec === undefined) continue;
      const hasWikilink = kind === "wikilink";
      const counts = { hasWikilink, hasTransclusion: !hasWikilink, occurrenceCount: count };
      const link = new IndexedLink(bindingSpec.trim(), addresses, counts);
      links.set(link.raw, link);
    }
  }
  const wikilinks = [...links.values()];
  if (!references) return { wikilinks, markdownLinks: [], references };
  if (links.size > LINKS_AT_ONCE) yield;
  const kept = keepReferences(references, wikilinks);
  return { wikilinks, markdownLinks: markdownLinksOf(kept, addresses), references: kept };
}

export function storeOutgoingLink(link: OutgoingLink): StoredLink {
  const { raw, hasWikilink, hasTransclusion, occurrenceCount } = link;
  if (hasWikilink === null || hasTransclusion === null) return raw;
  return { raw, hasWikilink, hasTransclusion, occurrenceCount };
}

/** Throws a SyntaxError where the text is damaged. */
export function referencesOf({ references }: StoredNoteLinks): unknown {
  return typeof references === "string" ? JSON.parse(references) : references;
}

/** Reads a stored link, or gives null for what isn't one. */
function parseStoredLink(stored: unknown, addresses: LinkAddresses): IndexedLink | null {
  const record = asPlainObject(stored);
  const written = typeof stored === "string" ? stored : record["raw"];
  if (typeof written !== "string") return null;
  const raw = written.trim();
  const { hasWikilink, hasTransclusion, occurrenceCount: count } = record;
  const isKnown =
    typeof hasWikilink === "boolean" && typeof hasTransclusion === "boolean" && (hasWikilink || hasTransclusion);
  if (!isKnown)
    return new IndexedLink(raw, addresses, { hasWikilink: null, hasTransclusion: null, occurrenceCount: 1 });
  const occurrenceCount = typeof count === "number" && Number.isInteger(count) && count > 0 ? count : 1;
  return new IndexedLink(raw, addresses, { hasWikilink, hasTransclusion, occurrenceCount });
}

/** Nearly all references are plain wikilinks, for which their text is enough. */
function compactReferences({ links, unsupported }: FileReferenceSpecs): CompactReferenceSpecs {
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
function* readReferences(stored: unknown): Generator<void, FileReferenceSpecs | null, void> {
  if (!isPlainObject(stored) || typeof stored["unsupported"] !== "boolean" || !Array.isArray(stored["links"]))
    return null;
  const links: FileReferenceSpec[] = [];
  for (const [at, link] of (stored["links"] as unknown[]).entries()) {
    if (at % LINKS_AT_ONCE === LINKS_AT_ONCE - 1) yield;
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
