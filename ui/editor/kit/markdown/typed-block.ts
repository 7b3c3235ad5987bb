import {
  type Input,
  IterMode,
  NodeProp,
  type NodeType,
  Parser,
  type PartialParse,
  Tree,
  type TreeCursor,
  type TreeFragment,
} from "@lezer/common";
import { knownFragments } from "./parse-ahead";

/** What takes longer, such as a long list whose items all change, is parsed with the note and its pauses. */
const MOST_STEPS = 4;

/** Characters behind all that was parsed. More than that was hardly typed. */
const LONGEST_END = 1000;

/**
 * Parses a typed word with its own block alone. By itself the Markdown parser takes over what hasn't changed, but
 * block by block: in a long note that costs more than the word.
 */
export class TypedBlockParser extends Parser {
  constructor(private readonly parser: Parser) {
    super();
  }

  createParse(
    input: Input,
    fragments: readonly TreeFragment[],
    ranges: readonly { readonly from: number; readonly to: number }[],
  ): PartialParse {
    const { parser } = this;
    let whole: PartialParse | null = null;
    let stoppedAt: number | null = null;
    const isWholeText = ranges.length === 1 && ranges[0]!.from === 0 && ranges[0]!.to === input.length;
    const parseWhole = () => {
      if (!whole) {
        whole = parser.startParse(input, isWholeText ? knownFragments(input, fragments) : fragments, ranges);
        if (stoppedAt !== null) whole.stopAt(stoppedAt);
      }
      return whole;
    };
    if (!isWholeText || fragments.length === 0) return parseWhole();
    return {
      advance() {
        const tree = whole ? null : parseTypedBlock(parser, input, fragments);
        return tree && tree.length >= (stoppedAt ?? input.length) ? tree : parseWhole().advance();
      },
      stopAt(position) {
        stoppedAt = position;
        whole?.stopAt(position);
      },
      get parsedPos() {
        return whole?.parsedPos ?? 0;
      },
      get stoppedAt() {
        return stoppedAt;
      },
    };
  }
}

interface Block {
  readonly type: NodeType;
  readonly from: number;
  readonly to: number;
  readonly tree: Tree | null;
}

/** The tree after a change within one block, or null if the change may reach further. */
function parseTypedBlock(parser: Parser, input: Input, fragments: readonly TreeFragment[]): Tree | null {
  const [above, below] = fragments;
  if (!above || above.from > 0 || above.offset !== 0 || fragments.length > 2) return null;
  const { tree } = above;
  // Without another part of the tree, what follows was typed at its end or hasn't been parsed yet.
  if (below ? below.tree !== tree : input.length - above.to > LONGEST_END) return null;
  const grown = below ? -below.offset : input.length - tree.length;
  if (below && below.to !== tree.length + grown) return null;
  const blocks = findBlocks(tree, above.to, below ? below.from - grown : tree.length);
  if (!blocks || (tree.length + grown < input.length && !blocks.after)) return null;

  // The block before may take in what was typed, and what was typed the block behind: both have to begin where they
  // did. A table shows in its second line.
  const { before, typed, after } = blocks;
  const from = lineStart(input, (before ?? typed).from);
  let to = input.length;
  if (after) {
    to = lineEnd(input, after.from + grown);
    if (to < after.to + grown) to = lineEnd(input, to + 1);
  }
  const parse = parser.startParse(input, fragments, [{ from, to }]);
  let part: Tree | null = null;
  for (let step = 0; step < MOST_STEPS && !part; step += 1) part = parse.advance();
  if (!part) return null;
  const found = [...blocksOf(part, from)];
  const block = found[before ? 1 : 0];
  if (found.length !== [before, typed, after].filter(Boolean).length || !block?.tree) return null;
  if (block.from !== typed.from || (before && !isSameBlock(found[0]!, before))) return null;
  if (after && found.at(-1)!.from !== after.from + grown) return null;
  return replaceBlock(tree, { from: typed.from, old: typed.tree!, now: block.tree, grown }, tree.length + grown);
}

/** The block that holds the whole change, and those beside it. */
function findBlocks(tree: Tree, from: number, to: number) {
  const cursor = tree.cursor(IterMode.IgnoreMounts);
  if (!cursor.childAfter(from - 1)) return null;
  const typed = blockAt(cursor);
  if (typed.from > from || typed.to < to || !typed.tree) return null;
  const after = cursor.nextSibling() ? blockAt(cursor) : null;
  if (after) cursor.prevSibling();
  const before = cursor.prevSibling() ? blockAt(cursor) : null;
  return { before, typed, after };
}

function blockAt({ type, from, to, tree }: TreeCursor, offset = 0): Block {
  return { type, from: from + offset, to: to + offset, tree };
}

function* blocksOf(tree: Tree, offset: number): Iterable<Block> {
  const cursor = tree.cursor(IterMode.IgnoreMounts);
  if (!cursor.firstChild()) return;
  do yield blockAt(cursor, offset);
  while (cursor.nextSibling());
}

function isSameBlock(one: Block, other: Block): boolean {
  return one.type === other.type && one.from === other.from && one.to === other.to;
}

interface Replacement {
  /** Where the block stands, counted from the start of the tree. */
  readonly from: number;
  readonly old: Tree;
  readonly now: Tree;
  /** By how much everything behind the block moves. */
  readonly grown: number;
}

/** Blocks stand in groups of groups, so that only those around the block have to be made anew. */
function replaceBlock(tree: Tree, replacement: Replacement, length?: number): Tree | null {
  const { from, old, now, grown } = replacement;
  const { children, positions } = tree;
  let index = 0;
  while (index < children.length && positions[index]! + children[index]!.length < from + old.length) index += 1;
  const child = children[index];
  if (!(child instanceof Tree)) return null;
  let next: Tree | null = now;
  if (child !== old) {
    next = child.type.isAnonymous ? replaceBlock(child, { ...replacement, from: from - positions[index]! }) : null;
  }
  if (!next) return null;
  const isLast = index === children.length - 1;
  const hash = tree.prop(NodeProp.contextHash);
  return new Tree(
    tree.type,
    children.with(index, next),
    positions.map((position, at) => (at > index ? position + grown : position)),
    length ?? (isLast ? positions[index]! + next.length : tree.length + grown),
    hash === undefined ? undefined : [[NodeProp.contextHash, hash]],
  );
}

function lineStart(input: Input, position: number): number {
  let start = position;
  while (start > 0 && input.read(start - 1, start) !== "\n") start -= 1;
  return start;
}

function lineEnd(input: Input, position: number): number {
  const text = input.chunk(position);
  const length = text.indexOf("\n");
  return position + (length < 0 ? text.length : length);
}
