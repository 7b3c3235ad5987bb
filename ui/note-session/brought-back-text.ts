import * as Y from "yjs";
import { carryTypedWords } from "./moved-words";

type IdRanges = Parameters<typeof Y.iterateDeletedStructs>[1];

/** Lets an undo manager find all of the text that it has brought back before, and what was typed into moved text. The answer ends that. */
export function followBroughtBackText(undoManager: Y.UndoManager): () => void {
  const { doc } = undoManager;
  // The cuts last only as long as the transaction in which the step is undone.
  const prepare = (transaction: Y.Transaction) => {
    const { undoing, redoing, undoStack, redoStack } = undoManager;
    if (!undoing && !redoing) return;
    const steps = undoing ? undoStack : redoStack;
    for (const { insertions } of steps) cutLikeCopies(transaction, insertions);
    const [text] = undoManager.scope;
    const step = steps.at(-1);
    // Whoever hears of the undone step may write something himself.
    if (step && text instanceof Y.Text && transaction.origin === undoManager) carryTypedWords(transaction, text, step);
  };
  doc.on("beforeTransaction", prepare);
  return () => doc.off("beforeTransaction", prepare);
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
