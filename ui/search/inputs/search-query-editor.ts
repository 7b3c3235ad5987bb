/*
 * Builds a CodeMirror editor that holds a query in one line and wraps it in a control shaped like
 * a text input. A transaction filter flattens changes that would bring in line breaks, and an
 * update listener then refreshes the placeholder and tells the input listeners. Those listeners
 * sit in a set beside the DOM, so changes by typing and by code reach them in the same way.
 */
import { defaultKeymap, history, historyKeymap } from "@codemirror/commands";
import { EditorSelection, EditorState } from "@codemirror/state";
import { EditorView } from "@codemirror/view";
import { textKeymap } from "../../kit/text-keymap";
import { showReferenceTitles } from "./reference-tokens";
import type { QueryInput, QueryVault } from "./search-query-autocomplete";
import "./search-query-editor.css";

/** Keys that the page around the query has a use for. */
const LEFT_TO_THE_PAGE = new Set(["Enter", "Mod-Enter"]);

/** The editor as code sees it that was written for a text input. */
export interface QueryEditorControl extends QueryInput {
  readonly selectionEnd: number;
  select(): void;
  containsTarget(target: EventTarget | null): boolean;
}

export interface SearchQueryEditor {
  readonly el: HTMLElement;
  readonly control: QueryEditorControl;
  destroy(): void;
}

/** A query in one line. References to notes show their titles. */
export function createSearchQueryEditor({
  vault,
  value,
  placeholder,
}: {
  readonly vault: QueryVault;
  readonly value?: unknown;
  readonly placeholder?: string;
}): SearchQueryEditor {
  const inputListeners = new Set<(event: Event) => void>();
  const tell = (event: Event) => {
    // Goes through a copy, so a listener that adds or removes others doesn't disturb the round.
    for (const listener of [...inputListeners]) listener(event);
  };
  // Flattened by hand, because the transaction filter sees transactions and not the initial text.
  const doc = singleLine(value);
  const view = new EditorView({
    state: EditorState.create({
      doc,
      selection: { anchor: doc.length },
      extensions: [
        showReferenceTitles(vault),
        // A pasted text of several lines becomes one.
        EditorState.transactionFilter.of((transaction) => {
          if (!transaction.docChanged || transaction.newDoc.lines === 1) return transaction;
          // The whole text is replaced, since the positions of the original change don't fit the
          // flattened one. The caret is cut to the new length: "a", a line break, two blanks and
          // "b" are 5 long and become "a b", so a caret at 5 moves to 3.
          const insert = singleLine(transaction.newDoc.toString());
          const caret = Math.min(transaction.newSelection.main.head, insert.length);
          const changes = { from: 0, to: transaction.startState.doc.length, insert };
          return { changes, selection: { anchor: caret }, scrollIntoView: true };
        }),
        history(),
        textKeymap([...historyKeymap, ...defaultKeymap.filter(({ key }) => !LEFT_TO_THE_PAGE.has(key ?? ""))]),
        EditorView.lineWrapping,
        EditorView.editorAttributes.of({ class: "search-query-editor" }),
        EditorView.contentAttributes.of({
          "aria-label": "Search query",
          "aria-multiline": "false",
          spellcheck: "false",
        }),
        EditorView.updateListener.of(({ transactions }) => {
          for (const { docChanged } of transactions) {
            if (!docChanged) continue;
            // Defined only after the view is built, which works because this listener runs on
            // updates and not during creation.
            showPlaceholder();
            tell(new Event("input", { bubbles: true }));
          }
        }),
      ],
    }),
  });
  const content = view.contentDOM;
  const showPlaceholder = () => content.toggleAttribute("data-empty", view.state.doc.length === 0);
  if (placeholder) content.dataset["placeholder"] = placeholder;
  showPlaceholder();

  // Keeps a position inside the text, as CodeMirror throws on a selection outside it. With 5
  // characters, 9 becomes 5 and -1 becomes 0.
  const at = (position: number) => Math.max(0, Math.min(position, view.state.doc.length));
  const control: QueryEditorControl = {
    get value() {
      return view.state.doc.toString();
    },
    set value(next) {
      // Flattened before dispatching, so that the cursor position matches the text that really
      // goes in. The dispatch also tells the input listeners, so setting a value counts as input.
      const insert = singleLine(next);
      view.dispatch({
        changes: { from: 0, to: view.state.doc.length, insert },
        selection: EditorSelection.cursor(insert.length),
      });
    },
    get selectionStart() {
      // The head is the end of the selection that moves, which the suggestions take as the caret.
      return view.state.selection.main.head;
    },
    get selectionEnd() {
      return view.state.selection.main.anchor;
    },
    get parentElement() {
      return view.dom.parentElement;
    },
    setSelectionRange: (start, end = start) =>
      view.dispatch({ selection: { anchor: at(start), head: at(end) }, scrollIntoView: true }),
    focus: () => view.focus(),
    select() {
      view.dispatch({ selection: { anchor: 0, head: view.state.doc.length } });
      view.focus();
    },
    containsTarget: (target) => target instanceof Node && view.dom.contains(target),
    addEventListener(type, listener) {
      // Input listeners stay off the content element, or they would hear the browser's own input
      // events besides those sent by the update listener.
      if (type === "input") inputListeners.add(listener);
      else content.addEventListener(type, listener);
    },
    removeEventListener(type, listener) {
      if (type === "input") inputListeners.delete(listener);
      else content.removeEventListener(type, listener);
    },
    dispatchEvent(event) {
      if (event.type !== "input") return content.dispatchEvent(event);
      tell(event);
      return true;
    },
    setAttribute: (name, text) => content.setAttribute(name, text),
    removeAttribute: (name) => content.removeAttribute(name),
  };
  // Lets code that only holds the element read and write the query as it would with a text input.
  Object.defineProperty(view.dom, "value", {
    get: () => control.value,
    set: (next: string) => {
      control.value = next;
    },
  });
  return {
    el: view.dom,
    control,
    destroy() {
      inputListeners.clear();
      view.destroy();
    },
  };
}

/**
 * Turns each run of blanks that contains a line break into one blank and leaves other blanks
 * alone: "a   b" stays as it is. Null and undefined give an empty text. The lookbehind lets a
 * match begin only at the start of a run, so a long run of blanks isn't tried again from each
 * position.
 */
function singleLine(value: unknown): string {
  return String(value ?? "").replace(/(?<!\s)\s*[\r\n]+\s*/g, " ");
}
