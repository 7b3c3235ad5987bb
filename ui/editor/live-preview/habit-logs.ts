/*
 * Replaces fenced code blocks that hold a habit log with a one-line label. The search goes through
 * the block nodes of the syntax tree, and remembers the label by tree node, so that code which
 * hasn't changed isn't read again. The shared block replacement takes the entries found, draws a
 * widget for them, and shows the source while the caret is inside.
 */
import type { EditorState, Extension } from "@codemirror/state";
import { type EditorView, WidgetType } from "@codemirror/view";
import type { Tree } from "@lezer/common";
import { buildElement } from "../../kit/build-element";
import { HABIT_LOG_INFO } from "../../records/routines/constants";
import { habitLogLabel } from "../../records/routines/habit-log-items";
import { caretPosition, showSourceAt } from "../kit/caret";
import { findBlockNodes } from "./block-nodes";
import { blockReplacements, type Replacement } from "./block-replacements";

interface HabitLogEntry extends Replacement {
  readonly label: string;
}

/** What was read of code that is still the same; null for other code. */
const known = new WeakMap<Tree, string | null>();

function findLogs(state: EditorState): HabitLogEntry[] {
  const found: HabitLogEntry[] = [];
  for (const { tree, name, from, to } of findBlockNodes(state)) {
    if (name !== "FencedCode") continue;
    let label = known.get(tree);
    // Undefined means that this tree was never read, null that it was read and is no habit log.
    // Testing for null here would read other code blocks again on each search.
    if (label === undefined) {
      label = labelOf(state, from, to);
      known.set(tree, label);
    }
    if (label !== null) found.push({ from: state.doc.lineAt(from).from, to, block: true, label });
  }
  return found;
}

function labelOf(state: EditorState, from: number, to: number): string | null {
  const first = state.doc.lineAt(from);
  // The content begins after the line break of the opening fence. In a block with nothing after
  // that line, first.to + 1 would lie beyond the end, so it is held at the end and the content is
  // empty.
  return /^ {0,3}(?:`{3,}|~{3,})(.*)$/.exec(first.text)?.[1]?.trim() === HABIT_LOG_INFO
    ? habitLogLabel(state.sliceDoc(Math.min(first.to + 1, to), to))
    : null;
}

class HabitLogWidget extends WidgetType {
  constructor(
    readonly label: string,
    readonly readOnly: boolean,
  ) {
    super();
  }

  override eq(other: HabitLogWidget): boolean {
    // Whether the text can be edited decides if there is a button, so a change of it must draw the
    // widget anew.
    return this.label === other.label && this.readOnly === other.readOnly;
  }

  override toDOM(view: EditorView): HTMLElement {
    const element = buildElement(
      "div",
      { class: "cm-habit-log", contenteditable: "false" },
      buildElement("span", { text: this.label }),
      !this.readOnly &&
        buildElement("button", {
          type: "button",
          class: "kit-button kit-button--quiet kit-button--small",
          text: "Show as text",
          onClick() {
            const line = view.state.doc.lineAt(view.posAtDOM(element));
            // The end of the opening line lies past the start of the block, so with further lines
            // below it the caret counts as inside.
            showSourceAt(view, line.to);
          },
        }),
    );
    return element;
  }

  override ignoreEvent(): boolean {
    // The editor leaves events in the widget alone, and the button handles its own click.
    return true;
  }
}

/** A habit's check-ins, thousands of lines after some years, take one until somebody wants to read them. */
export const habitLogs: Extension = blockReplacements<HabitLogEntry>({
  find: findLogs,
  isRevealed(state, { from, to }) {
    const caret = caretPosition(state);
    // Both edges are outside: a caret right before or right after the block leaves the label in
    // place.
    return caret > from && caret < to;
  },
  createWidget: (state, { label }) => new HabitLogWidget(label, state.readOnly),
  /** The arrow keys lead past it. */
  enter(view, { from, to }, forward) {
    // For a block from 100 to 900, going forward puts the caret at 901 and going back at 99. At
    // either end of the document it stays on the edge of the block.
    const anchor = forward ? Math.min(to + 1, view.state.doc.length) : Math.max(from - 1, 0);
    view.dispatch({ selection: { anchor }, scrollIntoView: true, userEvent: "select" });
  },
});
