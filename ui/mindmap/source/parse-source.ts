/*
 * Turns a note's text into a model of nested headings, fences, columns and anchors, with offsets
 * into the unchanged text. Sizes are measured first, and a text over a limit gets an empty model.
 * Otherwise one pass over the lines gathers headings, fences and anchored lines; the anchors of
 * the whole note are then counted before the headings are built, because an anchor names a heading
 * only if its id occurs once. Lines count from zero, and the ends of ranges are exclusive. The
 * latest model is kept for the next call with the same text.
 */
import { utf8Length } from "../../../shared/fs/paths";
import { describeColumnsStructure } from "../../editor/note-editor/blocks/columns-structure";
import { resemblesColumnMarker } from "../../note/structure/column-format";
import { type Fence, ITEM_FENCE } from "../../note/text/fences";
import { classifyMarkdownLine, computeHeadingExtents } from "../../note/text/headings";
import { beginsComment } from "../../note/text/raw-blocks";
import { ANCHOR_PREFIX } from "../contracts/ids";
import type {
  MindmapAnchorStatus,
  MindmapAnchorUse,
  MindmapFenceRange,
  MindmapHeadingRecord,
  MindmapSizeDiagnostic,
  MindmapSourceModel,
  SourceRange,
} from "../contracts/source";
import { type AnchorToken, anchorsInLine, branchColorOf, withoutAnchors } from "./anchors-in-line";
import { MAX_SOURCE_BYTES, MAX_SOURCE_LINES } from "./limits";

/**
 * Held weakly, so a large note can be freed once nobody uses its model. The next call then simply
 * parses again.
 */
let latest: WeakRef<MindmapSourceModel> | null = null;

/** Reads a note's text as a mind map. It runs for each key that is typed in a label. */
export function parseMindmapSource(content: string, revision: number): MindmapSourceModel {
  // A command reads its new text before it writes it, and the map reads it again right after.
  const known = latest?.deref();
  // Equal text under another revision gets a shallow copy: headings, fences and anchors are the
  // same objects as before, so they must not be changed by whoever holds them.
  const source = known?.content === content ? Object.freeze({ ...known, revision }) : parseContent(content, revision);
  latest = new WeakRef(source);
  return source;
}

function parseContent(content: string, revision: number): MindmapSourceModel {
  const reasons = measureExcess(content);
  if (reasons.length > 0) return tooLargeSource(content, revision, reasons);
  const lines = scanLines(content);
  const anchors = collectAnchors(lines);
  const columns = resemblesColumnMarker(content) ? describeColumnsStructure(content) : NO_COLUMNS;
  const headings = buildHeadings(lines, content.length, anchors);
  return Object.freeze({
    status: "ready",
    content,
    revision,
    rootRange: { from: 0, to: content.length, lineStart: 0, lineEnd: lines.count },
    headings,
    protectedRanges: lines.fences,
    ...columns,
    anchors,
  });
}

const NO_COLUMNS = Object.freeze({ columnRegions: [], columnMarkers: [], diagnostics: [] });

function measureExcess(content: string): MindmapSizeDiagnostic["reasons"] {
  const reasons: ("utf8-bytes" | "line-count")[] = [];
  // A character takes one to three bytes for each unit of its string, which settles nearly every text.
  const isLong =
    content.length > MAX_SOURCE_BYTES ||
    (content.length * 3 > MAX_SOURCE_BYTES && utf8Length(content) > MAX_SOURCE_BYTES);
  if (isLong) reasons.push("utf8-bytes");
  // A text of n units has at most n + 1 lines, so a shorter one can't exceed the limit and isn't
  // counted.
  if (content.length >= MAX_SOURCE_LINES && countLines(content) > MAX_SOURCE_LINES) reasons.push("line-count");
  return reasons;
}

