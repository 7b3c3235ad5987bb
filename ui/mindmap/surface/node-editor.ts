/*
 * Runs a small CodeMirror editor for the text of one node, and exports its slash commands and its
 * way of ending an edit for use by other label editors. Typed text goes from the update listener
 * through hearText to onText. Text from outside enters through setText, which raises a flag so
 * that the listener stays quiet and the read-only filter lets it pass. Losing the focus leads
 * through commitLabelOnBlur to onLeave, unless the focus went into a popup of the editor.
 */
import { EditorSelection, EditorState, type Extension, Prec, Transaction } from "@codemirror/state";
import { EditorView } from "@codemirror/view";
import "../../editor/note-editor/create-editor";
import type { SlashCommand, SlashCommandValue } from "../../editor/kit/contracts/slash-commands";
import { linkPreviews, pressesInText } from "../../editor/kit/interactions/interaction-extensions";
import { inlineEditorExtensions } from "../../editor/kit/nested-editors";
import { editorSourceNoteId, slashCommandConfig } from "../../editor/kit/state-values";
import { slashMenu } from "../../editor/note-editor/slash-menu/slash-menu";
import { diffTextToEdits } from "../../note/text/diff-text";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";

/** What an editor opens beside itself. It isn't left while the focus is in one. */
const OWN_POPUPS = ".cm-tooltip, .cm-selection-menu, .kit-popover, .quimbel-color-picker, .kit-menu";

export interface NodeEditorOptions {
  readonly parent: HTMLElement;
  readonly text: string;
  readonly caret?: "start" | "end";
  /** What a screen reader calls it. */
  readonly name: string;
  readonly vault: VaultDataLayer;
  readonly noteId: string;
  readonly multiline?: boolean;
  /** Hears what the person types. */
  readonly onText: (text: string) => void;
  /** True for a key that it has taken. The menus of the text hear each key first. */
  readonly onKey: (event: KeyboardEvent, view: EditorView) => boolean;
  /** The focus has gone elsewhere. */
  readonly onLeave: () => void;
}

/** The small editor in a node of the map. */
export class NodeEditor {
  readonly view: EditorView;
  private isOwnChange = false;
  private isReadOnly = false;

  constructor(private readonly options: NodeEditorOptions) {
    const { parent, text, caret = "end" } = options;
    // The caret at the end takes its offset from a parsed document, because CodeMirror counts a
    // line break as one character: "a\r\nb" has four characters but a document length of three,
    // and a cursor at 4 would lie outside.
    this.view = new EditorView({
      parent,
      state: EditorState.create({
        doc: text,
        selection: EditorSelection.cursor(caret === "end" ? EditorState.create({ doc: text }).doc.length : 0),
        extensions: this.extensions(),
      }),
    });
  }

  get text(): string {
    return this.view.state.doc.toString();
  }

  /** Shows another text, as when the note was changed elsewhere. Nobody hears of it. */
  setText(text: string): void {
    const changes = diffTextToEdits(this.text, text.replace(/\r\n?/g, "\n")).map(({ position, removed, inserted }) => ({
      from: position,
      to: position + removed.length,
      insert: inserted,
    }));
    if (changes.length === 0) return;
    // The flag must fall again even if dispatch throws, or later typing would go unheard and would
    // pass the read-only filter.
    this.isOwnChange = true;
    try {
      this.view.dispatch({
        changes,
        annotations: Transaction.addToHistory.of(false),
      });
    } finally {
      this.isOwnChange = false;
    }
  }

  /**
   * The editor stays focusable and its caret still moves: the filter in extensions reads the flag
   * at each transaction and drops those that change the document, except the ones from setText.
   */
  setReadOnly(readOnly: boolean): void {
    this.isReadOnly = readOnly;
    this.view.contentDOM.setAttribute("aria-readonly", String(readOnly));
  }

  focus(): void {
    this.view.focus();
  }

  destroy(): void {
    this.view.destroy();
  }

  private extensions(): Extension {
    const { name, vault, noteId, multiline = false, onKey } = this.options;
    return [
      inlineEditorExtensions({
        vault,
        hasOwnHistory: true,
        keys: Prec.high(
          EditorView.domEventHandlers({
            keydown: (event, view) => !event.isComposing && !view.composing && onKey(event, view),
          }),
        ),
      }),
      editorSourceNoteId.of(noteId || null),
      labelEditorExtensions(["insert-date"]),
      pressesInText(null),
      linkPreviews(undefined),
      EditorState.transactionFilter.of((transaction) =>
        transaction.docChanged && this.isReadOnly && !this.isOwnChange ? [] : transaction,
      ),
      EditorView.editorAttributes.of({ class: "canvas-mindmap-editor" }),
      EditorView.contentAttributes.of({
        "aria-label": name,
        "aria-multiline": String(multiline),
        spellcheck: "true",
      }),
      EditorView.updateListener.of(({ docChanged }) => {
        if (docChanged && !this.isOwnChange) this.hearText();
      }),
      EditorView.domEventHandlers({
        blur: (_, view) => {
          commitLabelOnBlur(view, () => view.dom.isConnected, this.options.onLeave);
        },
      }),
    ];
  }

  private hearText(): void {
    // A pasted line break becomes a space in a one-line editor: "a\nb" turns into "a b". That
    // correction comes from setText and isn't heard, so onText is told once, with the final text.
    if (!this.options.multiline) this.setText(this.text.replace(/\r?\n/g, " "));
    this.options.onText(this.text);
  }
}

type Handler = (value: SlashCommandValue) => void;

/** The commands that a label offers after a slash. The handlers run those that change the block around it. */
export function labelEditorExtensions(
  commandIds: readonly string[],
  handlers: { readonly onHeading?: Handler; readonly onFormat?: Handler } = {},
): Extension {
  // A numeric value prefers onHeading and falls back to onFormat; other values know onFormat
  // alone. Without a fitting handler the answer is false and the text is left untouched here.
  const apply = (view: EditorView, { value }: SlashCommand, from: number): boolean => {
    if (value === undefined) return false;
    const handler = typeof value === "number" ? (handlers.onHeading ?? handlers.onFormat) : handlers.onFormat;
    if (!handler) return false;
    view.dispatch({ changes: { from, to: view.state.selection.main.head }, userEvent: "delete" });
    handler(value);
    return true;
  };
  return [slashCommandConfig.of({ commandIds, apply }), slashMenu];
}

/** Ends an edit when the focus has left it. Going into one of its menus isn't leaving. */
export function commitLabelOnBlur(view: EditorView, isCurrent: () => boolean, commit: () => void): void {
  const check = () => {
    const focused = document.activeElement;
    if (!isCurrent() || view.dom.contains(focused)) return;
    if (!focused?.closest(OWN_POPUPS)) {
      commit();
      return;
    }
    // The focus is in a popup, so the next focus change or press decides again. Aborting removes
    // both listeners, so one wait leads to one check.
    const waiting = new AbortController();
    const checkAgain = () => {
      waiting.abort();
      setTimeout(check);
    };
    document.addEventListener("focusin", checkAgain, { capture: true, signal: waiting.signal });
    document.addEventListener("pointerdown", checkAgain, { capture: true, signal: waiting.signal });
  };
  // During blur the new element doesn't have the focus yet, so the check waits for a timer. By
  // then the editor may be gone, which isCurrent tells, and nothing is committed.
  setTimeout(check);
}
