import * as Y from "yjs";
import { carryTypedWords, type StepOrigin } from "./carry-typed-words";
import { findMovedText } from "./moved-text";
import { newestCopy } from "./written-since";

type IdRanges = Parameters<typeof Y.iterateDeletedStructs>[1];

type Step = Y.UndoManager["undoStack"][number];

/** Undo goes on where the last editor of a note stopped. */
const origins = new WeakMap<Step, StepOrigin>();

/** Lets an undo manager find all of the text that it has brought back before, and what was typed into moved text. The answer ends that. */
export function followBroughtBackText(undoManager: Y.UndoManager): () => void {
  const { doc } = undoManager;
  const [text] = undoManager.scope;
  let changed: Step | null = null;
  const hearStep = ({ stackItem }: { readonly stackItem: Step }) => {
    changed = stackItem;
  };
  // Comes after the undo manager has made a step of the change.
  const follow = (transaction: Y.Transaction) => {
    const step = changed;
    changed = null;
    if (!step || !(text instanceof Y.Text)) return;
    const known = origins.get(step);
    const moves = (known && known.moved.length > 0) || isReplacement(transaction);
    const since = known?.since ?? transaction.beforeState;
    if (!known || moves) origins.set(step, { moved: moves ? findMovedText(text, step) : [], since });
  };
  // The cuts last only as long as the transaction in which the step is undone.
  const prepare = (transaction: Y.Transaction) => {
    const { undoing, redoing, undoStack, redoStack } = undoManager;
    if (!undoing && !redoing) return;
    const steps = undoing ? undoStack : redoStack;
    for (const { insertions } of steps) cutLikeCopies(transaction, insertions);
    // Whoever hears of the undone step may write something himself.
    if (!(text instanceof Y.Text) || transaction.origin !== undoManager) return;
    // Undo passes over steps of which nothing is left.
    for (const step of steps.toReversed()) {
      if (!hasEffect(transaction, step)) continue;
      const origin = origins.get(step);
      if (origin) carryTypedWords(transaction, text, step, origin);
      if (hasEffect(transaction, step)) break;
    }
  };
  doc.on("beforeTransaction", prepare);
  doc.on("afterTransaction", follow);
  undoManager.on("stack-item-added", hearStep);
  undoManager.on("stack-item-updated", hearStep);
  return () => {
    doc.off("beforeTransaction", prepare);
    doc.off("afterTransaction", follow);
    undoManager.off("stack-item-added", hearStep);
    undoManager.off("stack-item-updated", hearStep);
  };
}

function isReplacement({ beforeState, afterState, deleteSet }: Y.Transaction): boolean {
  return (
    deleteSet.clients.size > 0 && [...afterState].some(([client, clock]) => clock > (beforeState.get(client) ?? 0))
  );
}

function hasEffect(transaction: Y.Transaction, { insertions, deletions }: Step): boolean {
  let found = false;
  Y.iterateDeletedStructs(transaction, insertions, (struct) => {
    found ||= struct instanceof Y.Item && !newestCopy(transaction, struct).deleted;
  });
  Y.iterateDeletedStructs(transaction, deletions, (struct) => {
    found ||= struct instanceof Y.Item && !Y.isDeleted(insertions, struct.id);
  });
  return found;
}

/**
 * Text that was deleted and brought back by undo is a copy, which the first text points to. Once a part of the copy has
 * been deleted or written into, it lies in several pieces, and undo would find only the first: the others would stay, or
 * words of others would go with it. So the first text is cut where its copy is, and the copy where the text ends.
 */
function cutLikeCopies(transaction: Y.Transaction, inserted: IdRanges): void {
  // A piece that is cut off is visited next.
  Y.iterateDeletedStructs(transaction, inserted, (struct) => {
    if (!(struct instanceof Y.Item) || struct.redone === null) return;
    const { store } = transaction.doc;
    let shared = struct.length;
    let copy = struct.redone as Y.ID | null;
    let last = copy;
    while (copy) {
      const item = Y.getItem(store, copy) as Y.Item | Y.GC;
      const offset = copy.clock - item.id.clock;
      shared = Math.min(shared, item.length - offset);
      last = copy;
      const next = item instanceof Y.Item ? item.redone : null;
      copy = next && Y.createID(next.client, next.clock + offset);
    }
    cutAt(transaction, struct.id, shared);
    if (last) cutAt(transaction, last, shared);
  });
}

function cutAt(transaction: Y.Transaction, { client, clock }: Y.ID, offset: number): void {
  const at = Y.createID(client, clock + offset);
  if (at.clock < Y.getState(transaction.doc.store, client)) Y.getItemCleanStart(transaction, at);
}
