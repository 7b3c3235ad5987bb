import { diffTextToEdits } from "../../../note/text/diff-text";
import { parseAtxHeadingLine } from "../../../note/text/headings";
import type { AnchorOccurrence, ProjectionIndex } from "./contracts";
import { headingPlaceAt, projectionHeading } from "./headings";

/** A line that begins with a word, whatever list it stands in: no further word makes it anything else. */
const BEGINS_WITH_WORD = /^[ \t]*(?:[-*+][ \t]+(?:\[[ xX]\][ \t]+)?)?\p{L}/u;
const BEGINS_HEADING = /^ {0,3}#{1,6}[ \t]/;
const WORDS = /^[\p{L}\p{M}\p{N} .,;:!?'"()/-]*$/u;
const ANCHOR_START = /<!--|\^/;

/**
 * The index of a body in which words were typed into a line of another one, or null where more than offsets may have
 * changed. A long note takes far longer to index than a key may take.
 */
export function followTyping(before: ProjectionIndex, source: string): ProjectionIndex | null {
  const [edit, more] = diffTextToEdits(before.source, source);
  if (!edit || more || !WORDS.test(edit.removed) || !WORDS.test(edit.inserted)) return null;
  const { position, removed, inserted } = edit;
  const line = lineAt(before.lineStarts, position);
  const text = before.lines[line]!;
  const column = position - before.lineStarts[line]!;
  const place = headingPlaceAt(before.headings, line);
  if (!(place >= 0 ? BEGINS_HEADING : BEGINS_WITH_WORD).test(text.slice(0, column))) return null;
  const end = column + removed.length;
  const anchor = text.search(ANCHOR_START);
  // An anchor stays what it is while the blank before it does.
  if (anchor >= 0 && (end >= anchor || !/[ \t]/.test(text[anchor - 1]!))) return null;

  const grown = inserted.length - removed.length;
  const lines = [...before.lines];
  const changed = text.slice(0, column) + inserted + text.slice(end);
  lines[line] = changed;
  const moved = new Map<AnchorOccurrence, AnchorOccurrence>();
  const move = (occurrence: AnchorOccurrence): AnchorOccurrence => {
    if (occurrence.from < position) return occurrence;
    let next = moved.get(occurrence);
    if (!next) {
      const { id, format, token, line, from, to } = occurrence;
      next = { id, format, token, line, from: from + grown, to: to + grown };
      moved.set(occurrence, next);
    }
    return next;
  };
  return Object.freeze({
    ...before,
    ...(place >= 0 && {
      headings: before.headings.with(place, projectionHeading(parseAtxHeadingLine(changed)!, line)),
    }),
    source,
    lines,
    lineStarts: before.lineStarts.map((start, index) => (index > line ? start + grown : start)),
    anchorOccurrences: before.anchorOccurrences.map(move),
    anchorsById: new Map(Array.from(before.anchorsById, ([id, found]) => [id, found.map(move)])),
  });
}

function lineAt(starts: readonly number[], position: number): number {
  let low = 0;
  let high = starts.length;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (starts[middle]! <= position) low = middle + 1;
    else high = middle;
  }
  return low - 1;
}
