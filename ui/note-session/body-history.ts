/*
 * Gives a note body its undo and redo on top of a Yjs undo manager, which records only the
 * transactions that carry the origin of this history. Every recorded step is tagged with a group,
 * whose id and label callers see; between beginGroup and endGroup all edits run into one step.
 * Undo and redo hand that tag over to the opposite stack, so a step keeps its identity in both
 * directions. Changes of the stacks, of authority and of persistence reach the listeners as a
 * frozen summary. After release the history can't be used again.
 */
import * as Y from "yjs";
import { ViewEdit } from "../vault/live/transaction-origins";
import { followBroughtBackText } from "./brought-back-text";
import { NoteBodyHistoryError } from "./errors";
import type {
  NoteBodyHistory,
  NoteBodyHistoryAvailability,
  NoteBodyHistoryOptions,
  NoteBodyHistoryStep,
} from "./lease";
import { MAX_HISTORY_ENTRIES } from "./limits";
import { Listeners } from "./listeners";
import type { NotePersistenceView, NoteSessionAuthority } from "./records";

/** What a history needs of the lease it belongs to. */
export interface BodyHistorySource {
  readonly ytext: Y.Text;
  subscribeAuthority(listener: (authority: NoteSessionAuthority) => void): () => void;
  subscribePersistence(listener: (view: NotePersistenceView) => void): () => void;
}

interface Group {
  readonly id: string;
  readonly label: string;
}

/** The key under which a step of the undo manager knows its group. */
const GROUP = "note-body-history-group";
const DEFAULT_LABEL = "Edit";
/**
 * Isn't among the tracked origins, so that forgetting steps never becomes a step itself.
 */
const TRIM_ORIGIN = { name: "note-body-history-trim" };

