import type { EditorState, Line } from "@codemirror/state";
import { clamp } from "../../../../shared/clamp";
import { readLineStart } from "../../../note/text/line-start";
import { isVerbatimLine } from "../commands/quoted-text";
import type { TextRange } from "../contracts/view-modes";

/** Blanks and the hidden anchors that belong to the block, not to its words. */
const LINE_TAIL = /(?<!\s|-->)(?:\s|<!--\^=[\w-]+-->)+$/;

const TABLE_DELIMITER = /^(?=[^-]*-)[\s|:-]*$/;

/** A piece of one line that can be formatted. */
export interface FormatSegment extends TextRange {
  readonly line: Line;
}

/**
 * The part of a range that lies on each line, from where its words begin. Code, formulas, rules and the lines of tables
 * are left out, but not what lies inside one cell.
 */
export function formatSegments(state: EditorState, { from, to }: TextRange): FormatSegment[] {
  const segments: FormatSegment[] = [];
  const last = state.doc.lineAt(to).number;
  for (let number = state.doc.lineAt(from).number; number <= last; number += 1) {
    const line = state.doc.line(number);
    if (TABLE_DELIMITER.test(line.text) || isVerbatimLine(state, line)) continue;
    const start = Math.max(from, line.from + readLineStart(line.text).textFrom);
    const end = Math.min(to, line.to);
    if (start >= end || holdsCellBorder(line, start, end)) continue;
    segments.push({ line, from: start, to: end });
  }
  return segments;
}

/** A range without the blanks around its words, for markers have to touch the words they format. */
export function withoutBlanks(state: EditorState, { from, to }: TextRange): TextRange | null {
  const text = state.sliceDoc(from, to);
  const end = from + text.length - (LINE_TAIL.exec(text)?.[0].length ?? 0);
  const start = from + /^\s*/.exec(text)![0].length;
  return start < end ? { from: start, to: end } : null;
}

/** A range without the signs of its first line: an item or a heading with them in a link is none any more. */
export function withoutLineSigns(state: EditorState, { from, to }: TextRange): TextRange {
  const line = state.doc.lineAt(from);
  return { from: clamp(line.from + readLineStart(line.text).textFrom, from, to), to };
}

/** The words of a range, without blanks around them or signs before them. */
export function selectedWords(state: EditorState, range: TextRange): TextRange | null {
  return withoutBlanks(state, withoutLineSigns(state, range));
}

function holdsCellBorder({ from: lineStart, text }: Line, from: number, to: number): boolean {
  return /^\s*\|/.test(text) && /(?<!\\)\|/.test(text.slice(from - lineStart, to - lineStart));
}
