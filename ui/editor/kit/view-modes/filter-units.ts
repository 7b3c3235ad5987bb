import type { EditorState } from "@codemirror/state";
import type { SyntaxNode, Tree } from "@lezer/common";
import { inlineMentionPattern, inlineTagPattern } from "../../../note/text/inline-tags";
import type { ContentFilterCriterion, TextRange } from "../contracts/view-modes";
import { parseCalloutLine } from "../markdown/callouts";
import { HIGHLIGHT_PATTERN } from "../markdown/highlight-markup";
import { matchesOutsideRanges } from "../structure/fenced-lines";

export interface UnitTag {
  readonly tag: string;
  readonly kind: "tag" | "mention";
}

/** A piece of a note that a filter shows or hides as a whole. */
export interface ContentUnit extends TextRange {
  readonly calloutType: string | null;
  readonly tags: readonly UnitTag[];
  readonly hasHighlight: boolean;
  /** The headings that it stands below. */
  readonly ancestors: readonly TextRange[];
}

export interface SegmentedContent {
  readonly units: readonly ContentUnit[];
  /** Where blocks begin, in order. */
  readonly blockStarts: readonly number[];
}

/** A block as it reads wherever it stands: its offsets count from its own start. */
interface BlockReading {
  readonly units: readonly Omit<ContentUnit, "ancestors">[];
  readonly starts: readonly number[];
}

/** The parser keeps the blocks that an edit doesn't touch, so each is read once. */
const readings = new WeakMap<Tree, BlockReading>();

const HEADING = /^(?:ATX|Setext)Heading(\d)$/;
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
const highlightPattern = new RegExp(HIGHLIGHT_PATTERN, "g");

/** Cuts a note into paragraphs, list items and quotes, and reads what filters ask for. */
export function segmentContentUnits(state: EditorState, tree: Tree): SegmentedContent {
  const units: ContentUnit[] = [];
  const blockStarts: number[] = [];
  let headings: { readonly level: number; readonly range: TextRange }[] = [];
  let ancestors: readonly TextRange[] = [];
  for (let node = tree.topNode.firstChild; node; node = node.nextSibling) {
    const { from, to } = node;
    const heading = HEADING.exec(node.name);
    if (heading) {
      const level = Number(heading[1]);
      headings = [...headings.filter((above) => above.level < level), { level, range: { from, to } }];
      ancestors = headings.map(({ range }) => range);
      blockStarts.push(from);
      continue;
    }
    const reading = readBlock(state, node);
    for (const start of reading.starts) blockStarts.push(from + start);
    for (const unit of reading.units) {
      units.push({ ...unit, from: from + unit.from, to: from + unit.to, ancestors });
    }
  }
  return { units, blockStarts };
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

function readBlock(state: EditorState, block: SyntaxNode): BlockReading {
  const { tree } = block;
  const known = tree && readings.get(tree);
  if (known) return known;
  const units: Omit<ContentUnit, "ancestors">[] = [];
  const starts: number[] = [];
  const addUnit = (from: number, searched: SyntaxNode, calloutType: string | null = null) => {
    if (from === searched.to) return;
    units.push({
      from: from - block.from,
      to: searched.to - block.from,
      calloutType,
      ...readText(state, searched),
    });
  };
  const read = (node: SyntaxNode) => {
    if (node.name === "BulletList" || node.name === "OrderedList") {
      for (const item of node.getChildren("ListItem")) {
        starts.push(item.from - block.from);
        const content = item.getChild("Task") ?? item.getChild("Paragraph");
        if (content) addUnit(item.from, content);
        for (let child = item.firstChild; child; child = child.nextSibling) {
          if (child.name === "BulletList" || child.name === "OrderedList") read(child);
        }
      }
      return;
    }
    starts.push(node.from - block.from);
    if (node.name === "Paragraph") addUnit(node.from, node);
    if (node.name === "Blockquote") {
      addUnit(node.from, node, parseCalloutLine(state.doc.lineAt(node.from).text)?.type ?? null);
    }
  };
  read(block);
  const reading = { units, starts };
  if (tree) readings.set(tree, reading);
  return reading;
}

function readText(state: EditorState, node: SyntaxNode): Pick<ContentUnit, "tags" | "hasHighlight"> {
  const text = state.sliceDoc(node.from, node.to);
  const mayHaveHighlight = text.includes("==");
  if (!mayHaveHighlight && !text.includes("#") && !text.includes("@")) return { tags: [], hasHighlight: false };
  const excluded: TextRange[] = [];
  node.cursor().iterate(({ name, from, to }) => {
    if (!EXCLUDED.has(name)) return true;
    excluded.push({ from, to });
    return false;
  });
  const collect = (pattern: RegExp, kind: UnitTag["kind"]) =>
    Array.from(matchesOutsideRanges(pattern, text, node.from, excluded), (match) => ({ tag: match[1]!, kind }));
  return {
    tags: [...collect(inlineTagPattern, "tag"), ...collect(inlineMentionPattern, "mention")],
    hasHighlight: mayHaveHighlight && !matchesOutsideRanges(highlightPattern, text, node.from, excluded).next().done,
  };
}
