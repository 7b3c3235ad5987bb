import { syntaxTree, syntaxTreeAvailable } from "@codemirror/language";
import type { EditorState } from "@codemirror/state";
import type { Tree } from "@lezer/common";
import { inlineTagPattern } from "../../../note/text/inline-tags";
import type {
  ContentFilterCriterion,
  ContentFilterGap,
  ContentFilterSnapshot,
  TextRange,
  ZoomBounds,
} from "../contracts/view-modes";
import { CALLOUT_TYPES } from "../markdown/callouts";
import { getStructureIndex } from "../structure/structure-index";
import { type ContentBlock, segmentContentUnits, unitMatchesCriterion } from "./filter-units";
import { getFocusBounds } from "./focus-mode";

export interface ContentFilterState {
  readonly criterion: ContentFilterCriterion | null;
  readonly showAncestorHeadings: boolean;
  /** Gaps that somebody opened. */
  readonly revealed: readonly TextRange[];
}

export interface ContentFilterOptions extends Partial<ContentFilterState> {
  readonly scope?: TextRange | null;
}

/** A name that is read as a tag where it stands in a text, or one of those that other programs write. */
function isTagName(name: string): boolean {
  return /^[\w/.-]+$/.test(name) || Array.from(`#${name}`.matchAll(inlineTagPattern))[0]?.[1] === name;
}

/** A criterion as filters use it; null, for no filter, when it can't be one. */
export function normalizeFilterCriterion(value: unknown): ContentFilterCriterion | null {
  const { kind, type, tag, mention } = (value ?? {}) as Partial<Record<"kind" | "type" | "tag" | "mention", unknown>>;
  if (kind === "highlight") return { kind };
  if (kind === "callout") {
    const name = String(type ?? "")
      .trim()
      .toLowerCase();
    return CALLOUT_TYPES.some((callout) => callout.type === name) ? { kind, type: name } : null;
  }
  const readName = (name: unknown, sign: string) => {
    const text = String(name ?? "").trim();
    const bare = (text.startsWith(sign) ? text.slice(1) : text).trim();
    return isTagName(bare) ? bare : null;
  };
  if (kind === "tag") {
    const name = readName(tag, "#");
    return name === null ? null : { kind, tag: name };
  }
  if (kind === "mention") {
    const name = readName(mention, "@");
    return name === null ? null : { kind, mention: name };
  }
  return null;
}

/** What a filter shows of the document and what it leaves out. */
export function computeContentFilter(
  state: EditorState,
  { criterion, showAncestorHeadings, revealed = [], scope }: ContentFilterOptions,
): ContentFilterSnapshot {
  const wanted = normalizeFilterCriterion(criterion);
  const withHeadings = showAncestorHeadings !== false;
  const { matchCount, gaps } = wanted
    ? findGaps(state, wanted, withHeadings, resolveFilterScope(state, scope))
    : { matchCount: 0, gaps: [] };
  const isRevealed = (gap: TextRange) => revealed.some((range) => overlaps(range, gap));
  return {
    active: wanted !== null,
    criterion: wanted,
    showAncestorHeadings: withHeadings,
    matchCount,
    // Counted only for those who ask: a note without a filter has nobody who does.
    get tags() {
      return countContents(state).tags;
    },
    get callouts() {
      return countContents(state).callouts;
    },
    baseGaps: gaps,
    hiddenGaps: gaps.filter((gap) => !isRevealed(gap)),
    revealedGaps: gaps.filter(isRevealed),
    revealed,
  };
}

/** The text that a filter works on: a range asked for, the focused node, or everything. */
export function resolveFilterScope(state: EditorState, scope?: TextRange | null): TextRange {
  const { length } = state.doc;
  const isRange = Number.isSafeInteger(scope?.from) && Number.isSafeInteger(scope?.to);
  const { from, to } = (isRange ? scope : getFocusBounds(state)) ?? { from: 0, to: length };
  const clamp = (position: number) => Math.max(0, Math.min(position, length));
  return { from: clamp(from), to: clamp(to) };
}

export function overlaps(a: TextRange, b: TextRange): boolean {
  return a.from <= b.to && a.to >= b.from;
}

const contents = new WeakMap<Tree, readonly ContentBlock[]>();

function contentOf(state: EditorState): readonly ContentBlock[] {
  const tree = syntaxTree(state);
  let content = contents.get(tree);
  if (!content) {
    content = segmentContentUnits(state, tree);
    contents.set(tree, content);
  }
  return content;
}

type ContentCounts = Pick<ContentFilterSnapshot, "tags" | "callouts">;

const counts = new WeakMap<readonly ContentBlock[], ContentCounts>();

function countContents(state: EditorState): ContentCounts {
  const content = contentOf(state);
  let counted = counts.get(content);
  if (!counted) {
    counted = countUnits(content);
    counts.set(content, counted);
  }
  return counted;
}

interface TagCount {
  readonly tag: string;
  readonly kind?: "mention";
  count: number;
}

