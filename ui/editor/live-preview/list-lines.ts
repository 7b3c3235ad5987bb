import type { EditorState } from "@codemirror/state";
import { Decoration, type DecorationSet, type EditorView, WidgetType } from "@codemirror/view";
import { buildElement } from "../../kit/build-element";
import { plainBlockText } from "../kit/block-links/link-text";
import { caretPosition } from "../kit/caret";
import { tickLinkedTask } from "../kit/preview/task-links";
import { editorVault } from "../kit/state-values";
import type { LineRecord } from "../kit/structure/fenced-lines";
import { foldedRangeStartsAt, hasDeeperLines } from "../kit/structure/list-lines";
import { type TextInView, visibleLines } from "../kit/visible-lines";
import { addStepWhereWritten } from "../note-editor/shared-text";
import { createCalloutTracker, lineText } from "./callout-lines";
import { DecorationList } from "./decoration-list";
import { linkedTaskOfWords } from "./linked-task-lines";
import { listLineIndent } from "./list-indent";

/** In em, the blank behind the marker included. */
const TASK_MARKER_WIDTH = 1.6;
const BULLET_MARKER_WIDTH = 1.15;
const DIGIT_WIDTH = 0.6;

const TASK = /^(\s*)- \[([ xX])\]/;
const BULLET = /^(\s*)- /;
const NUMBER = /^(\s*)(\d{1,9}[.)]) /;
/** The first that fits counts: a task begins as a bullet does. */
const MARKERS = [
  [TASK, drawTask],
  [BULLET, drawBullet],
  [NUMBER, drawNumber],
] as const;
const listNumber = Decoration.mark({ class: "cm-list-number" });
const completedText = Decoration.mark({ class: "cm-task-completed" });

interface MarkedLine {
  readonly line: LineRecord;
  /** Past the signs of the callout around the line. */
  readonly start: number;
  readonly match: RegExpExecArray;
}

/** Draws the markers of the tasks, bullets and numbers in view, also behind the signs of a callout. */
export function buildListDecorations(view: TextInView): DecorationSet {
  const { state } = view;
  const list = new DecorationList();
  const tracker = createCalloutTracker(state);
  let previous = Number.NaN;
  for (const line of visibleLines(view)) {
    if (line.number !== previous + 1) tracker.seed(line.number);
    previous = line.number;
    const text = lineText(state, line.number);
    const quoted = tracker.update(text);
    const prefix = quoted?.type ? quoted.quote.prefixEnd : 0;
    for (const [pattern, draw] of MARKERS) {
      const match = pattern.exec(text.slice(prefix));
      if (!match) continue;
      draw(state, list, { line, start: line.from + prefix, match });
      break;
    }
  }
  return list.finish();
}

/** The caret among the blanks or the signs of a marker is there to change them. Before and behind them it isn't. */
function isMarkerEdited(state: EditorState, line: LineRecord, marker: number, textStart: number): boolean {
  const caret = caretPosition(state);
  return (caret > line.from && caret < marker) || (caret > marker && caret < textStart);
}

export class TaskCheckboxWidget extends WidgetType {
  constructor(
    readonly checked: boolean,
    /** What is to be done, as it is written. */
    readonly words: string,
    /** The task note that the line stands for, if it does. */
    readonly noteId = "",
  ) {
    super();
  }

  override eq(other: TaskCheckboxWidget): boolean {
    return this.checked === other.checked && this.words === other.words && this.noteId === other.noteId;
  }

  override updateDOM(box: HTMLElement, _view: EditorView, from: this): boolean {
    if (from.checked !== this.checked || from.noteId !== this.noteId) return false;
    box.setAttribute("aria-label", this.name());
    return true;
  }

  private name(): string {
    return plainBlockText(this.words) || "Task";
  }

