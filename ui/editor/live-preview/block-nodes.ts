import { syntaxTree } from "@codemirror/language";
import type { ChangeDesc, EditorState, Transaction } from "@codemirror/state";
import { type NodeType, Tree } from "@lezer/common";

/** A block of the document's syntax tree. The parser gives an unchanged block as the same tree again. */
export interface BlockNode {
  readonly tree: Tree;
  readonly name: "FencedCode" | "BlockMath" | "Blockquote";
  readonly from: number;
  readonly to: number;
}

const WANTED = new Set(["FencedCode", "BlockMath", "Blockquote"]);
const LISTS = new Set(["BulletList", "OrderedList"]);
const ENTERED = new Set(["Document", "ListItem", ...LISTS]);

const SKIP = 1;
const TAKE = 2;
const ENTER = 3;
/** What to do with a node, by the number of its type: looking up names would cost more than all the rest. */
const actions: number[] = [];

/** For each tree of a document, and for each list in it, the blocks found there. */
const found = new WeakMap<Tree, readonly BlockNode[]>();

/**
 * Code, math blocks and quotes of a document, also those in lists. It looks into nothing but lists, and into a list
 * only when it has changed.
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

/** For the tree after a change, the one before it in which the same blocks only stand elsewhere. */
const sameBlocks = new WeakMap<Tree, Tree>();

/**
 * Finds them after a change from those before it, where it changed the words of a single block. Tells whether all are
 * as they were but for their place.
 */
export function followBlockNodes({ changes, startState, state }: Transaction): boolean {
  const [before, after] = [syntaxTree(startState), syntaxTree(state)];
  if (!found.has(after)) follow(before, after, changes);
  return sameBlocks.get(after) === before;
}

function follow(before: Tree, after: Tree, changes: ChangeDesc): void {
  const known = found.get(before);
  // The parser reads a long note only as far as somebody looks.
  const isSameEnd = after.length - before.length === changes.newLength - changes.length;
  if (!known || !isSameEnd) return;
  const edits: { fromA: number; toA: number; fromB: number; toB: number }[] = [];
  changes.iterChangedRanges((fromA, toA, fromB, toB) => edits.push({ fromA, toA, fromB, toB }));
  const [edit] = edits;
  if (!edit || edits.length > 1) return;
  const [old, block] = [before.cursor(), after.cursor()];
  if (!old.childAfter(edit.fromA - 1) || !block.childAfter(edit.fromB - 1)) return;
  const { from, to, type, tree } = block;
  const grown = edit.toB - edit.toA;
  if (type !== old.type || from !== old.from || from > edit.fromB || to < edit.toB || to !== old.to + grown) return;
  const isList = LISTS.has(type.name);
  if (!tree || !(isList || (actions[type.id] ?? decide(type)) === SKIP)) return;
  // From the first block on that is still the same, all are.
  const hasNext = block.nextSibling();
  if (hasNext !== old.nextSibling() || (hasNext && (!block.tree || block.tree !== old.tree))) return;
  if (!isList) sameBlocks.set(after, before);
  found.set(after, [
    ...known.filter((node) => node.to < from),
    ...(isList ? blocksOfList(tree).map((node) => moved(node, from)) : []),
    ...known.filter((node) => node.from > to - grown).map((node) => (grown === 0 ? node : moved(node, grown))),
  ]);
}

function moved(node: BlockNode, by: number): BlockNode {
  return { ...node, from: node.from + by, to: node.to + by };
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
    } else if (LISTS.has(child.type.name)) {
      for (const block of blocksOfList(child)) list.push(moved(block, from));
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
