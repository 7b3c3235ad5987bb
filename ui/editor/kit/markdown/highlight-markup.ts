import { normalizeHexColor } from "../../../note/properties/color";
import { findHighlights } from "../../../note/text/highlights";
import { findCodeSpans } from "../../../note/text/inline-code";

/** The colour marker behind a highlight: an invisible comment. */
export interface HighlightMarker {
  /** Null for the default highlight, and for a marker whose colour can't be read. */
  readonly color: string | null;
  readonly marker: string;
  readonly markerLength: number;
}

export interface HighlightMarkup extends HighlightMarker {
  readonly text: string;
  /** From the opening signs through the closing ones. */
  readonly markupLength: number;
  readonly sourceLength: number;
}

/** A highlight in a document. Offsets are those of the document. */
export interface HighlightRange extends HighlightMarker {
  readonly from: number;
  /** Past the marker. */
  readonly to: number;
  /** Past the closing signs. */
  readonly markupTo: number;
  readonly contentFrom: number;
  readonly contentTo: number;
  readonly text: string;
}

const MARKER = /<!--quimbel-highlight:([^<>]{0,40}?)-->/y;

export function normalizeHighlightColor(value: unknown): string | null {
  return normalizeHexColor(value);
}

/** The text that follows a highlight of this colour; empty for the default one. */
export function buildHighlightColorMarker(color: string | null): string {
  const normalized = normalizeHighlightColor(color);
  return normalized === null ? "" : `<!--quimbel-highlight:${normalized}-->`;
}

export function readHighlightColorMarker(text: string, position: number): HighlightMarker {
  MARKER.lastIndex = position;
  const match = MARKER.exec(text);
  if (!match) return { color: null, marker: "", markerLength: 0 };
  return { color: normalizeHighlightColor(match[1]), marker: match[0], markerLength: match[0].length };
}

/** Reads a text that is one highlight and nothing else. */
export function parseHighlightMarkup(value: unknown): HighlightMarkup | null {
  const source = String(value ?? "");
  const [highlight] = findHighlights(source);
  if (highlight?.from !== 0) return null;
  const { contentFrom, contentTo, to: markupLength } = highlight;
  const marker = readHighlightColorMarker(source, markupLength);
  if (markupLength + marker.markerLength !== source.length) return null;
  return { text: source.slice(contentFrom, contentTo), ...marker, markupLength, sourceLength: source.length };
}

/** The highlight of a line that holds the selection. `lineStart` is the line's offset in the document. */
export function findHighlightAtSelection(
  line: string,
  lineStart: number,
  selectionFrom: number,
  selectionTo: number,
): HighlightRange | null {
  if (selectionFrom >= selectionTo) return null;
  for (const highlight of findHighlights(line, findCodeSpans(line))) {
    const contentFrom = lineStart + highlight.contentFrom;
    const contentTo = lineStart + highlight.contentTo;
    if (contentFrom > selectionFrom || selectionTo > contentTo) continue;
    const marker = readHighlightColorMarker(line, highlight.to);
    const markupTo = lineStart + highlight.to;
    const text = line.slice(highlight.contentFrom, highlight.contentTo);
    const from = lineStart + highlight.from;
    return { from, to: markupTo + marker.markerLength, markupTo, contentFrom, contentTo, text, ...marker };
  }
  return null;
}