  override toDOM(view: EditorView): HTMLElement {
    const { checked, noteId } = this;
    const box = buildElement("span", {
      class: `cm-task-checkbox${checked ? " cm-task-checkbox-checked" : ""}${noteId ? " cm-task-checkbox-linked" : ""}`,
      role: "checkbox",
      "aria-checked": String(checked),
      "aria-label": this.name(),
      onMousedown: (event) => {
        // The other buttons have a menu, and what is selected.
        if (event.button !== 0) return;
        event.preventDefault();
        const { doc } = view.state;
        if (noteId) void tickLinkedTask(noteId, !checked, view.state.facet(editorVault));
        else toggleTaskAt(view, view.posAtDOM(box), checked);
        // The key for undo must reach this note. Whoever writes elsewhere goes on there.
        const isWriting = document.activeElement?.closest("input, textarea, [contenteditable=true]");
        if (!isWriting && !view.state.readOnly) view.focus();
        if (isWriting && view.state.doc !== doc) addStepWhereWritten(view);
      },
    });
    return box;
  }

  override ignoreEvent(): boolean {
    return false;
  }
}

/** Ticks or unticks the task of a line. A line that is no task any more stays as it is. */
function toggleTaskAt(view: EditorView, position: number, checked: boolean): void {
  const { state } = view;
  const line = state.doc.lineAt(position);
  const tracker = createCalloutTracker(state);
  tracker.seed(line.number);
  const text = lineText(state, line.number);
  const quoted = tracker.update(text);
  const prefix = quoted?.type ? quoted.quote.prefixEnd : 0;
  const match = TASK.exec(text.slice(prefix));
  if (!match) return;
  const from = line.from + prefix + match[1]!.length + 3;
  view.dispatch({ changes: { from, to: from + 1, insert: checked ? " " : "x" }, userEvent: "input.task.toggle" });
}

function drawTask(state: EditorState, list: DecorationList, { line, start, match }: MarkedLine): void {
  const indent = match[1]!.length;
  const end = start + match[0].length;
  // A line through the blank behind the box would look like part of the box.
  const textFrom = end + /^\s*/.exec(line.text.slice(end - line.from))![0].length;
  const words = line.text.slice(textFrom - line.from);
  const linked = linkedTaskOfWords(state, words);
  const checked = linked ? linked.complete : match[2] !== " ";
  if (checked && !linked && textFrom < line.to) list.add(textFrom, line.to, completedText);
  if (isMarkerEdited(state, line, start + indent, end)) return;
  listLineIndent(list, line, indent, TASK_MARKER_WIDTH, start);
  const widget = new TaskCheckboxWidget(checked, words, linked?.noteId);
  list.add(start + indent, end, Decoration.replace({ widget }));
}

export class BulletWidget extends WidgetType {
  constructor(
    readonly hasChildren: boolean,
    readonly folded: boolean,
  ) {
    super();
  }

  override eq(other: BulletWidget): boolean {
    return this.hasChildren === other.hasChildren && this.folded === other.folded;
  }

  override toDOM(): HTMLElement {
    const { hasChildren, folded } = this;
    const title = folded ? "Collapsed list item with children" : "List item with children";
    return buildElement("span", {
      class: `cm-bullet${hasChildren ? " cm-bullet-has-children" : ""}${folded ? " cm-bullet-collapsed" : ""}`,
      title: hasChildren && title,
    });
  }

  override ignoreEvent(): boolean {
    return true;
  }
}

function drawBullet(state: EditorState, list: DecorationList, { line, start, match }: MarkedLine): void {
  const indent = match[1]!.length;
  const dash = start + indent;
  if (isMarkerEdited(state, line, dash, dash + 1)) return;
  const hasChildren = hasDeeperLines(state, line);
  const widget = new BulletWidget(hasChildren, hasChildren && foldedRangeStartsAt(state, line.to));
  listLineIndent(list, line, indent, BULLET_MARKER_WIDTH, start);
  list.add(dash, dash + 1, Decoration.replace({ widget }));
}

/** Numbers stay the text they are. What follows them stands below itself where it wraps, as in other items. */
function drawNumber(state: EditorState, list: DecorationList, { line, start, match }: MarkedLine): void {
  const [, indentation, marker] = match as unknown as [string, string, string];
  const from = start + indentation.length;
  if (isMarkerEdited(state, line, from, from)) return;
  listLineIndent(list, line, indentation.length, BULLET_MARKER_WIDTH + (marker.length - 2) * DIGIT_WIDTH, start);
  list.add(from, from + marker.length, listNumber);
}