function countLines(content: string): number {
  // Starts at one because line feeds separate lines: an empty text has one line, and a final line
  // feed adds an empty one. The scan below counts the same way.
  let count = 1;
  for (let at = content.indexOf("\n"); at >= 0; at = content.indexOf("\n", at + 1)) count += 1;
  return count;
}

function tooLargeSource(
  content: string,
  revision: number,
  reasons: MindmapSizeDiagnostic["reasons"],
): MindmapSourceModel {
  const range = { from: 0, to: content.length, lineStart: 0, lineEnd: countLines(content) };
  const message = `Mind-map source exceeds the ${MAX_SOURCE_BYTES}-byte or ${MAX_SOURCE_LINES}-line admission limit.`;
  return Object.freeze({
    status: "too-large",
    content,
    revision,
    rootRange: range,
    headings: [],
    protectedRanges: [],
    columnRegions: [],
    columnMarkers: [],
    diagnostics: [{ code: "mindmap-source-too-large", message, range, reasons }],
    anchors: new Map<string, MindmapAnchorUse>(),
  });
}

/**
 * The range stops before the line ending, while end lies behind it. On the last line of a text
 * both are the same.
 */
interface HeadingLine {
  readonly level: number;
  readonly text: string;
  readonly lineStart: number;
  readonly range: SourceRange;
  /** Where the next line begins. */
  readonly end: number;
}

interface ScannedLines {
  readonly count: number;
  readonly headings: readonly HeadingLine[];
  readonly fences: readonly MindmapFenceRange[];
  readonly anchoredLines: readonly AnchoredLine[];
}

interface AnchoredLine {
  readonly tokens: readonly AnchorToken[];
  /** Its heading's place among the headings, or null. */
  readonly headingIndex: number | null;
}

/**
 * Finds the lines that matter by their first characters, and cuts only those out of the text. The rules for each are
 * those of `scanFencesAndHeadings`.
 */
function scanLines(content: string): ScannedLines {
  const headings: HeadingLine[] = [];
  const fences: MindmapFenceRange[] = [];
  const anchoredLines: AnchoredLine[] = [];
  // The fence is the classifier's state, passed in with one line and taken back for the next; open
  // remembers where that code began, for its range.
  let open: { readonly fence: Fence; readonly from: number; readonly lineStart: number } | null = null;
  let fence: Fence | null = null;
  // Where such code ends, any line may tell.
  const hasItemFences = ITEM_FENCE.test(content);
  // Both positions only move forward. A line before them is passed over by comparing numbers, and
  // the text isn't searched again for each line.
  let nextComment = content.indexOf("<!--");
  let nextCaret = content.indexOf("^");
  /** Where the last comment of several lines ends. */
  let commentEnd = -1;
  // Keeps unclosed comments cheap: behind the last closing mark no search for one is started, and
  // before it a search surely finds one.
  const lastCommentEnd = content.lastIndexOf("-->");
  let start = 0;
  for (let line = 0; ; line += 1) {
    const lineFeed = content.indexOf("\n", start);
    const end = lineFeed < 0 ? content.length : lineFeed + 1;
    let first = start;
    // Three blanks of indentation are allowed. With a fourth, the sign is itself a blank and the
    // line can't be a heading or open a fence here.
    while (first < start + 3 && content.charCodeAt(first) === SPACE) first += 1;
    const sign = content.charCodeAt(first);
    const mayMatter = hasItemFences || sign === HASH || sign === BACKTICK || sign === TILDE;
    const mayHoldAnchor = (nextComment >= 0 && nextComment < end) || (nextCaret >= 0 && nextCaret < end);
    // A comment's end is the offset of its closing mark, so the line that holds the mark starts
    // before it and is skipped too. Reading resumes on the line after.
    if (start > commentEnd && (mayMatter || mayHoldAnchor)) {
      const hasReturn = lineFeed > start && content.charCodeAt(lineFeed - 1) === RETURN;
      const contentEnd = lineFeed < 0 ? content.length : hasReturn ? lineFeed - 1 : lineFeed;
      const text = content.slice(start, contentEnd);
      const range = { from: start, to: contentEnd, lineStart: line, lineEnd: line + 1 };
      const { heading, fenced, opens, closes, openFence } = classifyMarkdownLine(text, fence);
      fence = openFence;
      // Inside code an opening mark is plain text, so a comment may begin only where no fence is
      // open, before or after this line.
      if (mayHoldAnchor && end <= lastCommentEnd && !fenced && !fence && beginsComment(text)) {
        commentEnd = content.indexOf("-->", end);
      }
      if (mayHoldAnchor) {
        const tokens = fenced ? [] : anchorsInLine(text);
        // The heading is added to the list further down, so the list's length is already its
        // place. Moving that push above this line would shift all these indexes by one.
        if (tokens.length > 0) anchoredLines.push({ tokens, headingIndex: heading ? headings.length : null });
        // Runs for fenced lines as well, or the position would stand still. After a skipped
        // comment it may lie behind the line; that line is then read once for nothing, and the
        // position catches up.
        if (nextComment >= 0 && nextComment < end) nextComment = content.indexOf("<!--", end);
        if (nextCaret >= 0 && nextCaret < end) nextCaret = content.indexOf("^", end);
      }
      if (heading) headings.push({ level: heading.level, text: heading.text, lineStart: line, range, end });
      if (opens) open = { fence: openFence!, from: start, lineStart: line };
      else if (open && closes) {
        fences.push(fenceRange(open, end, line + 1, true));
        open = null;
      }
    }
    // The only way out of the loop. Code that is still open here reaches to the end of the text
    // and is marked as not closed.
    if (lineFeed < 0) {
      if (open) fences.push(fenceRange(open, content.length, line + 1, false));
      return { count: line + 1, headings, fences, anchoredLines };
    }
    start = end;
  }
}

