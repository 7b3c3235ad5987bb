import { type ChangeSpec, EditorSelection, type EditorState, type Line } from "@codemirror/state";
import type { Command, EditorView } from "@codemirror/view";
import { parseAtxHeadingLine } from "../../../note/text/headings";
import { readLineStart } from "../../../note/text/line-start";
import { getStructureIndex } from "../structure/structure-index";

/** Where a line's heading signs stand, or would stand. Offsets are in the line. */
export interface HeadingPrefix {
  readonly offset: number;
  /** The level; 0 for a line that is no heading. */
  readonly hashes: number;
  /** The signs with the blanks behind them, or what those of a heading would replace. */
  readonly prefixLength: number;
}

export function headingPrefixAt(text: string): HeadingPrefix {
  const heading = parseAtxHeadingLine(text);
  if (heading) {
    const { hashFrom: offset, level: hashes, contentFrom } = heading;
    return { offset, hashes, prefixLength: contentFrom - offset };
  }
  // An item may be a heading, too.
  const { quote, indent, marker, box, level, itemTo, textFrom } = readLineStart(text);
  if (level > 0) return { offset: itemTo, hashes: level, prefixLength: textFrom - itemTo };
  const start = quote.length + indent.length;
  // A number at the start of a line is that of a chapter: "1. Aims".
  const isChapter = /^\d/.test(marker) && indent === "" && !box;
  // No heading has a box, so its signs take the place of one.
  const offset = isChapter ? start : (box?.at ?? itemTo);
  return { offset, hashes: 0, prefixLength: isChapter ? 0 : itemTo - offset };
}

/**
 * Moves the selected headings and those below them a level deeper (1) or higher (-1). False without a heading in
 * the selection. Where a heading would lose its parent or a level would be skipped, nothing changes.
 */
export function shiftHeadingLevels(view: EditorView, delta: 1 | -1): boolean {
  const { state } = view;
  const { headings } = getStructureIndex(state);
  const { from, to } = state.selection.main;
  const first = state.doc.lineAt(from).number;
  const last = state.doc.lineAt(to).number;
  const selected = headings.filter(({ lineNumber }) => lineNumber >= first && lineNumber <= last);
  if (selected.length === 0) return false;
  const isRefused = selected.some(({ level, index }) => {
    if (delta < 0) return level === 1;
    const above = headings[index - 1];
    return level === 6 || !above || above.level < level;
  });
  if (isRefused || state.readOnly) return true;
  const moved = new Set(selected);
  for (const { index, level } of selected) {
    for (let below = index + 1; (headings[below]?.level ?? 0) > level; below += 1) moved.add(headings[below]!);
  }
  const changes = [...moved].flatMap(({ from: lineFrom, lineNumber }): ChangeSpec[] => {
    const { offset, hashes } = headingPrefixAt(state.doc.line(lineNumber).text);
    const level = Math.max(1, Math.min(hashes + delta, 6));
    return level === hashes ? [] : [replaceHashes(state, lineFrom + offset, hashes, level)];
  });
  if (changes.length > 0) view.dispatch({ changes, userEvent: "input.indent" });
  return true;
}

/** Replaces the signs and the blank behind them, which an empty heading may lack. */
function replaceHashes({ doc }: EditorState, from: number, hashes: number, level: number): ChangeSpec {
  const to = Math.min(from + hashes + 1, doc.lineAt(from).to);
  return { from, to, insert: `${"#".repeat(level)} ` };
}

/** Makes each caret's line a heading of a level, or plain text when it is one already. */
export function toggleHeadingLevel(view: EditorView, level: number): boolean {
  const { state } = view;
  if (state.readOnly) return true;
  const lines = caretLines(state);
  if (lines.length === 0) return true;
  const changes = state.changes(
    lines.map((line) => {
      const { offset, hashes, prefixLength } = headingPrefixAt(line.text);
      const from = line.from + offset;
      return { from, to: from + prefixLength, insert: hashes === level ? "" : `${"#".repeat(level)} ` };
    }),
  );
  const isSingle = state.selection.ranges.length === 1;
  const selection = isSingle ? { selection: EditorSelection.cursor(changes.mapPos(lines[0]!.to, 1)) } : {};
  view.dispatch({ changes, ...selection, userEvent: "input" });
  return true;
}

export const removeHeading: Command = (view) => {
  const changes = caretLines(view.state).flatMap((line) => {
    const { offset, hashes, prefixLength } = headingPrefixAt(line.text);
    return hashes > 0 ? [{ from: line.from + offset, to: line.from + offset + prefixLength }] : [];
  });
  return dispatchChanges(view, changes);
};

/** Makes every selected heading one level deeper, items that are headings too. */
export const increaseHeadingLevels: Command = (view) => addHashes(view, 1);

export const decreaseHeadingLevels: Command = (view) => addHashes(view, -1);

function addHashes(view: EditorView, delta: 1 | -1): boolean {
  const { state } = view;
  const { fenced } = getStructureIndex(state);
  const { from, to } = state.selection.main;
  const changes: ChangeSpec[] = [];
  for (let number = state.doc.lineAt(from).number; number <= state.doc.lineAt(to).number; number += 1) {
    const line = state.doc.line(number);
    // A comment in a script begins with the same sign.
    const match = fenced[number - 1] ? null : /^([ \t]*(?:- )?)(#{1,6})[ \t]/.exec(line.text);
    if (!match) continue;
    const hashes = match[2]!.length;
    if (hashes + delta < 1 || hashes + delta > 6) continue;
    const start = line.from + match[1]!.length;
    changes.push(delta > 0 ? { from: start, insert: "#" } : { from: start, to: start + 1 });
  }
  return dispatchChanges(view, changes);
}

function dispatchChanges(view: EditorView, changes: readonly ChangeSpec[]): true {
  if (changes.length > 0 && !view.state.readOnly) view.dispatch({ changes, userEvent: "input" });
  return true;
}

/** The lines of the carets, each once, without those in fenced code. */
function caretLines(state: EditorState): Line[] {
  const { fenced } = getStructureIndex(state);
  const lines = new Map<number, Line>();
  for (const { head } of state.selection.ranges) {
    const line = state.doc.lineAt(head);
    if (!fenced[line.number - 1]) lines.set(line.number, line);
  }
  return [...lines.values()];
}
