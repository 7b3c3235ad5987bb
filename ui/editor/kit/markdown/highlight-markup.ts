const MARKER_PREFIX = "<!--quimbel-highlight:";
const MARKER = /<!--quimbel-highlight:([^<>]*?)-->/y;
const HIGHLIGHTS = /==((?:[^=]|=(?!=))+)==/g;
const HIGHLIGHT_AT_START = /^==((?:[^=]|=(?!=))+)==/;

/** A colour as it is stored: `#rrggbb` in lower case. Null stands for the usual highlight. */
export function normalizeHighlightColor(value: unknown): string | null {
  const digits = /^#?([\da-f]{3}|[\da-f]{6})$/i.exec(String(value ?? "").trim())?.[1]?.toLowerCase();
  if (!digits) return null;
  return `#${digits.length === 3 ? Array.from(digits, (digit) => digit + digit).join("") : digits}`;
}

/** The comment that keeps a highlight's colour where other programs don't show it. */
export function buildHighlightColorMarker(color: string | null): string {
  const stored = normalizeHighlightColor(color);
  return stored ? `${MARKER_PREFIX}${stored}-->` : "";
}

export interface HighlightColorMarker {
  /** Null for the usual highlight, and for a colour that can't be read. */
  readonly color: string | null;
  readonly marker: string;
  readonly markerLength: number;
}

/** Reads the marker that begins exactly at a position. */
export function readHighlightColorMarker(text: string, position: number): HighlightColorMarker {
  MARKER.lastIndex = position;
  const match = text.startsWith(MARKER_PREFIX, position) ? MARKER.exec(text) : null;
  const marker = match?.[0] ?? "";
  return { color: normalizeHighlightColor(match?.[1]), marker, markerLength: marker.length };
}

export interface HighlightMarkup extends HighlightColorMarker {
  readonly text: string;
  /** Up to the closing signs, without the marker. */
  readonly markupLength: number;
  readonly sourceLength: number;
}

/** Reads a text that is one highlight and nothing else. */
export function parseHighlightMarkup(value: unknown): HighlightMarkup | null {
  const source = String(value ?? "");
  const match = HIGHLIGHT_AT_START.exec(source);
  if (!match) return null;
  const markupLength = match[0].length;
  const marker = readHighlightColorMarker(source, markupLength);
  if (markupLength + marker.markerLength !== source.length) return null;
  return { text: match[1]!, ...marker, markupLength, sourceLength: source.length };
}

/** Offsets are those of the document. */
export interface HighlightRange extends HighlightColorMarker {
  readonly from: number;
  readonly to: number;
  /** Where the marker begins, or would. */
  readonly markupTo: number;
  readonly contentFrom: number;
  readonly contentTo: number;
  readonly text: string;
}

/** The highlights of one line. */
export function findHighlights(lineText: string, lineStart: number): HighlightRange[] {
  return Array.from(lineText.matchAll(HIGHLIGHTS), (match) => {
    const end = match.index + match[0].length;
    const marker = readHighlightColorMarker(lineText, end);
    return {
      from: lineStart + match.index,
      to: lineStart + end + marker.markerLength,
      markupTo: lineStart + end,
      contentFrom: lineStart + match.index + 2,
      contentTo: lineStart + end - 2,
      text: match[1]!,
      ...marker,
    };
  });
}

/** The highlight whose text holds the whole selection. */
export function findHighlightAtSelection(
  lineText: string,
  lineStart: number,
  from: number,
  to: number,
): HighlightRange | null {
  if (from >= to) return null;
  return (
    findHighlights(lineText, lineStart).find(({ contentFrom, contentTo }) => contentFrom <= from && to <= contentTo) ??
    null
  );
}