function fenceRange(
  { fence, from, lineStart }: { readonly fence: Fence; readonly from: number; readonly lineStart: number },
  to: number,
  lineEnd: number,
  closed: boolean,
): MindmapFenceRange {
  return { kind: "fence", range: { from, to, lineStart, lineEnd }, closed, fence };
}

const SPACE = 0x20;
const HASH = 0x23;
const BACKTICK = 0x60;
const TILDE = 0x7e;
const RETURN = 0x0d;

function collectAnchors({ anchoredLines }: ScannedLines): ReadonlyMap<string, MindmapAnchorUse> {
  const uses = new Map<string, { count: number; headingIndexes: number[] }>();
  for (const { tokens, headingIndex } of anchoredLines) {
    for (const { id } of tokens) {
      const use = uses.get(id) ?? { count: 0, headingIndexes: [] };
      use.count += 1;
      // Lines come in order, so comparing with the last index is enough to list a heading once. A
      // heading with the same id twice counts 2 uses but has one index, which makes the id
      // ambiguous.
      if (headingIndex !== null && use.headingIndexes.at(-1) !== headingIndex) use.headingIndexes.push(headingIndex);
      uses.set(id, use);
    }
  }
  return uses;
}

function buildHeadings(
  { headings, count, anchoredLines }: ScannedLines,
  length: number,
  anchors: ReadonlyMap<string, MindmapAnchorUse>,
): readonly MindmapHeadingRecord[] {
  const { bodyEnd, sectionEnd } = computeHeadingExtents(headings, count);
  // Lines that aren't headings all fall under the key null and overwrite each other there. Lookups
  // use a heading's index, so they never meet that entry.
  const tokensOf = new Map(anchoredLines.map(({ headingIndex, tokens }) => [headingIndex, tokens]));
  const offsetOfLine = new Map(headings.map(({ lineStart, range }) => [lineStart, range.from]));
  // Bodies and sections end right before a heading or with the text, so the next heading's offset,
  // or else the length, is the end. In "# A\n## B" the body of A runs from 4 to 4 and is empty.
  const rangeTo = (from: number, lineStart: number, lastLine: number): SourceRange => ({
    from,
    to: offsetOfLine.get(lastLine + 1) ?? length,
    lineStart,
    lineEnd: lastLine + 1,
  });
  // Each record receives its array while it is still empty, and later headings add their keys to
  // that same array. A copy in the record would lose them.
  const childrenOf = headings.map((): string[] => []);
  const above: number[] = [];
  return headings.map((heading, sourceIndex) => {
    const { level, text: sourceText, lineStart, range, end } = heading;
    // Leaves only headings of a smaller level, so the last one is the parent. For levels 1, 3, 2,
    // 1 the stack holds 0, then 0 1, then 0 2, then 3.
    while (above.length > 0 && headings[above.at(-1)!]!.level >= level) above.pop();
    const parentIndex = above.at(-1) ?? null;
    above.push(sourceIndex);
    const key = headingKey(sourceIndex);
    if (parentIndex !== null) childrenOf[parentIndex]!.push(key);
    const tokens = tokensOf.get(sourceIndex);
    const anchor = tokens ? anchorStatus(tokens, sourceIndex, anchors) : NO_ANCHOR;
    return {
      sourceIndex,
      key,
      id: anchor.status === "unique" ? ANCHOR_PREFIX + anchor.id : null,
      level,
      sourceText,
      text: tokens ? withoutAnchors(sourceText) : sourceText,
      color: tokens ? branchColorOf(tokens) : null,
      anchor,
      parentIndex,
      parentId: parentIndex === null ? null : headingKey(parentIndex),
      children: childrenOf[sourceIndex]!,
      lineStart,
      lineEnd: bodyEnd[sourceIndex]!,
      sectionEnd: sectionEnd[sourceIndex]!,
      headingRange: range,
      bodyRange: rangeTo(end, lineStart + 1, bodyEnd[sourceIndex]!),
      fullSectionRange: rangeTo(range.from, lineStart, sectionEnd[sourceIndex]!),
    };
  });
}

