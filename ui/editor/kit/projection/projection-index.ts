import { type AnchorIndex, buildAnchorIndex } from "../../../note/structure/block-anchors";
import { parseAtxHeadingLine } from "../../../note/text/headings";
import type { AnchoredBlock, AnchorOccurrence, ProjectionIndex } from "./contracts";
import { followTyping } from "./follow-typing";
import { projectionHeading } from "./headings";

/** As many bodies as a page with embeds shows parts of at a time. */
const KEPT_INDEXES = 8;
const kept = new Map<string, ProjectionIndex>();
/** Below this size, a new index is as fast as looking what changed. */
const LONG_BODY = 10_000;

/** The index of a body. All embeds of one note share it. */
export function buildProjectionIndex(text: string | null | undefined): ProjectionIndex {
  const source = text ?? "";
  const index = kept.get(source) ?? followLongBody(source) ?? createIndex(source);
  kept.delete(source);
  kept.set(source, index);
  if (kept.size > KEPT_INDEXES) kept.delete(kept.keys().next().value!);
  return index;
}

function followLongBody(source: string): ProjectionIndex | null {
  if (source.length < LONG_BODY) return null;
  const before = [...kept.values()].findLast((index) => Math.abs(index.source.length - source.length) < 100);
  return before ? followTyping(before, source) : null;
}

function createIndex(source: string): ProjectionIndex {
  const anchors = buildAnchorIndex(source);
  const headings = anchors.headings.flatMap(({ line }) => {
    const heading = parseAtxHeadingLine(anchors.lines[line] ?? "");
    return heading ? projectionHeading(heading, line) : [];
  });
  const markers = findMindMapMarkers(anchors);
  const occurrences: AnchorOccurrence[] = [...[...anchors.anchorsById.values()].flat(), ...markers];
  const inLookupOrder = occurrences.toSorted((a, b) => a.line - b.line || rank(a) - rank(b) || a.from - b.from);
  return Object.freeze({
    source,
    lines: anchors.lines,
    lineStarts: anchors.starts,
    headings,
    blocksByAnchor: locateBlocks(anchors, markers),
    anchorsById: groupBy(inLookupOrder, ({ id }) => id),
    anchorOccurrences: occurrences.sort((a, b) => a.from - b.from),
  });
}

const MIND_MAP_MARKER = /<!--mm:([A-Za-z0-9]{2,16})(?: bg=#[\da-fA-F]{6})?-->/g;
/** Any such line opens or closes code for anchors, whatever fence is open. */
const FENCE_TOGGLE = /^(?:`{3,}|~{3,})/;

/** The ties between headings and the nodes of a mind map. */
function findMindMapMarkers({ source, lines, starts }: AnchorIndex): AnchorOccurrence[] {
  if (!source.includes("<!--mm:")) return [];
  let isCode = false;
  return lines.flatMap((text, line) => {
    const isFence = FENCE_TOGGLE.test(text);
    if (isFence) isCode = !isCode;
    if (isFence || isCode) return [];
    return Array.from(text.matchAll(MIND_MAP_MARKER), ({ 0: token, 1: id = "", index }) => {
      const from = starts[line]! + index;
      return { id, format: "mindmap" as const, token, line, from, to: from + token.length };
    });
  });
}

/** Where the blocks with an id stand. A heading carries the id of its marker as it carries that of its anchor. */
function locateBlocks(
  { blocksByAnchor, headings }: AnchorIndex,
  markers: readonly AnchorOccurrence[],
): ReadonlyMap<string, readonly AnchoredBlock[]> {
  const all = new Map<string, readonly AnchoredBlock[]>();
  for (const [id, blocks] of blocksByAnchor) {
    all.set(
      id,
      blocks.map(({ kind, lineStart, lineEnd }) => ({ kind, lineStart, lineEnd })),
    );
  }
  const headingLines = new Set(markers.length > 0 ? headings.map(({ line }) => line) : []);
  for (const { id, line } of markers) {
    if (headingLines.has(line)) {
      all.set(id, [...(all.get(id) ?? []), { kind: "heading", lineStart: line, lineEnd: line }]);
    }
  }
  return all;
}

function rank({ format }: AnchorOccurrence): number {
  return ["quimbel", "mindmap", "obsidian"].indexOf(format);
}

function groupBy<T>(items: readonly T[], keyOf: (item: T) => string): Map<string, T[]> {
  const groups = new Map<string, T[]>();
  for (const item of items) {
    const group = groups.get(keyOf(item));
    if (group) group.push(item);
    else groups.set(keyOf(item), [item]);
  }
  return groups;
}
