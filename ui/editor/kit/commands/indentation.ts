import { type ChangeSpec, EditorSelection, type EditorState, Facet, type Line } from "@codemirror/state";
import type { Command, EditorView } from "@codemirror/view";
import { readLineStart } from "../../../note/text/line-start";
import { indentWidth, LIST_LEVEL_WIDTH, parseListLine } from "../structure/list-lines";
import { getStructureIndex } from "../structure/structure-index";
import { shiftHeadingLevels } from "./heading-levels";
import { renumberAfterIndent } from "./ordered-lists";

const INDENT = " ".repeat(LIST_LEVEL_WIDTH);

/** Tab makes plain lines below a list part of it. */
export const listAwareIndentation = Facet.define<boolean, boolean>({ combine: (values) => values.at(-1) ?? false });

/** Line numbers, counted from 1. */
export interface IndentedLines {
  readonly selected: ReadonlySet<number>;
  /** Lines below a selected one that belong to it. */
  readonly nested: ReadonlySet<number>;
}

/** The selected lines with the deeper ones that stand below them. */
export function collectIndentedLines(
  { doc }: EditorState,
  first: number,
  last: number,
  { requireIndent = false } = {},
): IndentedLines {
  const selected = new Set<number>();
  for (let number = first; number <= last; number += 1) selected.add(number);
  const nested = new Set<number>();
  // A line ends what belongs to all lines that are at least as deep, so one pass finds what is below any of them.
  let shallowest = Number.POSITIVE_INFINITY;
  const lines = doc.iterLines(first);
  for (let number = first; number <= doc.lines; number += 1) {
    const text = lines.next().value;
    const isSelected = selected.has(number);
    if (!isSelected && shallowest === Number.POSITIVE_INFINITY) break;
    if (isBlank(text)) continue;
    const width = indentWidth(text);
    if (width <= shallowest) shallowest = Number.POSITIVE_INFINITY;
    else if (!isSelected) nested.add(number);
    const isParent = isSelected && !/^#{1,6}[ \t]/.test(text) && !(requireIndent && width === 0);
    if (isParent) shallowest = Math.min(shallowest, width);
  }
  return { selected, nested };
}

/** How a plain line becomes part of the list above it. */
export interface ListIndentContext {
  readonly indent: number;
  /** With the blank behind it. */
  readonly marker: string;
}

export function listIndentContext({ doc }: EditorState, lineNumber: number): ListIndentContext | null {
  /** Nearest first. */
  const items: { readonly number: number; readonly width: number; readonly text: string }[] = [];
  let stop: number | null = null;
  for (let number = lineNumber - 1; number >= 1; number -= 1) {
    const { text } = doc.line(number);
    if (isBlank(text)) continue;
    const width = indentWidth(text);
    if (parseListLine(text)) items.push({ number, width, text });
    else if (width === 0) {
      stop = number;
      break;
    }
  }
  const top = items.at(-1);
  if (!top) return stop === null ? null : { indent: 0, marker: "- " };
  const smallest = Math.min(...items.map(({ width }) => width));
  const at = items.findIndex(({ width }) => width === smallest);
  const isStopPlain = stop !== null && isPlainLine(doc.line(stop).text);
  if (isStopPlain && top.number === stop! + 1) return { indent: smallest, marker: nextMarker(items[at]!.text) };
  const between = items.slice(0, at);
  if (between.length === 0) return { indent: smallest + LIST_LEVEL_WIDTH, marker: "- " };
  const indent = Math.min(...between.map(({ width }) => width));
  return { indent, marker: nextMarker(between.find(({ width }) => width === indent)!.text) };
}

/** The marker of an item that follows another: the next number, and a task that isn't done yet. */
function nextMarker(text: string): string {
  const { marker, box } = readLineStart(text);
  const number = Number.parseInt(marker, 10);
  const next = Number.isNaN(number) ? marker || "-" : `${number + 1}${marker.at(-1)}`;
  return `${next} ${box ? "[ ] " : ""}`;
}

