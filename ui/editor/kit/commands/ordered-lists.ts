import { ensureSyntaxTree, syntaxTree } from "@codemirror/language";
import type { ChangeSet, EditorState } from "@codemirror/state";
import type { SyntaxNode } from "@lezer/common";
import type { TextRange } from "../contracts/view-modes";
import { blocksAt, firstTextOffset } from "./block-ranges";

/** How long a command may wait for the parser. */
const PARSE_MS = 50;

/** Where the marks of the other items of an ordered list stand, when a range lies in one. */
export function orderedListSiblingMarks(state: EditorState, { from, to }: TextRange): number[] {
  let list = blocksAt(state, firstTextOffset(state.doc.lineAt(from))).item?.parent ?? null;
  while (list && list.name !== "OrderedList") list = list.parent;
  if (!list) return [];
  return list.getChildren("ListItem").flatMap((item) => {
    const mark = item.getChild("ListMark");
    return mark && (item.to <= from || item.from >= to) ? [mark.from] : [];
  });
}

/** Numbers the ordered lists around the positions from 1 on. */
export function renumberOrderedLists(state: EditorState, positions: readonly number[]): ChangeSet {
  const last = Math.min(Math.max(0, ...positions), state.doc.length);
  const tree = ensureSyntaxTree(state, state.doc.lineAt(last).to, PARSE_MS) ?? syntaxTree(state);
  const lists = new Map<number, SyntaxNode>();
  for (const position of positions) {
    let node: SyntaxNode | null = tree.resolveInner(position, 1);
    while (node && node.name !== "OrderedList") node = node.parent;
    if (node) lists.set(node.from, node);
  }
  const changes = [...lists.values()].flatMap((list) =>
    list.getChildren("ListItem").flatMap((item, index) => {
      const mark = item.getChild("ListMark");
      if (!mark) return [];
      const text = state.sliceDoc(mark.from, mark.to);
      const insert = `${index + 1}${text.endsWith(")") ? ")" : "."}`;
      return text === insert ? [] : [{ from: mark.from, to: mark.to, insert }];
    }),
  );
  return state.changes(changes);
}
