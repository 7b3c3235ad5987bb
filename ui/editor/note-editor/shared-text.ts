import {
  type AnnotationType,
  type ChangeSet,
  EditorState,
  type Extension,
  Facet,
  Prec,
  type Text,
  Transaction,
} from "@codemirror/state";
import { EditorView, keymap, ViewPlugin, type ViewUpdate } from "@codemirror/view";
import { YRange, yCollab, ySync, ySyncAnnotation, ySyncFacet } from "y-codemirror.next";
import type { Text as SharedText } from "yjs";
import { followInsertedLines } from "../../note/text/inserted-lines";
import { singleReplacementChange } from "../../note/text/single-replacement";
import { followBroughtBackText } from "../../note-session/brought-back-text";
import { ViewEdit } from "../../vault/live/transaction-origins";
import type { PartUndo } from "../kit/contracts/note-part";
import { programmaticChange } from "../kit/read-only";
import { noteAround } from "../kit/state-values";
import { documentText } from "../kit/structure/document-text";
import { JoinedUndoManager, type StepBeside, type TextAudience } from "./joined-undo";
import { ownLineBesideOthers } from "./own-line";
import { sharedTextSync } from "./shared-text-sync";

/** What is typed within this time is one step of undo. */
const UNDO_STEP_MS = 500;

/** Who types without a pause still wants back a few words at a time, not the whole paragraph. */
const UNDO_STEP_LENGTH = 40;

export interface SharedTextOptions {
  /** Undo goes on where the last editor of this text with this option stopped. */
  readonly continuesUndo?: boolean;
  /** Null where nobody else could ever have the text. */
  readonly audience?: TextAudience | null;
}

/** Edits a shared text directly. Undo takes back what was done here and leaves other people's text alone. */
export function editSharedText(
  text: SharedText,
  { continuesUndo = false, audience = null }: SharedTextOptions = {},
): Extension {
  const { undoManager, isContinued, leave } = beginUndo(text, continuesUndo ? WHOLE : null, audience);
  return [
    // Offsets are those of the shared text, so a carriage return in it stays a character.
    EditorView.clipboardInputFilter.of((pasted) => pasted.replace(/\r\n?/g, "\n")),
    separateUndoSteps(undoManager, { leave, mayWrite: ({ state }) => !state.readOnly, fromText: ySyncAnnotation }),
    isContinued ? showKeptCarets(undoManager) : [],
    undoManagers.of(undoManager),
    ownLineBesideOthers(),
    Prec.high(
      EditorView.domEventHandlers({
        beforeinput: (event, view) =>
          view.state.readOnly && (event.inputType === "historyUndo" || event.inputType === "historyRedo"),
      }),
    ),
    (yCollab(text, null, { undoManager }) as readonly Extension[]).map((part) =>
      part === ySync ? sharedTextSync : part,
    ),
    undoKeys,
  ];
}

/**
 * For an editor that shows a part of a note, and has it written there when it changes: its steps of undo are in the note's
 * text, like those of the note's own editor.
 */
export function undoInPart({ text, origin, part, mayWrite }: PartUndo, audience: TextAudience | null): Extension {
  const { undoManager, leave } = beginUndo(text, part, audience);
  undoManager.addTrackedOrigin(origin);
  const letGo = () => {
    undoManager.removeTrackedOrigin(origin);
    leave();
  };
  const runByMenu = ({ inputType }: InputEvent, view: EditorView) => {
    if (inputType !== "historyUndo" && inputType !== "historyRedo") return false;
    return moveInHistory(view, inputType === "historyUndo" ? "undo" : "redo");
  };
  return [
    separateUndoSteps(undoManager, { leave: letGo, mayWrite, fromText: programmaticChange }),
    undoManagers.of(undoManager),
    showUndone(undoManager),
    Prec.high(EditorView.domEventHandlers({ beforeinput: runByMenu })),
    undoKeys,
  ];
}

/** Undoes or redoes a step of the text that an editor shows, whole or in part. True, as it is what the key is for. */
export function moveInHistory(view: EditorView, direction: "undo" | "redo"): boolean {
  const undoManager = undoManagerOf(view);
  if (undoManager?.canFollow?.()) undoManager[direction]();
  return true;
}

