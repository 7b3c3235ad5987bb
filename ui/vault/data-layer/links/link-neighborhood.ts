/*
 * Answers which files link to a note or to one block in it, and where the links from there lead.
 * The subject is checked and given its current key, and the links of the index are awaited before
 * anything is looked up. Backlinks then come straight from the index, while outgoing links come
 * from the index for a whole note and from the text for a block. Both directions pass the same
 * filter and are shaped by the same function, but only outgoing links are merged and sorted. One
 * limit cuts each side separately.
 */
import { compareNames } from "../../../../shared/name-order";
import { collectOutgoingLinks } from "../../../note/links/outgoing-links";
import type { LinkFragment } from "../../../note/links/records";
import { parseWikilinkTarget } from "../../../note/links/wikilinks";
import { locateBlockRange } from "../../../note/structure/markdown-blocks";
import type { NoteMeta } from "../../index/records";
import type { DataLayerInternals } from "../internals";
import type {
  LinkNeighborhood,
  LinkNeighborhoodItem,
  LinkNeighborhoodOptions,
  LinkNeighborhoodSide,
  LinkNeighborhoodSubject,
} from "../operations/links";
import { abortError } from "../workspace/workspace-state";

const DEFAULT_LIMIT = 100;
const MAX_LIMIT = 1000;

const NOTHING: LinkNeighborhoodSide = { items: [], total: 0, truncated: false };

export async function getLinkNeighborhood(
  data: DataLayerInternals,
  given: LinkNeighborhoodSubject,
  options: LinkNeighborhoodOptions = {},
): Promise<LinkNeighborhood> {
  const wanted = normalized(given);
  const subject = { ...wanted, noteId: data.index.currentKeyOf(wanted.noteId) };
  // Zero, a missing limit and text that is no number give 100; -5 and 0.5 give 1, and 5000 gives
  // 1000.
  const limit = Math.min(MAX_LIMIT, Math.max(1, Math.floor(Number(options.limit) || DEFAULT_LIMIT)));
  // An empty list still makes a set, and so admits no file, while a missing list admits each that
  // the index can find.
  const candidates = options.candidateNoteIds && new Set(options.candidateNoteIds);
  // Asked again after each wait and within the loops, so that an aborted call throws instead of
  // giving half an answer.
  const check = () => {
    if (options.signal?.aborted) throw abortError("Aborted");
  };
  await data.index.readLinks();
  check();
  const note = data.getFile(subject.noteId);
  if (!note) return { subject, parent: null, incoming: NOTHING, outgoing: NOTHING };
  // Links dropped here are not counted either: totals tell only of admitted files.
  const admitted = (noteId: string | null): NoteMeta | null =>
    noteId === null || (candidates && !candidates.has(noteId)) ? null : data.getFile(noteId);

  // Past the limit, backlinks are still counted but no longer copied, so `total` stays exact. They
  // keep the order in which the index hands them over.
  const incoming: LinkNeighborhoodItem[] = [];
  let total = 0;
  data.index.links.forEachBacklink(subject.noteId, subject.kind === "block" ? subject.blockId : null, (link) => {
    check();
    const source = admitted(link.source.id);
    if (!source) return;
    total += 1;
    if (total <= limit) incoming.push(itemOf(source, link));
  });

  // Links written differently may lead to the same place, so they are grouped by target, kind and
  // ref. The limit can cut only after all groups are known and sorted.
  const outgoing = new Map<string, LinkNeighborhoodItem>();
  for (const link of await outgoingLinks(data, subject, check)) {
    check();
    const target = admitted(link.targetId);
    if (!target) continue;
    const item = itemOf(target, link);
    const key = JSON.stringify([target.id, link.fragment.kind, link.fragment.ref]);
    outgoing.set(key, united(outgoing.get(key), item));
  }
  const groups = [...outgoing.values()].sort(compareItems);
  return {
    subject,
    parent: subject.kind === "block" ? structuredClone(note) : null,
    incoming: { items: incoming, total, truncated: total > limit },
    outgoing: { items: groups.slice(0, limit), total: groups.length, truncated: groups.length > limit },
  };
}

