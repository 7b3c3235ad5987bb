/*
 * Splits the syntax tree of a note into blocks, and blocks into the units that content filters
 * test. segmentContentUnits walks the blocks in document order and keeps the headings open at that
 * point; readBlock finds the units of one block, and readText the tags, mentions and highlights in
 * one unit. A block's from and its ancestors count from the start of the document, but units and
 * starts count from the start of the block. So a cached reading stays right when an edit above
 * moves the block.
 */
import type { EditorState } from "@codemirror/state";
import { type SyntaxNode, Tree } from "@lezer/common";
import { findHighlights } from "../../../note/text/highlights";
import { inlineMentionPattern, inlineTagPattern } from "../../../note/text/inline-tags";
import type { ContentFilterCriterion, TextRange } from "../contracts/view-modes";
import { parseCalloutLine } from "../markdown/callouts";
import { matchesOutsideRanges } from "../structure/fenced-lines";

export interface UnitTag {
  readonly tag: string;
  readonly kind: "tag" | "mention";
}

/** A paragraph, list item or quote, which a filter shows or hides as a whole. Offsets count from its block. */
export interface ContentUnit extends TextRange {
  readonly calloutType: string | null;
  /** Each once. */
  readonly tags: readonly UnitTag[];
  readonly hasHighlight: boolean;
}

/** A block as it reads wherever it stands. */
export interface BlockReading {
  readonly units: readonly ContentUnit[];
  /** Where its parts begin, counted from its own start. */
  readonly starts: readonly number[];
}

export interface ContentBlock {
  readonly from: number;
  readonly reading: BlockReading;
  /** The headings that it stands below. */
  readonly ancestors: readonly TextRange[];
}

/** The parser keeps the blocks that an edit doesn't touch, so each is read once. */
const readings = new WeakMap<Tree, BlockReading>();

const HEADING = /^ATXHeading(\d)$/;
/**
 * Headings have a start but no units, so no criterion matches one by itself. They all share this
 * object.
 */
const HEADING_READING: BlockReading = { units: [], starts: [0] };
/** What looks like a tag in there is none. */
const EXCLUDED = new Set([
  "InlineCode",
  "FencedCode",
  "CodeBlock",
  "InlineMath",
  "BlockMath",
  "Comment",
  "CommentBlock",
]);

/** Cuts a note into paragraphs, list items and quotes, and reads what filters ask for. */
export function segmentContentUnits(state: EditorState, tree: Tree): ContentBlock[] {
  const blocks: ContentBlock[] = [];
  let headings: { readonly level: number; readonly range: TextRange }[] = [];
  let ancestors: readonly TextRange[] = [];
  forEachBlock(tree, 0, (block, from) => {
    const heading = HEADING.exec(block.type.name);
    if (heading) {
      const level = Number(heading[1]);
      // A heading closes those of its own level and deeper: after levels 1, 3 and 4, a heading of
      // level 2 leaves 1 and 2. It also lands in its own ancestors, since the list is renewed
      // before the block is pushed.
      headings = [
        ...headings.filter((above) => above.level < level),
        { level, range: { from, to: from + block.length } },
      ];
      ancestors = headings.map(({ range }) => range);
    }
    blocks.push({ from, reading: heading ? HEADING_READING : readBlock(state, block, from), ancestors });
  });
  return blocks;
}

/** Walks the parser's own lists: a long note has thousands of blocks, and this happens on every key. */
function forEachBlock({ children, positions }: Tree, offset: number, visit: (block: Tree, from: number) => void): void {
  children.forEach((child, index) => {
    if (!(child instanceof Tree)) return;
    const from = offset + positions[index]!;
    // The parser may wrap runs of siblings in anonymous nodes. Opening them gives one flat
    // sequence of blocks; positions count from the parent, hence the running offset.
    if (child.type.isAnonymous) forEachBlock(child, from, visit);
    else visit(child, from);
  });
}

export function unitMatchesCriterion(unit: ContentUnit, criterion: ContentFilterCriterion): boolean {
  switch (criterion.kind) {
    case "callout":
      return unit.calloutType === criterion.type;
    case "highlight":
      return unit.hasHighlight;
    case "tag":
      return unit.tags.some(({ kind, tag }) => kind === "tag" && tag === criterion.tag);
    case "mention":
      return unit.tags.some(({ kind, tag }) => kind === "mention" && tag === criterion.mention);
  }
}

function readBlock(state: EditorState, block: Tree, blockFrom: number): BlockReading {
  const known = readings.get(block);
  if (known) return known;
  const units: ContentUnit[] = [];
  const starts: number[] = [];
  // A unit can begin before the text that is searched: for the item "- a #b" it runs from 0 to 6,
  // while the search starts at 2, behind the marker.
  const addUnit = (from: number, searched: SyntaxNode, calloutType: string | null = null) => {
    if (from === searched.to) return;
    units.push({ from, to: searched.to, calloutType, ...readText(state, searched, blockFrom) });
  };
  const read = (node: SyntaxNode) => {
    if (node.name === "BulletList" || node.name === "OrderedList") {
      for (const item of node.getChildren("ListItem")) {
        starts.push(item.from);
        const content = item.getChild("Task") ?? item.getChild("Paragraph");
        if (content) addUnit(item.from, content);
        // The outer unit ends with the item's own text, so the items of nested lists become units
        // of their own.
        for (let child = item.firstChild; child; child = child.nextSibling) {
          if (child.name === "BulletList" || child.name === "OrderedList") read(child);
        }
      }
      return;
    }
    starts.push(node.from);
    if (node.name === "Paragraph") addUnit(node.from, node);
    if (node.name === "Blockquote") {
      // The recursion enters only lists, so a quote that gets here is the whole block and begins
      // on the line at blockFrom.
      addUnit(node.from, node, parseCalloutLine(state.doc.lineAt(blockFrom).text)?.type ?? null);
    }
  };
  read(block.topNode);
  const reading = { units, starts };
  readings.set(block, reading);
  return reading;
}

function readText(state: EditorState, node: SyntaxNode, blockFrom: number): Pick<ContentUnit, "tags" | "hasHighlight"> {
  const text = state.sliceDoc(blockFrom + node.from, blockFrom + node.to);
  const mayHaveHighlight = text.includes("==");
  // Without any of these signs there is nothing to find, which saves walking the syntax nodes.
  if (!mayHaveHighlight && !text.includes("#") && !text.includes("@")) return { tags: [], hasHighlight: false };
  const excluded: TextRange[] = [];
  node.cursor().iterate(({ name, from, to }) => {
    if (!EXCLUDED.has(name)) return true;
    excluded.push({ from, to });
    return false;
  });
  // Excluded ranges count from the block, but findHighlights sees the text alone. In "- a `#b` #c"
  // the text starts at 2, so the code at 4 to 8 becomes 2 to 6.
  const within = ({ from, to }: TextRange) => ({ from: from - node.from, to: to - node.from });
  const collect = (pattern: RegExp, kind: UnitTag["kind"]) =>
    [...new Set(Array.from(matchesOutsideRanges(pattern, text, node.from, excluded), (match) => match[1]!))].map(
      (tag): UnitTag => ({ tag, kind }),
    );
  return {
    tags: [...collect(inlineTagPattern, "tag"), ...collect(inlineMentionPattern, "mention")],
    hasHighlight: mayHaveHighlight && findHighlights(text, excluded.map(within)).length > 0,
  };
}