function isPlainLine(text: string): boolean {
  const { quote, marker, level } = readLineStart(text);
  return quote === "" && marker === "" && level === 0 && !/^\s*(?:`{3}|~{3}|\|)/.test(text);
}

function isBlank(text: string): boolean {
  return text.trim() === "";
}

/** Moves the selected lines a level deeper: headings with all below them, items with theirs. */
export const indentSelection: Command = (view) => {
  // Where nothing can be written, Tab goes to the next control.
  if (view.state.readOnly) return false;
  if (shiftHeadingLevels(view, 1)) return true;
  const { state } = view;
  const { doc, selection } = state;
  const first = doc.lineAt(selection.main.from);
  const last = doc.lineAt(selection.main.to);
  const { selected, nested } = collectIndentedLines(state, first.number, last.number);
  const mayJoinList =
    state.facet(listAwareIndentation) &&
    !getStructureIndex(state).fenced[first.number - 1] &&
    isPlainLine(first.text) &&
    indentWidth(first.text) === 0;
  // Four blanks before a paragraph would make code of it, so it becomes an item also where no list is near.
  const joinsList = mayJoinList ? (listIndentContext(state, first.number) ?? { indent: 0, marker: "- " }) : null;
  const changes = joinsList
    ? joinList(joinsList, first, last, linesOf(state, selected, nested))
    : linesOf(state, selected, nested).map(({ from }) => ({ from, insert: INDENT }));
  return changeIndentation(view, changes);
};

function joinList({ indent, marker }: ListIndentContext, first: Line, last: Line, lines: readonly Line[]) {
  const blanks = " ".repeat(indent);
  if (first.length === 0 && first.number === last.number) return [{ from: first.from, insert: blanks + marker }];
  return lines.flatMap(({ from, text }): ChangeSpec[] => {
    if (isBlank(text)) return [];
    const leading = /^[ \t]*/.exec(text)![0].length;
    const isPlain = isPlainLine(text);
    if (isPlain && leading === 0) return [{ from, insert: blanks + marker }];
    const deeper = blanks === "" ? [] : [{ from, insert: blanks }];
    return isPlain ? [...deeper, { from: from + leading, insert: "- " }] : deeper;
  });
}

/** Takes the selected lines back by a level. */
export const outdentSelection: Command = (view) => {
  if (view.state.readOnly) return false;
  if (shiftHeadingLevels(view, -1)) return true;
  const { state } = view;
  const { from, to } = state.selection.main;
  const { selected, nested } = collectIndentedLines(state, state.doc.lineAt(from).number, state.doc.lineAt(to).number, {
    requireIndent: true,
  });
  const changes = linesOf(state, selected, nested).flatMap((line) => {
    const width = /^(?: {1,4}|\t)/.exec(line.text)?.[0].length ?? 0;
    return width > 0 ? [{ from: line.from, to: line.from + width }] : [];
  });
  return changes.length > 0 ? changeIndentation(view, changes) : true;
};

function linesOf({ doc }: EditorState, selected: ReadonlySet<number>, nested: ReadonlySet<number>): Line[] {
  return [...selected, ...nested].sort((a, b) => a - b).map((number) => doc.line(number));
}

function changeIndentation(view: EditorView, specs: ChangeSpec): true {
  const { state } = view;
  const indented = state.changes(specs);
  const first = state.doc.lineAt(state.selection.main.from).number;
  const isCode = getStructureIndex(state).fenced[first - 1] === 1;
  const changes = isCode
    ? indented
    : indented.compose(renumberAfterIndent(state.doc, indented.apply(state.doc), first));
  const { ranges, mainIndex } = state.selection;
  const moved = ranges.map(({ anchor, head }) =>
    EditorSelection.range(changes.mapPos(anchor, 1), changes.mapPos(head, 1)),
  );
  view.dispatch({ changes, selection: EditorSelection.create(moved, mainIndex), userEvent: "input.indent" });
  return true;
}
