import type { Line } from "@codemirror/state";
import type { TextRange } from "../contracts/view-modes";

export type ListKind = "bullet" | "numbered" | "task";

/** A line made into a list item. */
export interface ListMarkerChange extends TextRange {
  readonly insert: string;
  /** Where a caret of the old line stands in the new one. */
  mapPos(position: number): number;
}

const QUOTE_PREFIX = /^[ \t]*>[ \t]?/;
const MARKER = /^([ \t]*)((?:[-*+]|\d{1,9}[.)])[ \t]+(?:\[[^\]]\][ \t]+)?|#{1,6}[ \t]+)/;

/** Puts the marker of a list before a line's words, in place of the one that it has. A heading stays one in a bullet. */
export function listMarkerLineChange(
  { from, to, text }: Pick<Line, "from" | "to" | "text">,
  kind: ListKind,
  number = 0,
): ListMarkerChange {
  const quote = QUOTE_PREFIX.exec(text)?.[0] ?? "";
  const rest = text.slice(quote.length);
  const [prefix, indent = "", marker = ""] = MARKER.exec(rest) ?? /^([ \t]*)/.exec(rest)!;
  const content = rest.slice(prefix.length).trimStart();
  const hashes = kind === "bullet" ? (/^#{1,6}[ \t]/.exec(marker)?.[0] ?? "") : "";
  const head = quote + indent + listMarker(kind, number) + hashes;
  const oldStart = to - content.length;
  return {
    from,
    to,
    insert: head + content,
    mapPos(position) {
      const clamped = Math.max(from, Math.min(position, to));
      return from + head.length + Math.max(0, clamped - oldStart);
    },
  };
}

function listMarker(kind: ListKind, number: number): string {
  if (kind === "task") return "- [ ] ";
  return kind === "numbered" ? `${Math.max(number, 1)}. ` : "- ";
}