function countUnits(blocks: readonly ContentBlock[]): ContentCounts {
  const tags: TagCount[] = [];
  const byName = { tag: new Map<string, TagCount>(), mention: new Map<string, TagCount>() };
  const callouts = new Map<string, number>();
  for (const { reading } of blocks) {
    for (const unit of reading.units) {
      if (unit.calloutType) callouts.set(unit.calloutType, (callouts.get(unit.calloutType) ?? 0) + 1);
      for (const { tag, kind } of unit.tags) {
        let entry = byName[kind].get(tag);
        if (!entry) {
          entry = kind === "mention" ? { tag, kind, count: 0 } : { tag, count: 0 };
          byName[kind].set(tag, entry);
          tags.push(entry);
        }
        entry.count += 1;
      }
    }
  }
  return {
    tags,
    callouts: CALLOUT_TYPES.flatMap(({ type, label }) => {
      const count = callouts.get(type);
      return count ? [{ type, label, count }] : [];
    }),
  };
}

/** Lines counted from 1, both included. */
type LineRun = readonly [first: number, last: number];

function findGaps(
  state: EditorState,
  criterion: ContentFilterCriterion,
  showAncestorHeadings: boolean,
  scope: TextRange,
): { matchCount: number; gaps: ContentFilterGap[] } {
  const blockStarts: number[] = [];
  const visible: TextRange[] = visibleColumns(state);
  const headings = new Set<TextRange>();
  let matchCount = 0;
  for (const { from, reading, ancestors } of contentOf(state)) {
    for (const start of reading.starts) blockStarts.push(from + start);
    for (const unit of reading.units) {
      if (!unitMatchesCriterion(unit, criterion)) continue;
      const range = { from: from + unit.from, to: from + unit.to };
      if (!overlaps(range, scope)) continue;
      matchCount += 1;
      visible.push(range);
      if (showAncestorHeadings) for (const heading of ancestors) headings.add(heading);
    }
  }
  visible.push(...headings);
  // What the parser hasn't reached yet may match.
  const { length } = state.doc;
  if (!syntaxTreeAvailable(state, length)) visible.push({ from: syntaxTree(state).length, to: length });
  const runs = joinAdjacent(visible).map(
    ({ from, to }): LineRun => [state.doc.lineAt(from).number, state.doc.lineAt(to).number],
  );
  return { matchCount, gaps: collectFilterGaps(state, runs, scope, blockStarts) };
}

/** Items stand line below line. Looking up the lines of each would take longer than all the rest of a key. */
function joinAdjacent(ranges: readonly TextRange[]): TextRange[] {
  const joined: { from: number; to: number }[] = [];
  for (const { from, to } of [...ranges].sort((a, b) => a.from - b.from)) {
    const last = joined.at(-1);
    if (last && from <= last.to + 1) last.to = Math.max(last.to, to);
    else joined.push({ from, to });
  }
  return joined;
}

/** Column regions stay whole. With a node focused, only those that belong to it. */
function visibleColumns(state: EditorState): TextRange[] {
  const index = getStructureIndex(state);
  if (index.columnsMarkerLineNumbers.size === 0) return [];
  const focus: ZoomBounds | null = getFocusBounds(state);
  return index.columnsDocument.regions.flatMap(({ sourceRange, columns }) => {
    const isShown =
      !focus ||
      (sourceRange.from >= focus.from &&
        sourceRange.to <= focus.to &&
        !columns.some(({ contentRange: { from, to } }) => focus.rootFrom >= from && focus.rootFrom <= to));
    return isShown ? [{ from: sourceRange.from, to: sourceRange.to }] : [];
  });
}

/** The lines of a scope that none of the runs covers, as far as there is anything on them. */
export function collectFilterGaps(
  { doc }: EditorState,
  visible: readonly LineRun[],
  scope: TextRange,
  blockStarts: readonly number[],
): ContentFilterGap[] {
  const gaps: ContentFilterGap[] = [];
  const addGap = (first: number, last: number) => {
    if (first > last) return;
    const { from } = doc.line(first);
    const { to } = doc.line(last);
    const contentUnitCount = countBefore(blockStarts, to + 1) - countBefore(blockStarts, from);
    if (contentUnitCount > 0 || hasText(doc.iterRange(from, to))) gaps.push({ from, to, contentUnitCount });
  };
  let next = doc.lineAt(scope.from).number;
  const end = doc.lineAt(scope.to).number;
  for (const [first, last] of [...visible].sort((a, b) => a[0] - b[0])) {
    if (first > end) break;
    addGap(next, first - 1);
    next = Math.max(next, last + 1);
  }
  addGap(next, end);
  return gaps;
}

function hasText(parts: Iterable<string>): boolean {
  for (const part of parts) if (/\S/.test(part)) return true;
  return false;
}

/** How many of the sorted numbers are smaller. */
function countBefore(numbers: readonly number[], limit: number): number {
  let low = 0;
  let high = numbers.length;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (numbers[middle]! < limit) low = middle + 1;
    else high = middle;
  }
  return low;
}