/**
 * Depends on the place alone: a heading added further up changes the keys of all that follow. The
 * anchor's id is what stays with a heading.
 */
export function headingKey(sourceIndex: number): string {
  return `heading:${sourceIndex}`;
}

const NO_ANCHOR: MindmapAnchorStatus = Object.freeze({
  status: "none",
  id: null,
  otherIds: [],
});

/**
 * The anchor that names a heading, if one of its line is the only one of its id. One that was written for a link or by
 * another program goes before the map's own: the latter may have been added for a colour alone.
 */
function anchorStatus(
  tokens: readonly AnchorToken[],
  sourceIndex: number,
  anchors: ReadonlyMap<string, MindmapAnchorUse>,
): MindmapAnchorStatus {
  const unique = tokens.filter(({ id }) => anchors.get(id)?.count === 1);
  // Without a unique anchor the heading still reports an id, marked as ambiguous, and gets no id
  // of its own from it.
  const named = preferredAnchor(unique) ?? preferredAnchor(tokens);
  if (!named) return NO_ANCHOR;
  const isUnique = unique.length > 0;
  // An id that stands in several headings belongs to the first of them. If nothing here is unique,
  // the named id stays among the others, so the first heading can still be found by it.
  const first = tokens.filter(({ id }) => anchors.get(id)?.headingIndexes[0] === sourceIndex);
  return {
    status: isUnique ? "unique" : "ambiguous",
    id: named.id,
    otherIds: first.flatMap((token) => (isUnique && token === named ? [] : token.id)),
  };
}

/**
 * The last link anchor wins, then the plain one at the line's end; only the map's own anchors
 * remain after that, and the first is taken. An empty list gives undefined.
 */
function preferredAnchor(tokens: readonly AnchorToken[]): AnchorToken | undefined {
  return (
    tokens.findLast(({ format }) => format === "quimbel") ??
    tokens.find(({ format }) => format === "obsidian") ??
    tokens[0]
  );
}
