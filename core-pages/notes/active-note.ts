import { isCaretAtStart } from "../../ui/editor/kit/caret";
import { slashCommandsFor } from "../../ui/editor/note-editor/slash-commands";
import { isSlashCommandOffered } from "../../ui/editor/note-editor/slash-menu/slash-actions";
import type { EditorPane } from "../../ui/editor/pane/contracts";
import type { FloatingPaneHandle } from "../../ui/records/workspace/page-context";
import type { ActiveNoteTarget } from "../../ui/shell/active-note-target";

type TargetHolder = { __quimbelActiveNoteTarget?: ActiveNoteTarget };

/** The notes that are open, the one that the person worked in last at the end. */
const open: { readonly target: ActiveNoteTarget; readonly root: HTMLElement }[] = [];

/** Names a note as the active one, now and whenever the person returns to it. The answer ends that. */
export function publishActiveNote(
  noteId: string,
  {
    pane,
    receive,
    floatingPane,
  }: Pick<ActiveNoteTarget, "receive"> & {
    readonly pane: EditorPane;
    readonly floatingPane?: FloatingPaneHandle | undefined;
  },
): () => void {
  const holder = globalThis as TargetHolder;
  const root = pane.getPaneEl();
  const listening = new AbortController();
  const { signal } = listening;
  let isCaretPlaced = false;
  /** Where nobody has put the caret anywhere yet, what is added belongs below what is there. */
  const editorAtCaret = () => {
    const editor = pane.getEditor();
    const view = editor?.getView();
    if (view && !isCaretPlaced && isCaretAtStart(view.state)) {
      view.dispatch({ selection: { anchor: view.state.doc.length } });
    }
    return editor;
  };
  const target: ActiveNoteTarget = {
    noteId,
    insert: (text) => editorAtCaret()?.insertAtCursor(text) ?? false,
    gapBeforeParagraph() {
      const state = editorAtCaret()?.getView().state;
      if (!state) return "";
      const { head } = state.selection.main;
      const line = state.doc.lineAt(head);
      if (state.sliceDoc(line.from, head).trim() !== "") return "\n\n";
      return line.number > 1 && state.doc.line(line.number - 1).text.trim() !== "" ? "\n" : "";
    },
    slashCommands() {
      const view = pane.getEditor()?.getView();
      if (!view || view.state.readOnly) return [];
      return slashCommandsFor(view).filter((command) => isSlashCommandOffered(view, command));
    },
    runSlashCommand: (command) => pane.getEditor()?.runSlashCommand(command) ?? false,
    isAlive: () => !signal.aborted && pane.getEditor() !== null,
    ownsEventTarget: (node) => node instanceof Node && root.contains(node),
    hasViews: !floatingPane?.isPreview,
    ...(receive && { receive }),
    ...(floatingPane && { holdOpen: () => floatingPane.holdOpen() }),
  };
  const entry = { target, root };
  const withdraw = () => {
    const at = open.indexOf(entry);
    if (at >= 0) open.splice(at, 1);
  };
  const publish = () => {
    withdraw();
    open.push(entry);
    holder.__quimbelActiveNoteTarget = target;
  };
  publish();
  for (const type of ["mousedown", "focusin"]) root.addEventListener(type, publish, { capture: true, signal });
  const placeCaret = (event: Event) => {
    const { target: node } = event;
    // A key of the window's, such as that which splits a pane, is none for the text.
    const isForText = !(event instanceof KeyboardEvent) || !(event.ctrlKey || event.metaKey || event.altKey);
    isCaretPlaced ||= isForText && node instanceof Element && node.closest(".cm-content") !== null;
  };
  for (const type of ["mousedown", "keydown"]) root.addEventListener(type, placeCaret, { capture: true, signal });
  return () => {
    listening.abort();
    withdraw();
    if (holder.__quimbelActiveNoteTarget !== target) return;
    // Where a file opens in place of a note, the one beside it is the last again.
    const before = open.findLast((other) => other.target.isAlive?.() && other.root.checkVisibility())?.target;
    if (before) holder.__quimbelActiveNoteTarget = before;
    else delete holder.__quimbelActiveNoteTarget;
  };
}
