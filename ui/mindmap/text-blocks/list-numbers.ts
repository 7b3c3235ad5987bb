import { Text } from "@codemirror/state";
import { numberAbove } from "../../editor/kit/commands/ordered-lists";
import { indentWidth } from "../../editor/kit/structure/list-lines";
import { readListLine } from "../../editor/note-editor/blocks/line-kinds";

/** The number of a list item's line; null for other lines. */
function numberOf(line: string | undefined): number | null {
  const number = Number.parseInt(readListLine(line ?? "")?.marker ?? "", 10);
  return Number.isNaN(number) ? null : number;
}

/** The lines below an item that has come to their list: those that counted on from the item before it do so from this one. */
export function countFrom(item: string, below: readonly string[]): readonly string[] {
  return shiftNumbers(below, indentWidth(item), numberOf(item), 1);
}

/** The lines below an item that has left their list. */
export function countWithout(item: string, below: readonly string[]): readonly string[] {
  const number = numberOf(item);
  return shiftNumbers(below, indentWidth(item), number === null ? null : number + 1, -1);
}

/** An item's line with the number that it gets at a place among other lines. */
export function numberedAt(item: string, lines: readonly string[], at: number): string {
  if (numberOf(item) === null) return item;
  const width = indentWidth(item);
  const above = numberAbove(Text.of([...lines, ""]), at + 1, width);
  const below = indentWidth(lines[at] ?? "") === width ? numberOf(lines[at]) : null;
  const number = above === 0 ? (below ?? 1) : above === below ? above : above + 1;
  return item.replace(/\d+/, String(number));
}

/** Changes the numbers that are counted from `first` on. Others are the writer's own: years, or the same one for all items. */
function shiftNumbers(lines: readonly string[], width: number, first: number | null, by: 1 | -1): readonly string[] {
  if (first === null) return lines;
  const changed = [...lines];
  let next = first;
  for (const [at, line] of lines.entries()) {
    if (line.trim() === "" || indentWidth(line) > width) continue;
    const number = indentWidth(line) === width ? numberOf(line) : null;
    if (number !== next) return number === first && next === first + 1 ? lines : changed;
    changed[at] = line.replace(/\d+/, String(number + by));
    next += 1;
  }
  return changed;
}
