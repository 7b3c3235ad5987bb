import { syntaxTree } from "@codemirror/language";
import type { ChangeDesc, EditorState, Text, Transaction } from "@codemirror/state";
import { type NodeType, Tree } from "@lezer/common";

/** A block of the document's syntax tree. The parser gives an unchanged block as the same tree again. */
export interface BlockNode {
  readonly tree: Tree;
  readonly name: "FencedCode" | "BlockMath" | "Blockquote" | "Paragraph" | "Task";
  readonly from: number;
  readonly to: number;
}

const LISTS = new Set(["BulletList", "OrderedList"]);
const ENTERED = new Set(["Document", "ListItem", ...LISTS]);

const SKIP = 1;
const TAKE = 2;
const ENTER = 3;
/** Take it if one of its formulas goes over several lines. */
const READ = 4;
const WANTED = new Map([
  ["FencedCode", TAKE],
  ["BlockMath", TAKE],
  ["Blockquote", TAKE],
  ["Paragraph", READ],
  ["Task", READ],
]);
/** What to do with a node, by the number of its type: looking up names would cost more than all the rest. */
const actions: number[] = [];

/** For each tree of a document, and for each list in it, the blocks found there. */
const found = new WeakMap<Tree, readonly BlockNode[]>();

/**
 * Code, math blocks and quotes of a document, and paragraphs with a formula of several lines, also those in lists. It
 * looks into nothing but lists and paragraphs, and into them only when they have changed.
 */
export function findBlockNodes(state: EditorState): readonly BlockNode[] {
  const tree = syntaxTree(state);
  let blocks = found.get(tree);
  if (!blocks) {
    const list: BlockNode[] = [];
    collect(state.doc, tree, 0, 0, list);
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
  if (!found.has(after)) follow(before, after, changes, state.doc);
  return sameBlocks.get(after) === before;
}

function follow(before: Tree, after: Tree, changes: ChangeDesc, doc: Text): void {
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
  const isOther = () => actionOf(tree!, from, doc) === SKIP && !known.some((node) => node.from === from);
  if (!tree || !(isList || isOther())) return;
  // From the first block on that is still the same, all are.
  const hasNext = block.nextSibling();
  if (hasNext !== old.nextSibling() || (hasNext && (!block.tree || block.tree !== old.tree))) return;
  if (!isList) sameBlocks.set(after, before);
  found.set(after, [
    ...known.filter((node) => node.to < from),
    ...(isList ? blocksOfList(doc, tree, from).map((node) => moved(node, from)) : []),
    ...known.filter((node) => node.from > to - grown).map((node) => (grown === 0 ? node : moved(node, grown))),
  ]);
}

function moved(node: BlockNode, by: number): BlockNode {
  return { ...node, from: node.from + by, to: node.to + by };
}

/** `start` is where the tree stands in the document, `offset` where the found blocks count it from. */
function collect(doc: Text, tree: Tree, start: number, offset: number, list: BlockNode[]): void {
  const { children, positions } = tree;
  for (let index = 0; index < children.length; index += 1) {
    const child = children[index]!;
    if (!(child instanceof Tree)) continue;
    const position = positions[index]!;
    const action = actionOf(child, start + position, doc);
    if (action === SKIP) continue;
    const from = offset + position;
    if (action === TAKE) {
      list.push({ tree: child, name: child.type.name as BlockNode["name"], from, to: from + child.length });
    } else if (LISTS.has(child.type.name)) {
      for (const block of blocksOfList(doc, child, start + position)) list.push(moved(block, from));
    } else collect(doc, child, start + position, from, list);
  }
}

function blocksOfList(doc: Text, list: Tree, start: number): readonly BlockNode[] {
  let blocks = found.get(list);
  if (!blocks) {
    const inner: BlockNode[] = [];
    collect(doc, list, start, 0, inner);
    blocks = inner;
    found.set(list, blocks);
  }
  return blocks;
}

function actionOf(tree: Tree, start: number, doc: Text): number {
  const action = actions[tree.type.id] ?? decide(tree.type);
  if (action !== READ) return action;
  return tree.children.length > 0 && holdsLongFormula(tree, start, doc) ? TAKE : SKIP;
}

const withLongFormula = new WeakMap<Tree, boolean>();

function holdsLongFormula(tree: Tree, start: number, doc: Text): boolean {
  let holds = withLongFormula.get(tree);
  if (holds === undefined) {
    holds = formulasIn(tree, start).some(({ from, to }) => doc.lineAt(from).to < to);
    withLongFormula.set(tree, holds);
  }
  return holds;
}

/** Reads the nodes where the parser keeps them: a cursor would take ten times as long, for each paragraph of a note. */
function formulasIn(tree: Tree, start: number): readonly { readonly from: number; readonly to: number }[] {
  return tree.children.flatMap((child, index) => {
    const offset = start + tree.positions[index]!;
    if (child instanceof Tree) {
      return child.type.name === "InlineMath"
        ? [{ from: offset, to: offset + child.length }]
        : formulasIn(child, offset);
    }
    const { buffer, set } = child;
    const formulas = [];
    for (let at = 0; at < buffer.length; at += 4) {
      if (set.types[buffer[at]!]!.name !== "InlineMath") continue;
      formulas.push({ from: offset + buffer[at + 1]!, to: offset + buffer[at + 2]! });
    }
    return formulas;
  });
}

function decide(type: NodeType): number {
  const action = type.isAnonymous || ENTERED.has(type.name) ? ENTER : (WANTED.get(type.name) ?? SKIP);
  // Nodes without a type of their own share the number 0 with those of other grammars.
  if (!type.isAnonymous) actions[type.id] = action;
  return action;
}
