/*
 * Editor commands that work on whole lines, however little of them is selected. Both start from
 * touchedLineNumbers, turn the lines into one change set against the old document, dispatch it
 * once and give the focus back to the text.
 */
import type { ChangeSpec, EditorState } from "@codemirror/state";
import type { Command } from "@codemirror/view";
import { readLineStart } from "../../note/text/line-start";
import { listMarkerLineChange } from "../kit/formatting/list-marker";
import { getStructureIndex } from "../kit/structure/structure-index";

/** A selection that ends with a line break doesn't touch the line behind it. */
export function touchedLineNumbers({ doc, selection }: EditorState): number[] {
  // Two ranges can touch the same line, which must be changed once.
  const numbers = new Set<number>();
  for (const { from, to, empty } of selection.ranges) {
    const last = doc.lineAt(to);
    const lastNumber = !empty && to === last.from ? last.number - 1 : last.number;
    for (let number = doc.lineAt(from).number; number <= lastNumber; number += 1) numbers.add(number);
  }
  return [...numbers].sort((a, b) => a - b);
}

/** Makes tasks of the touched lines, or plain lines of them when all are tasks. */
export const toggleTaskLines: Command = (view) => {
  const { state } = view;
  if (state.readOnly) return true;
  const { fenced } = getStructureIndex(state);
  const touched = touchedLineNumbers(state).map((number) => state.doc.line(number));
  const lines = touched.filter(
    ({ number, text }) => !fenced[number - 1] && (touched.length === 1 || text.trim() !== ""),
  );
  // With no lines left this is true as well, but then there are no changes to dispatch.
  const areTasks = lines.every(({ text }) => readLineStart(text).box !== null);
  const changes = lines.flatMap((line): ChangeSpec[] => {
    const { quote, indent, box, itemTo } = readLineStart(line.text);
    if (!areTasks) return box ? [] : [listMarkerLineChange(line, "task")];
    // The cut starts behind quote and indent, so "  - [x] write" becomes "  write".
    return [{ from: line.from + quote.length + indent.length, to: line.from + itemTo }];
  });
  if (changes.length > 0) {
    const set = state.changes(changes);
    // Mapping with 1 puts a caret that stands where a marker is inserted behind that marker.
    view.dispatch({ changes: set, selection: state.selection.map(set, 1), userEvent: "input.task.toggle" });
  }
  view.focus();
  return true;
};

export const deleteTouchedLines: Command = (view) => {
  const { doc, readOnly } = view.state;
  const ranges: { from: number; to: number }[] = [];
  for (const number of touchedLineNumbers(view.state)) {
    const line = doc.line(number);
    const before = ranges.at(-1);
    const to = Math.min(line.to + 1, doc.length);
    // Neighbouring lines join into one range, so moving the last start back by one can't reach
    // into a range before it.
    if (before?.to === line.from) before.to = to;
    else ranges.push({ from: line.from, to });
  }
  const last = ranges.at(-1);
  // Nothing stands behind the last line, so the break before it goes.
  if (last?.to === doc.length && doc.lineAt(doc.length).from >= last.from && last.from > 0) last.from -= 1;
  const [first] = ranges;
  // An empty document gives one range from 0 to 0, which needs no transaction.
  if (!first || readOnly || ranges.every(({ from, to }) => from === to)) return true;
  const set = view.state.changes(ranges);
  view.dispatch({
    changes: set,
    selection: { anchor: Math.min(first.from, set.newLength) },
    userEvent: "delete.line",
  });
  view.focus();
  return true;
};