function normalized(subject: LinkNeighborhoodSubject): LinkNeighborhoodSubject {
  // A missing subject ends up with an empty id too, so its `kind` is never read and the error
  // below is thrown.
  const noteId = typeof subject?.noteId === "string" ? subject.noteId.trim() : "";
  if (noteId !== "" && subject.kind === "note") return { kind: "note", noteId };
  if (noteId !== "" && subject.kind === "block" && typeof subject.blockId === "string") {
    const blockId = subject.blockId.trim();
    // Any mode but "section" counts as "block".
    if (blockId !== "")
      return { kind: "block", noteId, blockId, mode: subject.mode === "section" ? "section" : "block" };
  }
  throw new TypeError("A valid note or block link-neighborhood subject is required.");
}

interface NeighborLink {
  readonly fragment: LinkFragment;
  readonly count: number;
  /**
   * Null counts as a wikilink in `itemOf`; for a transclusion, null counts as none.
   */
  readonly hasWikilink: boolean | null;
  readonly hasTransclusion: boolean | null;
  /** Lines counted from 1. */
  readonly occurrences: readonly { readonly line: number }[];
}

async function outgoingLinks(
  data: DataLayerInternals,
  subject: LinkNeighborhoodSubject,
  check: () => void,
): Promise<readonly (NeighborLink & { readonly targetId: string | null })[]> {
  const { noteId } = subject;
  if (subject.kind === "note") return data.index.links.getOutgoingLinks(noteId);
  const body = await data.readText(noteId);
  check();
  // A block that can't be found has no outgoing links, which is no error.
  const block = body === null ? null : locateBlockRange(body, subject.blockId, subject.mode);
  if (!block) return [];
  return [...collectOutgoingLinks(block.text).values()].map((link) => {
    return {
      targetId: data._resolveLinkedFile(noteId, parseWikilinkTarget(link.raw)),
      fragment: { kind: link.kind, ref: link.ref },
      count: link.occurrenceCount,
      hasWikilink: link.hasWikilink,
      hasTransclusion: link.hasTransclusion,
      occurrences: link.locations.map(({ line }) => ({ line: line + block.lineStart })),
    };
  });
}

function itemOf(note: NoteMeta, link: NeighborLink): LinkNeighborhoodItem {
  const { fragment, count, hasWikilink, hasTransclusion, occurrences } = link;
  return {
    // The caller may do with it what it likes.
    note: structuredClone(note),
    fragment: fragment.ref === "" ? { kind: "note" } : { ...fragment },
    count,
    types: [
      ...(hasWikilink === false ? [] : (["wikilink"] as const)),
      ...(hasTransclusion ? (["transclusion"] as const) : []),
    ],
    sourceLines: occurrences.map(({ line }) => Math.max(0, line - 1)),
  };
}

function united(known: LinkNeighborhoodItem | undefined, item: LinkNeighborhoodItem): LinkNeighborhoodItem {
  if (!known) return item;
  const types = new Set([...known.types, ...item.types]);
  return {
    ...known,
    count: known.count + item.count,
    types: (["wikilink", "transclusion"] as const).filter((type) => types.has(type)),
    sourceLines: [...new Set([...known.sourceLines, ...item.sourceLines])].sort((a, b) => a - b),
  };
}

/**
 * Groups that tie in title, kind and ref, as with two notes of one title, keep the order in which
 * they were found.
 */
function compareItems(a: LinkNeighborhoodItem, b: LinkNeighborhoodItem): number {
  const refOf = ({ fragment }: LinkNeighborhoodItem) => ("ref" in fragment ? fragment.ref : "");
  return (
    compareNames(a.note.title, b.note.title) ||
    compareNames(a.fragment.kind, b.fragment.kind) ||
    compareNames(refOf(a), refOf(b))
  );
}
