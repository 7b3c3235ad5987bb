import { type ChangeSet, type Extension, Prec, type Text, Transaction } from "@codemirror/state";
import { type Command, EditorView, keymap, ViewPlugin } from "@codemirror/view";
import { yCollab, ySyncAnnotation, yUndoManagerKeymap } from "y-codemirror.next";
import { type Text as SharedText, UndoManager } from "yjs";

/** What is typed within this time is one step of undo. */
const UNDO_STEP_MS = 500;

/** Who types without a pause still wants back a few words at a time, not the whole paragraph. */
const UNDO_STEP_LENGTH = 40;

/** Edits a shared text directly. Undo takes back what was done here and leaves other people's text alone. */
export function editSharedText(text: SharedText): Extension {
  const undoManager = new UndoManager(text, { captureTimeout: UNDO_STEP_MS });
  return [
    // Offsets are those of the shared text, so a carriage return in it stays a character.
    EditorView.clipboardInputFilter.of((pasted) => pasted.replace(/\r\n?/g, "\n")),
    separateUndoSteps(undoManager),
    Prec.high(
      EditorView.domEventHandlers({
        beforeinput: (event, view) =>
          view.state.readOnly && (event.inputType === "historyUndo" || event.inputType === "historyRedo"),
      }),
    ),
    yCollab(text, null, { undoManager }),
    keymap.of(
      yUndoManagerKeymap.map((binding) => ({ ...binding, run: binding.run && unlessReadOnly(binding.run as Command) })),
    ),
  ];
}

/** Typing joins one step, deleting another; each command is a step of its own. */
function separateUndoSteps(undoManager: UndoManager): Extension {
  let lastKind: string | null = null;
  let length = 0;
  // Stands before the plugin that writes to the shared text, so that a step ends before the next change.
  return ViewPlugin.define(() => ({
    update({ changes, docChanged, state, transactions }) {
      if (!docChanged || transactions.some((transaction) => transaction.annotation(ySyncAnnotation))) return;
      const event = transactions.find((transaction) => transaction.docChanged)?.annotation(Transaction.userEvent);
      const kind = event && JOINED_EVENTS.find((joined) => event === joined || event.startsWith(`${joined}.`));
      length += 1;
      if (!kind || kind !== lastKind || (length > UNDO_STEP_LENGTH && beginsWord(changes, state.doc))) {
        undoManager.stopCapturing();
        length = 0;
      }
      lastKind = kind ?? null;
    },
    destroy: () => undoManager.destroy(),
  }));
}

function beginsWord(changes: ChangeSet, doc: Text): boolean {
  let begins = false;
  changes.iterChanges((from, to, start, _end, { length }) => {
    begins = from === to && length > 0 && /^[\s。、，]\S/u.test(doc.sliceString(start - 1, start + 1));
  });
  return begins;
}

const JOINED_EVENTS = ["input.type", "delete.backward", "delete.forward"];

function unlessReadOnly(command: Command): Command {
  return (view) => view.state.readOnly || command(view);
}
