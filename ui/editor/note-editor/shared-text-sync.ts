import { ChangeSet, EditorSelection, type EditorState, type Text } from "@codemirror/state";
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
  /** What others have written where an input method composes a word: drawn then, the word would stand there twice. */
  let held: { readonly changes: ChangeSet; readonly isElsewhere: boolean } | null = null;
  const draw = (changes: ChangeSet, isElsewhere: boolean) => {
    const selection = selectionAfter(view.state, changes);
    view.dispatch({ changes, selection, annotations: [ySyncAnnotation.of(config), writtenElsewhere.of(isElsewhere)] });
  };
  const drawHeld = () => {
    if (!held || view.composing) return;
    const { changes, isElsewhere } = held;
    held = null;
    draw(changes, isElsewhere);
  };
  // The editor reads what was composed once this event is over.
  const letGo = () => setTimeout(drawHeld);
  view.contentDOM.addEventListener("compositionend", letGo);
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
    const changeSet = ChangeSet.of(changes, held?.changes.newLength ?? state.doc.length);
    const isElsewhere = isWrittenOrigin(origin) && origin !== TRANSACTION_ORIGINS.step;
    if (held) held = { changes: held.changes.compose(changeSet), isElsewhere: held.isElsewhere && isElsewhere };
    else if (view.composing && touchesComposed(state, changeSet)) held = { changes: changeSet, isElsewhere };
    else draw(changeSet, isElsewhere);
  };
  text.observe(show);
  return {
    update({ docChanged, transactions, changes, startState, state }: ViewUpdate) {
      if (!docChanged || transactions[0]?.annotation(ySyncAnnotation) === config) return;
      let [written, before, after] = [changes, startState.doc, state.doc];
      if (held) {
        before = held.changes.apply(before);
        written = changes.map(held.changes);
        after = written.apply(before);
        held = { ...held, changes: held.changes.map(changes, true) };
      }
      text.doc?.transact(() => {
        written.iterChanges((fromA, toA, fromB, toB) => {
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
    destroy() {
      text.unobserve(show);
      view.contentDOM.removeEventListener("compositionend", letGo);
    },
  };
});

/** Whether changes reach into the line in which an input method composes a word. */
export function touchesComposed({ doc, selection }: EditorState, changes: ChangeSet): boolean {
  const { from, to } = doc.lineAt(selection.main.head);
  return changes.touchesRange(from, to) !== false;
}

/** A caret at the beginning of a line stays in that line when others come above it. It goes along with a line that moves. */
function selectionAfter({ doc, selection }: EditorState, changes: ChangeSet): EditorSelection {
  const pushed = new Set<number>();
  changes.iterChanges((from, to, _fromB, _toB, inserted) => {
    const isAbove = from === to && inserted.lines > 1 && inserted.line(inserted.lines).length === 0;
    if (isAbove && doc.lineAt(from).from === from) pushed.add(from);
  });
  const ranges = selection.ranges.map((range) => {
    const moved = range.empty ? placeInMovedLine(doc, range.head, changes) : null;
    return moved === null
      ? range.map(changes, range.empty && pushed.has(range.head) ? 1 : -1)
      : EditorSelection.cursor(moved);
  });
  return EditorSelection.create(ranges, selection.mainIndex);
}

/** Where a place is now whose line was taken out and put in elsewhere. */
function placeInMovedLine(doc: Text, place: number, changes: ChangeSet): number | null {
  const { from, to, text } = doc.lineAt(place);
  if (text.trim() === "" || !changes.touchesRange(from, to)) return null;
  let isOut = false;
  let found: number | null = null;
  changes.iterChanges((fromA, toA, fromB, _toB, inserted) => {
    isOut ||= fromA <= from && toA >= to;
    const at = `\n${inserted.toString()}\n`.indexOf(`\n${text}\n`);
    if (at >= 0) found ??= fromB + at + place - from;
  });
  return isOut ? found : null;
}

function isInCharacter(doc: Text, position: number): boolean {
  return /^[\uD800-\uDBFF][\uDC00-\uDFFF]$/.test(doc.sliceString(position - 1, position + 1));
}