const undo = (view: EditorView) => moveInHistory(view, "undo");
const redo = (view: EditorView) => moveInHistory(view, "redo");

const undoKeys = keymap.of([
  { key: "Mod-z", run: undo, preventDefault: true },
  { key: "Mod-y", mac: "Mod-Shift-z", run: redo, preventDefault: true },
  { key: "Mod-Shift-z", run: redo, preventDefault: true },
]);

/** The part of a text that is all of it. */
const WHOLE = "";

/** What the last editors of a text could take back, by their part of it, while no other does. */
const leftUndo = new WeakMap<SharedText, Map<string, JoinedUndoManager>>();

/** Begins the undo of one editor, or goes on with that of the last one which had the same part of the text. */
function beginUndo(text: SharedText, part: string | null, audience: TextAudience | null) {
  const leftHere = leftUndo.get(text) ?? new Map<string, JoinedUndoManager>();
  leftUndo.set(text, leftHere);
  const left = part === null ? undefined : leftHere.get(part);
  if (left) leftHere.delete(part!);
  // Whoever sees all of a text can take back what was done in its other views.
  const trackedOrigins = new Set<unknown>(part === WHOLE || part === null ? [null, ViewEdit] : []);
  const undoManager = left ?? new JoinedUndoManager(text, { captureTimeout: UNDO_STEP_MS, trackedOrigins });
  undoManager.stopCapturing();
  undoManager.audience = audience;
  const leave = () => {
    const isEmpty = undoManager.undoStack.length + undoManager.redoStack.length === 0;
    if (part === null || isEmpty) undoManager.destroy();
    else {
      keepCarets(undoManager);
      leftHere.get(part)?.destroy();
      leftHere.set(part, undoManager);
    }
  };
  return { undoManager, isContinued: left !== undefined, leave };
}

/**
 * For an editor that writes into the text of another, as a column does: its changes make steps of undo there as that
 * one's own do.
 */
export function shareUndoSteps(findOwner: () => EditorView | null): Extension {
  return [
    undoOwners.of(findOwner),
    // Stands before the listener that writes the change.
    Prec.highest(
      EditorView.updateListener.of((update) => {
        if (update.transactions.some((transaction) => transaction.annotation(programmaticChange))) return;
        if (update.docChanged) findOwner()?.state.facet(undoSteps)[0]?.(update);
      }),
    ),
  ];
}

const undoManagers = Facet.define<JoinedUndoManager>();
const undoOwners = Facet.define<() => EditorView | null>();

function undoManagerOf({ state }: EditorView): JoinedUndoManager | undefined {
  const [findOwner] = state.facet(undoOwners);
  return (findOwner ? findOwner()?.state : state)?.facet(undoManagers)[0];
}

/**
 * Lets one undo take back all that `work` does in a note, also through the editors within its text. What `continues` the
 * last step goes with that.
 */
export function asOneUndoStep(view: EditorView, work: () => void, continues = false): void {
  const undoManager = undoManagerOf(view);
  const steps = undoManager?.undoStack.length ?? 0;
  work();
  undoManager?.joinSteps(continues && steps > 0 ? steps - 1 : steps);
}

/**
 * Lets one undo in either note take back what was just done in both, which has put lines into the second. `before` is the
 * text of that whole note until then.
 */
export function joinLastUndoSteps(source: EditorView, target: EditorView, before: string): void {
  const [first, second] = [source, target].map(undoManagerOf);
  const isWhole = followInsertedLines(before, noteAround(target.state).text);
  if (first && second && first !== second) first.join(second, isWhole);
}

/** Lets undo in a note take back what was just done beside its text. */
export function addStepBeside(view: EditorView, step: StepBeside): void {
  undoManagerOf(view)?.addBeside(step);
}

/**
 * Lets undo take back what was just done in an editor also where the person is writing, as when they tick a task of another
 * note and go on.
 */
export function addStepWhereWritten(view: EditorView): void {
  const text = document.activeElement?.closest<HTMLElement>(".cm-editor");
  const writing = text && EditorView.findFromDOM(text);
  const [own, done] = [writing, view].map((each) => each && undoManagerOf(each));
  if (own && done) own.addStepOf(done);
}

