/*
 * Turns the cards of a canvas and the known links of their notes and blocks into a list of lines
 * to draw. Nodes become anchors, which are indexed by note and by block; from these come origin
 * lines, from a block to its note, and then wikilink lines, merged into one for each pair of
 * cards. Links that already start at a block's own card are subtracted from those of its note.
 * Nothing is kept between calls, so the same input gives the same lines.
 */
import type { LinkNeighborhood, LinkNeighborhoodItem } from "../../../ui/vault/data-layer/operations/links";
import { MAX_SHOWN_CONNECTIONS } from "./constants";
import {
  type CanvasLinkAnchor,
  type CanvasLinkSubject,
  canvasLinkAnchor,
  compareIds,
  type LinkableNode,
  nearestCanvasAnchor,
} from "./link-subjects";

/** A line between two cards that nobody drew: their notes link to each other, or one is a block of the other. */
export interface DerivedConnection {
  readonly id: string;
  readonly kind: "origin" | "wikilink";
  /**
   * For an origin this is the block's card. For a wikilink it is the card whose id sorts first,
   * whichever side links, so read the direction from forward and reverse.
   */
  readonly sourceNodeId: string;
  readonly targetNodeId: string;
  /**
   * Links of both directions together; 1 for an origin.
   */
  readonly count: number;
  /** The source's note links to the target's. */
  readonly forward: boolean;
  readonly reverse: boolean;
  readonly types: readonly string[];
}

export interface DerivedConnections {
  readonly connections: readonly DerivedConnection[];
  /** How many there are, those that aren't shown included. */
  readonly total: number;
  readonly truncated: boolean;
}

export type KnownLinks = Pick<LinkNeighborhood, "outgoing">;

/** The links of the cards' notes and blocks, by `canvasSubjectKey`. */
export interface NeighborhoodLookup {
  get(subjectKey: string): KnownLinks | null | undefined;
}

/**
 * A section and a block with the same id get different keys here, so their links are looked up
 * separately.
 */
export function canvasSubjectKey(subject: CanvasLinkSubject): string {
  return subject.kind === "note"
    ? `note:${subject.noteId}`
    : `${subject.mode === "section" ? "section" : "block"}:${blockKey(subject.noteId, subject.blockId)}`;
}

/** The connections between the cards of a canvas. */
export function deriveCanvasLinkConnections(
  nodes: readonly LinkableNode[],
  neighborhoods: NeighborhoodLookup,
  { limit = MAX_SHOWN_CONNECTIONS }: { readonly limit?: number } = {},
): DerivedConnections {
  const anchors = nodes.flatMap((node) => canvasLinkAnchor(node) ?? []);
  const board = indexAnchors(anchors);
  const origins = originConnections(anchors, board);
  const links = linkConnections(anchors, board, neighborhoods);
  const total = origins.length + links.length;
  // A limit of 2.7 becomes 2, and a negative one or NaN becomes 0.
  const shown = Math.max(0, Math.trunc(Number(limit)) || 0);
  // Origins take their places first: with a limit of 5 and 2 origins, 3 links are shown.
  const shownLinks = links.slice(0, Math.max(0, shown - origins.length));
  return {
    connections: [...origins.slice(0, shown), ...shownLinks.map(connectionOf)],
    total,
    truncated: total > shown,
  };
}

interface AnchorIndex {
  readonly notes: ReadonlyMap<string, readonly CanvasLinkAnchor[]>;
  readonly blocks: ReadonlyMap<string, readonly CanvasLinkAnchor[]>;
}

function indexAnchors(anchors: readonly CanvasLinkAnchor[]): AnchorIndex {
  const notes = new Map<string, CanvasLinkAnchor[]>();
  const blocks = new Map<string, CanvasLinkAnchor[]>();
  for (const anchor of anchors) {
    const { subject } = anchor;
    // The mode is left out of this key, so a link to a block finds its cards in either mode.
    const [map, key] =
      subject.kind === "note" ? [notes, subject.noteId] : [blocks, blockKey(subject.noteId, subject.blockId)];
    const known = map.get(key);
    if (known) known.push(anchor);
    else map.set(key, [anchor]);
  }
  return { notes, blocks };
}

function originConnections(anchors: readonly CanvasLinkAnchor[], { notes }: AnchorIndex): DerivedConnection[] {
  return anchors.flatMap((anchor) => {
    if (anchor.subject.kind !== "block") return [];
    const note = nearestCanvasAnchor(anchor, notes.get(anchor.subject.noteId) ?? []);
    // Without a card of the note itself there is nothing to lead back to.
    if (!note) return [];
    return {
      id: `origin:${anchor.id}:${note.id}`,
      kind: "origin",
      sourceNodeId: anchor.id,
      targetNodeId: note.id,
      count: 1,
      forward: false,
      reverse: false,
      types: [],
    };
  });
}

/**
 * Filled up link by link while pairs are merged; source is the end with the lower rank.
 */
