import { ChangeSet, type ChangeSpec, EditorSelection, Facet, type Line, type Text } from "@codemirror/state";
import type { Command, EditorView } from "@codemirror/view";
import { readLineStart } from "../../../note/text/line-start";
import { indentWidth, LIST_LEVEL_WIDTH, parseListLine } from "../structure/list-lines";
import { shiftHeadingLevels } from "./heading-levels";
import { lastTouchedLine } from "./lines";
import { childIndentation, indentationOf, isBlank, shiftIndentation } from "./list-depth";
import { renumberAfterIndent } from "./ordered-lists";
import { type QuotedText, quotedTextAt } from "./quoted-text";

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
  text: Text,
  first: number,
  last: number,
  { requireIndent = false } = {},
): IndentedLines {
  const selected = new Set<number>();
  for (let number = first; number <= last; number += 1) selected.add(number);
  const nested = new Set<number>();
  // A line ends what belongs to all lines that are at least as deep, so one pass finds what is below any of them.
  let shallowest = Number.POSITIVE_INFINITY;
  const lines = text.iterLines(first);
  for (let number = first; number <= text.lines; number += 1) {
    const line = lines.next().value;
    const isSelected = selected.has(number);
    if (!isSelected && shallowest === Number.POSITIVE_INFINITY) break;
    if (isBlank(line)) continue;
    const width = indentWidth(line);
    if (width <= shallowest) shallowest = Number.POSITIVE_INFINITY;
    else if (!isSelected) nested.add(number);
    const isParent = isSelected && !/^#{1,6}[ \t]/.test(line) && !(requireIndent && width === 0);
    if (isParent) shallowest = Math.min(shallowest, width);
  }
  return { selected, nested };
}

/** How a plain line becomes part of the list above it. */
export interface ListIndentContext {
  /** The blanks before the marker. */
  readonly indent: string;
  /** With the blank behind it. */
  readonly marker: string;
}

const NEW_LIST: ListIndentContext = { indent: "", marker: "- " };

export function listIndentContext(text: Text, lineNumber: number): ListIndentContext {
  /** Nearest first. */
  const items: { readonly line: Line; readonly width: number }[] = [];
  let stop: Line | null = null;
  for (let number = lineNumber - 1; number >= 1 && !stop; number -= 1) {
    const line = text.line(number);
    const width = indentWidth(line.text);
    if (parseListLine(line.text)) items.push({ line, width });
    else if (width === 0 && !isBlank(line.text)) stop = line;
  }
  const start = items.at(-1);
  if (!start) return NEW_LIST;
  const shallowest = Math.min(...items.map(({ width }) => width));
  const at = items.findIndex(({ width }) => width === shallowest);
  const top = items[at]!.line;
  if (stop && isPlainLine(stop.text) && start.line.number === stop.number + 1) return besideItem(top);
  const between = items.slice(0, at);
  if (between.length === 0) return { indent: childIndentation(text, top), marker: "- " };
  const indent = Math.min(...between.map(({ width }) => width));
  return besideItem(between.find(({ width }) => width === indent)!.line);
}

/** As the item that follows another: the next number, and a task that isn't done yet. */
function besideItem({ text }: Line): ListIndentContext {
  const { marker, box } = readLineStart(text);
  const number = Number.parseInt(marker, 10);
  const next = Number.isNaN(number) ? marker || "-" : `${number + 1}${marker.at(-1)}`;
  return { indent: indentationOf(text), marker: `${next} ${box ? "[ ] " : ""}` };
}

