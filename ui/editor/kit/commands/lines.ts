/*
 * Deletes whole lines and ticks tasks for the selection. Deletion works on the main range alone,
 * while ticking gathers the boxes of all ranges, each line once. A box whose line stands for a
 * task note takes its state from that note and is changed through it; other boxes are edited in
 * the text.
 */
import type { EditorState, Line, SelectionRange } from "@codemirror/state";
import type { Command, EditorView } from "@codemirror/view";
import { readLineStart } from "../../../note/text/line-start";
import { linkedTaskOfWords } from "../../live-preview/linked-task-lines";
import { tickLinkedTask } from "../preview/task-links";
import { editorVault } from "../state-values";

/** The last line that a selection touches. One that ends with a line break doesn't touch the line behind it. */
export function lastTouchedLine({ doc }: EditorState, { to, empty }: SelectionRange): Line {
  const line = doc.lineAt(to);
  // In "a\nb", a selection from 0 to 2 ends where "b" starts, so "a" is the last line. Not being
  // empty, it began earlier, so a line above exists.
  return !empty && to === line.from ? doc.line(line.number - 1) : line;
}

/** Deletes every line that the selection touches. */
export function deleteSelectedLines(view: EditorView): void {
  const { main } = view.state.selection;
  deleteLines(view, view.state.doc.lineAt(main.from).from, lastTouchedLine(view.state, main).to);
}

function deleteLines(view: EditorView, lineStart: number, lineEnd: number): void {
  const { doc, readOnly } = view.state;
  if (readOnly) return;
  const hasNext = lineEnd < doc.length;
  // The last line has no break behind it, so the one before it goes, or an empty line would
  // remain. In "a\nb", deleting "b" removes 1 to 3.
  const from = hasNext ? lineStart : Math.max(lineStart - 1, 0);
  const to = hasNext ? lineEnd + 1 : lineEnd;
  const anchor = Math.min(from, doc.length - (to - from));
  view.dispatch({ changes: { from, to }, selection: { anchor }, scrollIntoView: true, userEvent: "delete.line" });
}

/** The box of a task: where its opening bracket stands. */
export interface TaskBox {
  readonly bracketStart: number;
  readonly checked: boolean;
  /** The task note that its line stands for. */
  readonly noteId: string | null;
}

export function taskBoxesInSelection(state: EditorState): TaskBox[] {
  const { doc, selection } = state;
  const boxes: TaskBox[] = [];
  const seen = new Set<number>();
  for (const { from, to } of selection.ranges) {
    const last = doc.lineAt(to).number;
    for (let number = doc.lineAt(from).number; number <= last; number += 1) {
      if (seen.has(number)) continue;
      seen.add(number);
      const line = doc.line(number);
      const { box, textFrom } = readLineStart(line.text);
      const linked = box && linkedTaskOfWords(state, line.text.slice(textFrom));
      const checked = linked ? linked.complete : box?.sign.trim() !== "";
      if (box) boxes.push({ bracketStart: line.from + box.at, checked, noteId: linked?.noteId ?? null });
    }
  }
  return boxes;
}

/** Ticks the selected tasks, or unticks them when all are done. */
export const toggleSelectedTasks: Command = (view) => {
  const boxes = taskBoxesInSelection(view.state);
  if (boxes.length === 0) return false;
  if (view.state.readOnly) return true;
  // One open box is enough to tick them all: of open, done, open, the two open ones change and the
  // done one is left alone.
  const ticks = boxes.some(({ checked }) => !checked);
  const changed = boxes.filter(({ checked }) => checked !== ticks);
  for (const { noteId } of changed) if (noteId) void tickLinkedTask(noteId, ticks, view.state.facet(editorVault));
  // Linked tasks are left out here, as the loop above has handed them to their notes. Only the one
  // character between the brackets is replaced, so the text keeps its length.
  const changes = changed
    .filter(({ noteId }) => noteId === null)
    .map(({ bracketStart }) => ({ from: bracketStart + 1, to: bracketStart + 2, insert: ticks ? "x" : " " }));
  if (changes.length > 0) view.dispatch({ changes, userEvent: "input.task.toggle" });
  return true;
};