interface GrowingConnection {
  readonly source: string;
  readonly target: string;
  count: number;
  forward: boolean;
  reverse: boolean;
  readonly types: string[];
}

function linkConnections(
  anchors: readonly CanvasLinkAnchor[],
  { notes, blocks }: AnchorIndex,
  neighborhoods: NeighborhoodLookup,
): readonly GrowingConnection[] {
  const drawnFromBlocks = countLinksOfShownBlocks(anchors, neighborhoods);
  const ranks = ranksOf(anchors);
  const pairs = new Map<number, GrowingConnection>();
  for (const anchor of anchors) {
    const { subject } = anchor;
    // Only a note's links are reduced. A block keeps all of its own.
    const fromBlocks = subject.kind === "note" ? drawnFromBlocks.get(subject.noteId) : undefined;
    const rank = ranks.get(anchor.id)!;
    for (const item of neighborhoods.get(canvasSubjectKey(subject))?.outgoing.items ?? []) {
      // A link inside a block with a card of its own starts at that card, not at the note's as well.
      const amount = linksOf(item) - (fromBlocks?.get(linkKey(item)) ?? 0);
      // Every one of these links stands in a block that has a card and is drawn from there.
      if (amount <= 0) continue;
      // The note's cards are the fallback only if the block has no card at all. If its one card is
      // this anchor, the link is dropped.
      const onBlock = item.fragment.kind === "block" ? blocks.get(blockKey(item.note.id, item.fragment.ref)) : null;
      const other = nearestCanvasAnchor(anchor, onBlock ?? notes.get(item.note.id) ?? []);
      if (!other) continue;
      const otherRank = ranks.get(other.id)!;
      const isSource = rank < otherRank;
      // One number for both directions of a pair, lower rank first. With 3 anchors, ranks 0 and 2
      // give 0 * 3 + 2 = 2, and ranks 1 and 2 give 5; the higher rank stays below the number of
      // anchors, so pairs can't collide.
      const key = isSource ? rank * anchors.length + otherRank : otherRank * anchors.length + rank;
      let pair = pairs.get(key);
      if (!pair) {
        const [source, target] = isSource ? [anchor.id, other.id] : [other.id, anchor.id];
        pair = { source, target, count: 0, forward: false, reverse: false, types: [] };
        pairs.set(key, pair);
      }
      if (isSource) pair.forward = true;
      else pair.reverse = true;
      pair.count += amount;
      for (const type of item.types) if (!pair.types.includes(type)) pair.types.push(type);
    }
  }
  return [...pairs.values()];
}

/** Each id's place in their order. Comparing texts for every link would take most of the time. */
function ranksOf(anchors: readonly CanvasLinkAnchor[]): ReadonlyMap<string, number> {
  // The order must be that of compareIds, since it decides which card is the source.
  const ids = anchors.map(({ id }) => id).sort(compareIds);
  return new Map(ids.map((id, rank) => [id, rank]));
}

/**
 * Ids are encoded so that a colon inside one can't be taken for the separator. Only links within
 * the limit come here, which spares the rest the work.
 */
function connectionOf({ source, target, types, ...rest }: GrowingConnection): DerivedConnection {
  return {
    id: `wikilink:${encodeURIComponent(source)}:${encodeURIComponent(target)}`,
    kind: "wikilink",
    sourceNodeId: source,
    targetNodeId: target,
    ...rest,
    types: types.sort(),
  };
}

/** By note and link: how many of its links stand in blocks that have cards. */
function countLinksOfShownBlocks(
  anchors: readonly CanvasLinkAnchor[],
  neighborhoods: NeighborhoodLookup,
): ReadonlyMap<string, ReadonlyMap<string, number>> {
  const counted = new Set<string>();
  const counts = new Map<string, Map<string, number>>();
  for (const { subject } of anchors) {
    const key = canvasSubjectKey(subject);
    // Two cards of the same block would otherwise subtract its links from the note twice.
    if (subject.kind !== "block" || counted.has(key)) continue;
    counted.add(key);
    const ofNote = counts.get(subject.noteId) ?? new Map<string, number>();
    counts.set(subject.noteId, ofNote);
    for (const item of neighborhoods.get(key)?.outgoing.items ?? []) {
      ofNote.set(linkKey(item), (ofNote.get(linkKey(item)) ?? 0) + linksOf(item));
    }
  }
  return counts;
}

/**
 * An entry stands for at least one link, so a count that is missing or 0 is taken as 1.
 */
function linksOf({ count }: LinkNeighborhoodItem): number {
  return Math.max(1, count || 1);
}

/**
 * The same link must give the same key in the note's list and in the block's, or it would not be
 * subtracted.
 */
function linkKey({ note, fragment }: LinkNeighborhoodItem): string {
  return `${note.id}\n${fragment.kind}\n${"ref" in fragment ? fragment.ref : ""}`;
}

function blockKey(noteId: string, blockId: string): string {
  return `${noteId}\n${blockId}`;
}