export function createNoteBodyHistory(
  source: BodyHistorySource,
  { origin: givenOrigin, onRelease }: NoteBodyHistoryOptions = {},
): NoteBodyHistory {
  const origin = givenOrigin ?? new ViewEdit("note-body-history");
  const { ytext } = source;
  // With a timeout of 0 each transaction is a step of its own, however fast they follow each
  // other.
  const undoManager = new Y.UndoManager(ytext, { trackedOrigins: new Set([origin]), captureTimeout: 0 });
  const listeners = new Listeners<NoteBodyHistoryAvailability>();
  let released = false;
  let authority: NoteSessionAuthority | null = null;
  let persistence: NotePersistenceView | null = null;
  let open: Group | null = null;
  // True while undo or redo runs. The manager reports the opposite step as added too, and that one
  // must get the old group instead of a new one.
  let moving = false;

  const notify = () => {
    if (!released) listeners.call(getAvailability());
  };
  undoManager.on("stack-item-added", ({ stackItem }: { stackItem: UndoStep }) => {
    if (moving) return;
    stackItem.meta.set(GROUP, open ?? newGroup());
    trim(undoManager, ytext);
    notify();
  });
  const unsubscribe = [
    followBroughtBackText(undoManager),
    source.subscribeAuthority((next) => {
      authority = next;
      notify();
    }),
    source.subscribePersistence((next) => {
      persistence = next;
      notify();
    }),
  ];

  function getAvailability(): NoteBodyHistoryAvailability {
    const undo = released ? null : lastGroup(undoManager.undoStack);
    const redo = released ? null : lastGroup(undoManager.redoStack);
    // As long as no authority has been heard of, the note counts as writable.
    const writable = !authority?.readOnly;
    return Object.freeze({
      released,
      writable,
      canUndo: writable && undo !== null,
      canRedo: writable && redo !== null,
      hasUndo: undo !== null,
      hasRedo: redo !== null,
      undoGroupId: undo?.id ?? null,
      undoLabel: undo?.label ?? null,
      redoGroupId: redo?.id ?? null,
      redoLabel: redo?.label ?? null,
      activeGroupId: open?.id ?? null,
      activeGroupLabel: open?.label ?? null,
      // Shared text keeps every step applicable, whatever others change.
      invalidated: false,
      invalidationReason: null,
      persistence,
    });
  }

  function assertAlive(): void {
    if (released) throw new NoteBodyHistoryError("released");
  }

  function step(direction: "undo" | "redo"): NoteBodyHistoryStep {
    assertAlive();
    if (open) throw new NoteBodyHistoryError("group-open");
    if (authority?.readOnly) throw new NoteBodyHistoryError("read-only");
    moving = true;
    let group: Group | null = null;
    try {
      const done = undoManager[direction]() as UndoStep | null;
      group = done && groupOf(done);
      // Undoing a step leaves its reverse on top of the other stack. Without the same group there,
      // redo would report another id than undo did.
      const moved = (direction === "undo" ? undoManager.redoStack : undoManager.undoStack).at(-1);
      if (done && moved) moved.meta.set(GROUP, group);
    } finally {
      moving = false;
    }
    notify();
    // The id is null if there was nothing left to undo, which callers can use to end a loop.
    return Object.freeze({ groupId: group?.id ?? null });
  }

  return Object.freeze({
    origin,
    getAvailability,
    subscribe(listener, { emitCurrent = true } = {}) {
      const remove = listeners.add(listener);
      if (emitCurrent) listener(getAvailability());
      return remove;
    },
    // Records nothing by itself: the edit becomes a step only if the callback passes the origin of
    // this history to its transaction.
    captureMutation<T>(mutation: () => T): T {
      assertAlive();
      if (typeof mutation !== "function") throw new TypeError("A history mutation callback is required");
      return mutation();
    },
    beginGroup(label = DEFAULT_LABEL) {
      assertAlive();
      if (open) throw new NoteBodyHistoryError("group-open");
      open = newGroup(label);
      // The first edit begins a step, and all others until the end join it.
      undoManager.stopCapturing();
      // No pause is longer than this, so edits minutes apart still join the group.
      undoManager.captureTimeout = Number.POSITIVE_INFINITY;
      notify();
      return open.id;
    },
    endGroup(groupId: string) {
      assertAlive();
      if (open?.id !== groupId) throw new NoteBodyHistoryError("no-such-group");
      const last = undoManager.undoStack.at(-1);
      // Words that were typed and taken back are nothing to undo. Undo would pass over them to the step before.
      if (last && groupOf(last) === open && Y.equalDeleteSets(last.insertions, last.deletions)) {
        forget(undoManager.undoStack.splice(-1), ytext);
      }
      open = null;
      undoManager.captureTimeout = 0;
      undoManager.stopCapturing();
      notify();
    },
    undo: () => step("undo"),
    redo: () => step("redo"),
    release() {
      if (released) return;
      // Set before the listeners are called, so that they see an empty history and a second
      // release from within one of them returns at once. They are called directly, because notify
      // is silent from now on.
      released = true;
      open = null;
      listeners.call(getAvailability());
      for (const end of unsubscribe) end();
      undoManager.clear();
      undoManager.destroy();
      // A failing callback is only logged, as everything here has ended by then.
      try {
        onRelease?.();
      } catch (error) {
        console.error("The end of an undo history was not followed:", error);
      }
    },
  } satisfies NoteBodyHistory);
}

type UndoStep = Y.UndoManager["undoStack"][number];

function newGroup(label = DEFAULT_LABEL): Group {
  return Object.freeze({ id: crypto.randomUUID(), label });
}

function groupOf(step: UndoStep): Group | null {
  return (step.meta.get(GROUP) as Group | undefined) ?? null;
}

/**
 * Null stands for an empty stack, which is how hasUndo and hasRedo are decided.
 */
function lastGroup(stack: readonly UndoStep[]): Group | null {
  const last = stack.at(-1);
  return last ? groupOf(last) : null;
}

/** Forgets the oldest steps. */
function trim({ undoStack }: Y.UndoManager, ytext: Y.Text): void {
  // Negative or 0 while there is room. With one step too many it is 1, and the step at the bottom
  // goes.
  const excess = undoStack.length - MAX_HISTORY_ENTRIES;
  if (excess > 0) forget(undoStack.splice(0, excess), ytext);
}

/** Lets the document drop the deleted text that only these steps still needed. */
function forget(dropped: readonly UndoStep[], ytext: Y.Text): void {
  ytext.doc?.transact((transaction) => {
    for (const { deletions } of dropped) {
      Y.iterateDeletedStructs(transaction, deletions, (struct) => {
        // Yjs doesn't collect deleted items that are marked to be kept, as the undo manager does
        // for its steps. Only text directly in this body is released.
        if (struct instanceof Y.Item && struct.parent === ytext) struct.keep = false;
      });
    }
  }, TRIM_ORIGIN);
}
