import { syntaxTree } from "@codemirror/language";
import type { EditorState } from "@codemirror/state";
import { Tree } from "@lezer/common";

/** A block of the document's syntax tree. The parser gives an unchanged block as the same tree again. */
export interface BlockNode {
  readonly tree: Tree;
  readonly name: string;
  readonly from: number;
  readonly to: number;
}

/**
 * Walks the blocks of a document without looking into their text. Far cheaper than a cursor: it runs on every key.
 * `visit` says whether to go into a block.
 */
export function visitBlocks(state: EditorState, visit: (block: BlockNode) => boolean): void {
  visitChildren(syntaxTree(state), 0, visit);
}

function visitChildren(tree: Tree, offset: number, visit: (block: BlockNode) => boolean): void {
  const { children, positions } = tree;
  for (let index = 0; index < children.length; index += 1) {
    const child = children[index];
    if (!(child instanceof Tree)) continue;
    const from = offset + positions[index]!;
    if (child.type.isAnonymous || visit({ tree: child, name: child.type.name, from, to: from + child.length })) {
      visitChildren(child, from, visit);
    }
  }
}