/** Calls `follow` when what was just done in a note is undone there. */
export function whenLastStepUndone(view: EditorView, follow: () => void): void {
  undoManagerOf(view)?.whenLastUndone(follow);
}

/** Hears of a change before it is written, and ends the step if the change begins another. */
const undoSteps = Facet.define<(update: ViewUpdate) => void>();

const CARET = "caret";

/** Each step knows the caret by the view that it was made in, which would stay in memory with it. */
function keepCarets({ undoStack, redoStack }: JoinedUndoManager): void {
  for (const { meta } of [...undoStack, ...redoStack]) {
    const caret = [...meta.values()].find((value) => value instanceof YRange);
    meta.clear();
    if (caret) meta.set(CARET, caret);
  }
}

/** Undo of what another view did shows where that was, as it does for what was done here. */
function showKeptCarets(undoManager: JoinedUndoManager): Extension {
  return ViewPlugin.define((view) => {
    const show = ({ stackItem }: { readonly stackItem: JoinedUndoManager["undoStack"][number] }) => {
      const caret = stackItem.meta.get(CARET);
      if (!(caret instanceof YRange)) return;
      view.dispatch({ selection: view.state.facet(ySyncFacet).fromYRange(caret), scrollIntoView: true });
    };
    undoManager.on("stack-item-popped", show);
    return { destroy: () => undoManager.off("stack-item-popped", show) };
  });
}

/** Typing joins one step, deleting another; each command is a step of its own. */
function separateUndoSteps(
  undoManager: JoinedUndoManager,
  {
    leave,
    mayWrite,
    fromText,
  }: {
    readonly leave: () => void;
    readonly mayWrite: (view: EditorView) => boolean;
    /** Marks what has come from the text. */
    readonly fromText: AnnotationType<unknown>;
  },
): Extension {
  let lastKind: string | null = null;
  let length = 0;
  const update = ({ changes, docChanged, state, transactions }: ViewUpdate) => {
    if (!docChanged || transactions.some((transaction) => transaction.annotation(fromText))) return;
    const event = transactions.find((transaction) => transaction.docChanged)?.annotation(Transaction.userEvent);
    const kind = event && JOINED_EVENTS.find((joined) => event === joined || event.startsWith(`${joined}.`));
    // However long somebody looks for a word in an input method, undo must not bring back its spelling.
    const isComposing = event === "input.type.compose";
    undoManager.captureTimeout = isComposing ? Number.POSITIVE_INFINITY : UNDO_STEP_MS;
    length += 1;
    const isLong = length > UNDO_STEP_LENGTH && !isComposing;
    if (!kind || kind !== lastKind || (isLong && beginsWord(changes, state.doc))) {
      undoManager.stopCapturing();
      length = 0;
    }
    lastKind = kind ?? null;
  };
  // Stands before the plugin that writes to the shared text, so that a step ends before the next change.
  const stopFollowing = followBroughtBackText(undoManager);
  const destroy = () => {
    stopFollowing();
    undoManager.canFollow = null;
    leave();
  };
  const plugin = ViewPlugin.define((view) => {
    undoManager.canFollow = () => mayWrite(view);
    return { update, destroy };
  });
  return [undoSteps.of(update), plugin];
}

function beginsWord(changes: ChangeSet, doc: Text): boolean {
  let begins = false;
  changes.iterChanges((from, to, start, _end, { length }) => {
    begins = from === to && length > 0 && /^[\s。、，]\S/u.test(doc.sliceString(start - 1, start + 1));
  });
  return begins;
}

const JOINED_EVENTS = ["input.type", "delete.backward", "delete.forward"];

/** The caret of a part goes to what undo has changed there, as a note's own does. */
function showUndone(undoManager: JoinedUndoManager): Extension {
  return EditorState.transactionFilter.of((transaction) => {
    if (!(undoManager.undoing || undoManager.redoing) || !transaction.docChanged) return transaction;
    // What the editor is told may be whole lines of which a word has changed.
    const [before, after] = [transaction.startState.doc, transaction.newDoc].map(documentText);
    const change = singleReplacementChange(before!, after!);
    if (!change) return transaction;
    const anchor = change.from + change.insert.length;
    return [transaction, { selection: { anchor }, scrollIntoView: true, sequential: true }];
  });
}
