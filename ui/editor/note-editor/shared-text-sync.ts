import { type ChangeSet, EditorSelection, type EditorState, type Text } from "@codemirror/state";
import { ViewPlugin, type ViewUpdate } from "@codemirror/view";
import { ySyncAnnotation, ySyncFacet } from "y-codemirror.next";
import type { Text as SharedText, Transaction, YTextEvent } from "yjs";
import { isWrittenOrigin, TRANSACTION_ORIGINS } from "../../vault/live/transaction-origins";
import { writtenElsewhere } from "./own-line";

/**
 * Keeps an editor and its shared text the same, in place of the plugin that comes with the binding. That one passes on half a
 * character where two emojis begin alike, as when an input method offers one for the other, and a shared text can hold none:
 * the file would get two question marks.
 */
export const sharedTextSync = ViewPlugin.define((view) => {
  const config = view.state.facet(ySyncFacet);
  const text = config.ytext as SharedText;
  const show = ({ delta }: YTextEvent, { origin }: Transaction) => {
    if (origin === config) return;
    let at = 0;
    const changes = delta.flatMap(({ insert, delete: deleted = 0, retain = 0 }) => {
      const from = at;
      at += deleted + retain;
      if (typeof insert === "string") return { from, insert };
      return deleted > 0 ? { from, to: at } : [];
    });
    const { state } = view;
    const changeSet = state.changes(changes);
    const selection = selectionAfter(state, changeSet);
    const isElsewhere = isWrittenOrigin(origin) && origin !== TRANSACTION_ORIGINS.step;
    const annotations = [ySyncAnnotation.of(config), writtenElsewhere.of(isElsewhere)];
    view.dispatch({ changes: changeSet, selection, annotations });
  };
  text.observe(show);
  return {
    update({ docChanged, transactions, changes, startState, state }: ViewUpdate) {
      if (!docChanged || transactions[0]?.annotation(ySyncAnnotation) === config) return;
      const [before, after] = [startState.doc, state.doc];
      text.doc?.transact(() => {
        changes.iterChanges((fromA, toA, fromB, toB) => {
          const start = isInCharacter(before, fromA) || isInCharacter(after, fromB) ? 1 : 0;
          const end = isInCharacter(before, toA) || isInCharacter(after, toB) ? 1 : 0;
          // All changes before this one are in the shared text already.
          const from = fromB - start;
          const removed = toA + end - (fromA - start);
          if (removed > 0) text.delete(from, removed);
          if (toB + end > from) text.insert(from, after.sliceString(from, toB + end, "\n"));
        });
      }, config);
    },
    destroy: () => text.unobserve(show),
  };
});

/** A caret at the beginning of a line stays in that line when others come above it. */
function selectionAfter({ doc, selection }: EditorState, changes: ChangeSet): EditorSelection {
  const pushed = new Set<number>();
  changes.iterChanges((from, to, _fromB, _toB, inserted) => {
    const isAbove = from === to && inserted.lines > 1 && inserted.line(inserted.lines).length === 0;
    if (isAbove && doc.lineAt(from).from === from) pushed.add(from);
  });
  const ranges = selection.ranges.map((range) => range.map(changes, range.empty && pushed.has(range.head) ? 1 : -1));
  return EditorSelection.create(ranges, selection.mainIndex);
}

function isInCharacter(doc: Text, position: number): boolean {
  return /^[\uD800-\uDBFF][\uDC00-\uDFFF]$/.test(doc.sliceString(position - 1, position + 1));
}
