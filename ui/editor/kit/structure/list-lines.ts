import { foldedRanges } from "@codemirror/language";
import type { EditorState, Line } from "@codemirror/state";
import type { FoldRange } from "../contracts/structure";

/** How many characters of indentation make one level of a list. */
export const LIST_LEVEL_WIDTH = 4;

/** A line that begins a list item. */
export interface ListLine {
  /** In columns; a tab reaches to the next level. */
  readonly indentLen: number;
  /** May be a fraction, as for two blanks. */
  readonly level: number;
}

/** How far a line is indented, in columns. */
export function indentWidth(text: string): number {
  let width = 0;
  for (const char of text) {
    if (char === " ") width += 1;
    else if (char === "\t") width += LIST_LEVEL_WIDTH - (width % LIST_LEVEL_WIDTH);
    else break;
  }
  return width;
}

export function parseListLine(text: string): ListLine | null {
  if (!/^[ \t]*(?:[-*+]|\d{1,9}[.)])(?:[ \t]|$)/.test(text)) return null;
  const indentLen = indentWidth(text);
  return { indentLen, level: indentLen / LIST_LEVEL_WIDTH };
}

/** The lines below a line that are indented deeper, as a range to fold; null without any. */
export function listItemFoldRange(state: EditorState, position: number): FoldRange | null {
  const line = state.doc.lineAt(position);
  if (line.text.trim() === "" || /^#{1,6}[ \t]/.test(line.text)) return null;
  const width = indentWidth(line.text);
  let to = line.to;
  for (let number = line.number + 1; number <= state.doc.lines; number += 1) {
    const below = state.doc.line(number);
    if (below.text.trim() === "") continue;
    if (indentWidth(below.text) <= width) break;
    to = below.to;
  }
  return to === line.to ? null : { from: line.to, to };
}

/** Whether lines deeper than this one follow it. Cheaper than their range. */
export function hasDeeperLines({ doc }: EditorState, line: Pick<Line, "number" | "text">): boolean {
  for (let number = line.number + 1; number <= doc.lines; number += 1) {
    const { text } = doc.line(number);
    if (text.trim() !== "") return indentWidth(text) > indentWidth(line.text);
  }
  return false;
}

/** Whether text is folded away right behind a position, which is the end of the line that stays. */
export function foldedRangeStartsAt(state: EditorState, position: number): boolean {
  let found = false;
  foldedRanges(state).between(position, position, (from) => {
    found ||= from === position;
  });
  return found;
}
