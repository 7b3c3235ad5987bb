import { syntaxTree } from "@codemirror/language";
import type { EditorState } from "@codemirror/state";
import { type NodeType, Tree } from "@lezer/common";

/** A block of the document's syntax tree. The parser gives an unchanged block as the same tree again. */
export interface BlockNode {
  readonly tree: Tree;
  readonly name: "FencedCode" | "BlockMath" | "Blockquote";
  readonly from: number;
  readonly to: number;
}

const WANTED = new Set(["FencedCode", "BlockMath", "Blockquote"]);
const ENTERED = new Set(["Document", "BulletList", "OrderedList", "ListItem"]);

const SKIP = 1;
const TAKE = 2;
const ENTER = 3;
/** What to do with a node, by the number of its type: looking up names would cost more than all the rest. */
const actions: number[] = [];

/** For each tree of a document, and for each list in it, the blocks found there. */
const found = new WeakMap<Tree, readonly BlockNode[]>();

/**
 * Code, math blocks and quotes of a document, also those in lists. Runs on every key, so it looks into nothing
 * but lists, and into a list only when it has changed.
 */
export function findBlockNodes(state: EditorState): readonly BlockNode[] {
  const tree = syntaxTree(state);
  let blocks = found.get(tree);
  if (!blocks) {
    const list: BlockNode[] = [];
    collect(tree, 0, list);
    blocks = list;
    found.set(tree, blocks);
  }
  return blocks;
}

function collect(tree: Tree, offset: number, list: BlockNode[]): void {
  const { children, positions } = tree;
  for (let index = 0; index < children.length; index += 1) {
    const child = children[index]!;
    if (!(child instanceof Tree)) continue;
    const action = actions[child.type.id] ?? decide(child.type);
    if (action === SKIP) continue;
    const from = offset + positions[index]!;
    if (action === TAKE) {
      list.push({ tree: child, name: child.type.name as BlockNode["name"], from, to: from + child.length });
    } else if (child.type.name === "BulletList" || child.type.name === "OrderedList") {
      for (const block of blocksOfList(child)) list.push({ ...block, from: from + block.from, to: from + block.to });
    } else collect(child, from, list);
  }
}

function blocksOfList(list: Tree): readonly BlockNode[] {
  let blocks = found.get(list);
  if (!blocks) {
    const inner: BlockNode[] = [];
    collect(list, 0, inner);
    blocks = inner;
    found.set(list, blocks);
  }
  return blocks;
}

function decide(type: NodeType): number {
  const action = type.isAnonymous || ENTERED.has(type.name) ? ENTER : WANTED.has(type.name) ? TAKE : SKIP;
  // Nodes without a type of their own share the number 0 with those of other grammars.
  if (!type.isAnonymous) actions[type.id] = action;
  return action;
}
