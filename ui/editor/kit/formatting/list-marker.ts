import type { Line } from "@codemirror/state";
import { readLineStart } from "../../../note/text/line-start";
import type { TextRange } from "../contracts/view-modes";

export type ListKind = "bullet" | "numbered" | "task";

/** A line made into a list item. */
export interface ListMarkerChange extends TextRange {
  readonly insert: string;
  /** Where a caret of the old line stands in the new one. */
  mapPos(position: number): number;
}

/** Puts the marker of a list before a line's words, in place of the one that it has. A heading stays one in a bullet. */
export function listMarkerLineChange(
  { from, to, text }: Pick<Line, "from" | "to" | "text">,
  kind: ListKind,
  number = 0,
): ListMarkerChange {
  const { quote, indent, marker, level, itemTo, textFrom } = readLineStart(text);
  // A heading in an item stays what it is, whatever the item becomes.
  const content = text.slice(marker === "" ? textFrom : itemTo).trimStart();
  const hashes = kind === "bullet" && marker === "" && level > 0 ? `${"#".repeat(level)} ` : "";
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