/** Further right, these would no longer bound their code. */
const FENCE = /^\s*(?:`{3}|~{3}|\${2})/;

function isPlainLine(text: string): boolean {
  const { quote, marker, level } = readLineStart(text);
  return quote === "" && marker === "" && level === 0 && !FENCE.test(text) && !/^\s*\|/.test(text);
}

/** Moves the selected lines a level deeper: headings with all below them, items with theirs. */
export const indentSelection: Command = (view) => {
  // Where nothing can be written, Tab goes to the next control.
  if (view.state.readOnly) return false;
  return shiftHeadingLevels(view, 1) || changeIndentation(view, deeperLines);
};

/** Takes the selected lines back by a level. */
export const outdentSelection: Command = (view) => {
  if (view.state.readOnly) return false;
  return shiftHeadingLevels(view, -1) || changeIndentation(view, higherLines);
};

/** The selected lines, by their numbers in the text of their quote. */
interface SelectedLines extends QuotedText {
  readonly first: number;
  readonly last: number;
  /** What decides about all of them: the first with words, or the item that those belong to. */
  readonly lead: Line;
  readonly growsLists: boolean;
}

function deeperLines(selected: SelectedLines): readonly ChangeSpec[] {
  const { text, fenced, first, last, lead, growsLists } = selected;
  const lines = linesOf(text, collectIndentedLines(text, Math.min(lead.number, first), last));
  const isPlain = isPlainLine(lead.text);
  const place = indentationOf(lead.text) === "" ? listIndentContext(text, lead.number) : NEW_LIST;
  if (growsLists && isBlank(lead.text) && first === last && !fenced[lead.number - 1]) {
    return [{ from: lead.to, insert: place.indent + place.marker }];
  }
  const isCode = isPlain && (!growsLists || indentWidth(lead.text) >= LIST_LEVEL_WIDTH);
  if (isCode || fenced[lead.number - 1]) {
    return lines.flatMap((line) => (FENCE.test(line.text) ? [] : [{ from: line.from, insert: INDENT }]));
  }
  // Four blanks before a paragraph would make code of it, so it becomes an item also where no list is near.
  if (isPlain) return joinList(place, lines);
  const above = itemAbove(selected, lead, indentWidth(lead.text));
  // Right below its parent it is as deep as it can be. Further right it would be text or code to other programs.
  if (!above || indentWidth(lead.text) > indentWidth(above.text) + readLineStart(above.text).marker.length) return [];
  const indentation = childIndentation(text, above);
  return shiftLines(lines, indentWidth(indentation) - indentWidth(lead.text), indentation.includes("\t"));
}

function joinList({ indent, marker }: ListIndentContext, lines: readonly Line[]): ChangeSpec[] {
  return lines.flatMap(({ from, text }): ChangeSpec[] => {
    if (isBlank(text)) return [];
    const leading = indentationOf(text).length;
    const isPlain = isPlainLine(text);
    if (isPlain && leading === 0) return [{ from, insert: indent + marker }];
    const deeper = indent === "" ? [] : [{ from, insert: indent }];
    return isPlain ? [...deeper, { from: from + leading, insert: "- " }] : deeper;
  });
}

function higherLines(selected: SelectedLines): readonly ChangeSpec[] {
  const { text, fenced, first, last, lead } = selected;
  const lines = linesOf(text, collectIndentedLines(text, Math.min(lead.number, first), last, { requireIndent: true }));
  const item = fenced[lead.number - 1] ? undefined : lines.find((line) => indentWidth(line.text) > 0);
  const parent = item && parseListLine(item.text) && itemAbove(selected, item, indentWidth(item.text) - 1);
  if (parent) return shiftLines(lines, indentWidth(parent.text) - indentWidth(item.text));
  return lines.flatMap((line) => {
    const width = /^(?: {1,4}|\t)/.exec(line.text)?.[0].length ?? 0;
    return width > 0 ? [{ from: line.from, to: line.from + width }] : [];
  });
}

/** The nearest item above a line that stands in the same list and is no deeper than `width`. */
function itemAbove({ text, fenced }: QuotedText, { number: start }: Line, width: number): Line | null {
  let mayEndList = false;
  for (let number = start - 1; number >= 1; number -= 1) {
    const line = text.line(number);
    const isOutside = indentWidth(line.text) === 0;
    if (isBlank(line.text)) {
      if (mayEndList) return null;
    } else if (fenced[number - 1] === 1) {
      if (isOutside) return null;
    } else if (parseListLine(line.text)) {
      mayEndList = false;
      if (indentWidth(line.text) <= width) return line;
    } else if (isOutside) {
      // Right below an item, words belong to it.
      if (!isPlainLine(line.text)) return null;
      mayEndList = true;
    }
  }
  return null;
}

function shiftLines(lines: readonly Line[], delta: number, usesTabs?: boolean): ChangeSpec[] {
  return lines.flatMap(({ from, text }) => {
    const [before, after] = [text, shiftIndentation(text, delta, usesTabs)].map(indentationOf) as [string, string];
    const kept = before.startsWith(after) ? after.length : after.startsWith(before) ? before.length : 0;
    return before === after ? [] : [{ from: from + kept, to: from + before.length, insert: after.slice(kept) }];
  });
}

function linesOf(text: Text, { selected, nested }: IndentedLines): Line[] {
  return [...selected, ...nested].sort((a, b) => a - b).map((number) => text.line(number));
}

function changeIndentation(view: EditorView, plan: (lines: SelectedLines) => readonly ChangeSpec[]): true {
  const { state } = view;
  const { main, ranges, mainIndex } = state.selection;
  const firstLine = state.doc.lineAt(main.from).number;
  const quoted = quotedTextAt(state, firstLine);
  const { text, fenced } = quoted;
  const first = firstLine - quoted.firstLine + 1;
  const last = Math.min(lastTouchedLine(state, main).number - quoted.firstLine + 1, text.lines);
  let lead = text.line(first);
  while (isBlank(lead.text) && lead.number < last) lead = text.line(lead.number + 1);
  if (!fenced[lead.number - 1] && !isBlank(lead.text) && isPlainLine(lead.text) && indentWidth(lead.text) > 0) {
    lead = itemAbove(quoted, lead, indentWidth(lead.text) - 1) ?? lead;
  }
  const growsLists = state.facet(listAwareIndentation);
  const specs = plan({ ...quoted, first, last, lead, growsLists });
  const changedText = ChangeSet.of(specs as ChangeSpec[], text.length);
  const numbered = fenced[lead.number - 1]
    ? changedText
    : changedText.compose(renumberAfterIndent(text, changedText.apply(text), lead.number));
  const changes = state.changes(quoted.inDocument(numbered));
  if (changes.empty) return true;
  const moved = ranges.map(({ anchor, head }) =>
    EditorSelection.range(changes.mapPos(anchor, 1), changes.mapPos(head, 1)),
  );
  view.dispatch({ changes, selection: EditorSelection.create(moved, mainIndex), userEvent: "input.indent" });
  return true;
}
