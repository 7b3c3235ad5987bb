import { EditorState, type Extension, Prec } from "@codemirror/state";
import { EditorView, type KeyBinding, keymap } from "@codemirror/view";
import { inlineEditorExtensions } from "../../kit/nested-editors";
import {
  editorLinkPolicy,
  editorNoteContext,
  editorPropertyPort,
  editorSourceNoteId,
  editorVault,
} from "../../kit/state-values";
import { type AddLater, cellFiles } from "./cell-files";

export interface CellEditorOptions {
  /** The editor of the note. */
  readonly around: EditorView;
  readonly parent: HTMLElement;
  readonly text: string;
  readonly label: string;
  readonly keys: readonly KeyBinding[];
  readonly onBlur: () => void;
  readonly onChange: () => void;
  readonly onLateFiles: AddLater;
  /** Where the pointer was pressed. Without it the caret goes behind the text. */
  readonly point?: { readonly x: number; readonly y: number };
}

/** A key that is held down since before the cell was there has deleted the text around it, and stops at the cell. */
function ignoreHeldDeletion(): Extension {
  let isHeld = true;
  return Prec.highest(
    keymap.of([
      {
        any: (_, { key, repeat }) => {
          isHeld &&= repeat;
          return isHeld && (key === "Backspace" || key === "Delete");
        },
      },
    ]),
  );
}

/** Opens one cell's text for editing: a single line, with the links, tags and formats of the note's own text. */
export function openCellEditor(options: CellEditorOptions): EditorView {
  const { state } = options.around;
  const linkPolicy = state.facet(editorLinkPolicy);
  const view = new EditorView({
    parent: options.parent,
    state: EditorState.create({
      doc: options.text,
      selection: { anchor: options.text.length },
      extensions: [
        ignoreHeldDeletion(),
        inlineEditorExtensions({ vault: state.facet(editorVault), linkPolicy, keys: keymap.of(options.keys) }),
        editorLinkPolicy.of(linkPolicy),
        editorSourceNoteId.of(state.facet(editorSourceNoteId)),
        editorNoteContext.of(state.facet(editorNoteContext)),
        editorPropertyPort.of(state.facet(editorPropertyPort)),
        EditorView.contentAttributes.of({ "aria-label": options.label, spellcheck: "true" }),
        EditorView.clipboardInputFilter.of((text) => text.trim().replace(/(?<!\s)\s*\n\s*/g, " ")),
        // A cell has one line, whatever a key or a command tries.
        EditorState.transactionFilter.of((transaction) => (transaction.newDoc.lines > 1 ? [] : transaction)),
        EditorView.domEventHandlers({ blur: options.onBlur }),
        cellFiles(options.onLateFiles),
        EditorView.updateListener.of(({ docChanged }) => docChanged && options.onChange()),
      ],
    }),
  });
  const position = options.point && view.posAtCoords(options.point);
  if (position != null) view.dispatch({ selection: { anchor: position } });
  view.focus();
  return view;
}

/** Whether the caret stands in the first or last row of a text that is wrapped. */
export function isAtEdge(view: EditorView, forward: boolean): boolean {
  const { main } = view.state.selection;
  const next = view.moveVertically(main, forward);
  const here = view.coordsAtPos(main.head)?.top;
  return next.head === main.head || view.coordsAtPos(next.head)?.top === here;
}
