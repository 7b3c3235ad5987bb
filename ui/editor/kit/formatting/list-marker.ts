import type { Line } from "@codemirror/state";
import type { EditorView } from "@codemirror/view";
import { readLineStart } from "../../../note/text/line-start";
import { lastTouchedLine } from "../commands/lines";
import { isVerbatimLine } from "../commands/quoted-text";
import type { TextRange } from "../contracts/view-modes";
import { indentWidth } from "../structure/list-lines";
import { getStructureIndex } from "../structure/structure-index";

export type ListKind = "bullet" | "numbered" | "task";

/** A line made into a list item. */
export interface ListMarkerChange extends TextRange {
  readonly insert: string;
  /** Where a caret of the old line stands in the new one. */
  mapPos(position: number): number;
}

/** Makes items of a list of the selected lines that have words, but for code, tables and the borders of columns. */
export function makeListItems(view: EditorView, kind: ListKind): void {
  const { state } = view;
  if (state.readOnly) return;
  const { from, anchor, head, empty } = state.selection.main;
  const { columnsMarkerLineNumbers } = getStructureIndex(state);
  const changes: ListMarkerChange[] = [];
  const counter = new LevelCounter();
  const last = lastTouchedLine(state, state.selection.main).number;
  for (let number = state.doc.lineAt(from).number; number <= last; number += 1) {
    const line = state.doc.line(number);
    const isOther = columnsMarkerLineNumbers.has(number) || /^\s*\|/.test(line.text) || isVerbatimLine(state, line);
    // What is done stays done.
    const isTask = kind === "task" && readLineStart(line.text).box !== null;
    if (!isOther && !isTask && (empty || line.text.trim() !== "")) {
      changes.push(listMarkerLineChange(line, kind, counter.next(line.text)));
    }
  }
  if (changes.length === 0) return;
  const set = state.changes(changes.map(({ from: start, to: end, insert }) => ({ from: start, to: end, insert })));
  const place = (position: number) => {
    const own = changes.find((change) => position >= change.from && position <= change.to);
    return own ? set.mapPos(own.from, -1) + own.mapPos(position) - own.from : set.mapPos(position);
  };
  view.dispatch({ changes: set, selection: { anchor: place(anchor), head: place(head) }, userEvent: "input" });
}

/** Numbers the items of each level by themselves: those below an item begin with 1. */
class LevelCounter {
  private readonly levels: { readonly width: number; count: number }[] = [];

  next(text: string): number {
    const { quote } = readLineStart(text);
    const width = indentWidth(text.slice(quote.length));
    while ((this.levels.at(-1)?.width ?? -1) > width) this.levels.pop();
    const level = this.levels.at(-1);
    if (level?.width === width) return ++level.count;
    this.levels.push({ width, count: 1 });
    return 1;
  }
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
