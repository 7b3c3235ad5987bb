/*
 * Turns lines of a note into a tree of blocks by reading them from top to bottom, and asks the
 * syntax tree for what the lines alone can't tell. Intervals are first split at the lines to skip;
 * one scanner, which has indexed kept blocks and syntax nodes by their first line, then goes
 * through each part. At a line that isn't blank it tries its readers in a fixed order, takes the
 * first answer and goes on behind that block. Nesting comes from indentation: a block hangs below
 * the nearest one above it in its part that stands further left.
 */
import type { Tree } from "@lezer/common";
import type { SourceLine, SourceRange } from "../../../note/text/source-lines";
import { parseCalloutLine } from "../../kit/markdown/callouts";
import { indentWidth } from "../../kit/structure/list-lines";
import type { BlockInterval, DetectBlocksOptions, EditorBlockUnit, LineEditRange, ProtectedBlock } from "./contracts";
import {
  classifyEmbedLine,
  codeBlockLabel,
  htmlEnd,
  isBlankLine,
  isIndentedLine,
  isParagraphLine,
  isQuoteLine,
  readListLine,
  tableEnd,
} from "./line-kinds";

/** Cuts stretches of a note into its blocks, as outlines and mind maps show them. */
export function detectEditorBlocks(options: DetectBlocksOptions): EditorBlockUnit[] {
  // One scanner serves all intervals, so the tree is walked only once. Nesting starts over in each
  // part, though: a block behind a skipped line never becomes a child of one before it.
  const scanner = new BlockScanner(options);
  return options.intervals.flatMap((interval) =>
    withoutSkippedLines(interval, options.skipLines ?? NO_LINES).flatMap((part) => scanner.scan(part)),
  );
}

/** Every block of a tree, each before those below it. */
export function flattenEditorBlocks(units: readonly EditorBlockUnit[]): EditorBlockUnit[] {
  return units.flatMap((unit) => [unit, ...flattenEditorBlocks(unit.children)]);
}

const NO_LINES: ReadonlySet<number> = new Set();

/** A block while its parent isn't known yet. */
type UnitDraft = Pick<EditorBlockUnit, "kind" | "label" | "text" | "marker" | "task" | "edit"> & {
  /** One past its last line. */
  readonly end: number;
  /**
   * Set by list items alone; for other blocks `scan` measures the first line.
   */
  readonly indent?: number;
};

/**
 * Children turn up after their parent was made, so the scanner has to add to lists that its
 * callers get as read-only.
 */
type WritableUnit = { -readonly [K in keyof EditorBlockUnit]: EditorBlockUnit[K] } & { children: WritableUnit[] };

/**
 * Each reader gets a line that isn't blank and returns an `end` past that line, but not past the
 * part. This keeps `scan` moving and the blocks from overlapping.
 */
class BlockScanner {
  private readonly lines: readonly SourceLine[];
  /**
   * A kept block is found only when a scan arrives at its first line; a part that begins further
   * down in it takes no notice of it.
   */
  private readonly protectedByLine: ReadonlyMap<number, ProtectedBlock>;
  private readonly syntaxByLine: ReadonlyMap<number, SyntaxBlock>;
  /** The end of each formula that begins behind the sign of a list item, by its first line. */
  private readonly formulaEnds: ReadonlyMap<number, number>;
  private readonly skipLines: ReadonlySet<number>;

  constructor(private readonly options: DetectBlocksOptions) {
    this.lines = options.lines;
    this.skipLines = options.skipLines ?? NO_LINES;
    this.protectedByLine = firstByLine(options.protectedBlocks ?? []);
    const { blocks, formulas } = collectSyntaxBlocks(options);
    this.syntaxByLine = firstByLine(blocks);
    this.formulaEnds = new Map(formulas.map(({ lineStart, lineEnd }) => [lineStart, lineEnd]));
  }

  scan({ fromLine, toLine, parentId }: BlockInterval): EditorBlockUnit[] {
    const top: WritableUnit[] = [];
    // The last block and those it stands in, each further right than the one before it. Blank
    // lines leave this as it is, so a child may follow its parent after a gap.
    const open: { readonly unit: WritableUnit; readonly indent: number }[] = [];
    const end = Math.min(toLine, this.lines.length);
    for (let line = fromLine; line < end; ) {
      const text = this.lines[line]!.text;
      if (isBlankLine(text)) {
        line += 1;
        continue;
      }
      const { end: next, indent = indentWidth(text), ...draft } = this.readBlock(line, end);
      // With "- a", "  - b" and "- c" the indents are 0, 2 and 0: b goes below a, and c closes
      // both. Equal indents make siblings, hence `>=`.
      while (open.length > 0 && open.at(-1)!.indent >= indent) open.pop();
      const parent = open.at(-1)?.unit;
      const unit = this.createUnit(draft, line, next, parent?.id ?? parentId);
      (parent?.children ?? top).push(unit);
      open.push({ unit, indent });
      line = next;
    }
    return top;
  }

  private createUnit(
    draft: Omit<UnitDraft, "end" | "indent">,
    first: number,
    end: number,
    parentId: string,
  ): WritableUnit {
    const displayRange = rangeOfLines(this.lines, first, end);
    // The tree may cover only the start of the note. What lies beyond it can still turn out to be
    // something else, so `edit` is overridden with null, which works only because it is spread
    // last.
    const isProvisional = displayRange.to > this.options.tree.length;
    return {
      ...draft,
      id: this.options.nextId(),
      parentId,
      displayRange,
      children: [],
      ...(isProvisional && { provisional: true, edit: null }),
    };
  }

  private readBlock(line: number, end: number): UnitDraft {
    const text = this.lines[line]!.text;
    const kept = this.protectedByLine.get(line);
    if (kept) {
      const label = kept.label ?? codeBlockLabel(text, kept.incomplete);
      // A skipped line inside a kept block ends the part, and so the block. The lower bound makes
      // it one line at least, whatever range the caller gave.
      return { kind: kept.kind, label, text: "", end: Math.max(Math.min(kept.lineEnd, end), line + 1) };
    }
    // Where several readers would accept a line, this order decides its kind. The paragraph has to
    // be last, since it takes any line.
    return (
      this.readIndentedCode(line, end) ??
      this.readSyntaxBlock(line, end) ??
      this.readQuote(line, end) ??
      this.readEmbed(line) ??
      this.readListItem(line, end) ??
      this.readParagraph(line, end)
    );
  }

  private readIndentedCode(first: number, end: number): UnitDraft | null {
    const { text } = this.lines[first]!;
    if (!isIndentedLine(text)) return null;
    // The search goes beyond the start of the part, because text above it still decides whether an
    // indented line can be code.
    let above = first - 1;
    while (above >= 0 && isIndentedLine(this.lines[above]!.text)) above -= 1;
    // Code can't begin inside a paragraph.
    if (above >= 0 && isParagraphLine(this.lines[above]!.text)) return null;
    if (this.isPartOfItem(first)) return null;
    // Blank lines between indented ones belong to the code, those at its end don't: "    x", "", "
    // y", "" makes a block of three lines.
    let next = first + 1;
    while (next < end && /^(?:\s*$| {4}|\t)/.test(this.lines[next]!.text)) next += 1;
    while (isBlankLine(this.lines[next - 1]!.text)) next -= 1;
    return { kind: "code", label: "Code", text: "", end: next };
  }

  /** Further right than an item, a text belongs to that, also behind the items in it, or below another text of it. */
  private isPartOfItem(line: number): boolean {
    // Going up, only lines further left than all those met so far count. Take "- a", "  b" and "
    // x" with blank lines between: from x at 6 the search meets b at 2, then the item at 0. As b
    // is another text, x would need an indent below 0 + 1 + 1 + 4 = 6 to belong to the item, so it
    // is code.
    const indent = indentWidth(this.lines[line]!.text);
    let least = indent;
    let isBelowText = false;
    for (let above = line - 1; above >= 0 && least > 0; above -= 1) {
      const { text } = this.lines[above]!;
      if (isBlankLine(text) || indentWidth(text) >= least) continue;
      const item = readListLine(text);
      // Four more than the texts of the item have make code of it.
      if (item) return !isBelowText || indent < item.indent + item.marker.length + 1 + 4;
      least = indentWidth(text);
      isBelowText = true;
    }
    return false;
  }

  /** A table, code or HTML: whichever reading of the line reaches furthest. */
  private readSyntaxBlock(line: number, end: number): UnitDraft | null {
    const syntax = this.syntaxByLine.get(line);
    // The readers for tables and HTML need no tree, so they also answer where the parser hasn't
    // got to. Null means no such block, and on a tie the earlier entry wins.
    const candidates = [
      { kind: "table", end: tableEnd(this.lines, line, end) },
      { kind: syntax?.kind ?? "code", end: syntax?.lineEnd ?? null },
      { kind: "html", end: htmlEnd(this.lines, line) },
    ];
    let best: { kind: string; end: number } | null = null;
    for (const { kind, end: reach } of candidates)
      if (reach !== null && reach > (best?.end ?? 0)) best = { kind, end: reach };
    if (!best) return null;
    const next = Math.max(Math.min(best.end, end), line + 1);
    const label =
      best.kind === "math"
        ? formulaLabel(this.lines.slice(line, next))
        : ({ table: "Table", html: "HTML" }[best.kind] ?? codeBlockLabel(this.lines[line]!.text));
    return { kind: best.kind, label, text: "", end: next };
  }

  private readQuote(first: number, end: number): UnitDraft | null {
    const { text } = this.lines[first]!;
    if (!isQuoteLine(text)) return null;
    let next = first + 1;
    while (next < end && isQuoteLine(this.lines[next]!.text)) next += 1;
    // A line without the sign can still continue the quote, as "c" does below "> b". Only the tree
    // can tell, so this ends at the first line that it doesn't place in a quote.
    while (next < end && !isBlankLine(this.lines[next]!.text) && this.isInside(next, "Blockquote")) next += 1;
    const quoted = this.lines.slice(first, next).map((line) => line.text.replace(/^\s*> ?/, ""));
    const callout = parseCalloutLine(text);
    if (!callout) return { kind: "quote", label: "Quote", text: quoted.join("\n"), end: next };
    // The first line keeps only what follows the marker. A callout without a title therefore has a
    // text that begins with a line break, such as "\nx".
    quoted[0] = text.slice(callout.markerEnd);
    return {
      kind: "callout",
      label: `Callout: ${callout.title || callout.type}`,
      text: quoted.join("\n"),
      end: next,
      ...(this.options.lineUnits && { edit: calloutBodyEditRange(this.lines, first + 1, next) }),
    };
  }

  private readEmbed(line: number): UnitDraft | null {
    const embed = classifyEmbedLine(this.lines[line]!.text);
    return embed && { ...embed, text: "", end: line + 1 };
  }

  private readListItem(first: number, end: number): UnitDraft | null {
    const item = readListLine(this.lines[first]!.text);
    if (!item) return null;
    const draft = {
      kind: "list-item",
      label: "List item",
      marker: item.marker,
      task: item.checked === null ? null : { checked: item.checked, interactive: false as const },
      indent: item.indent,
    };
    // A formula that opens behind the sign belongs to the item down to its last line, even where
    // its lines aren't indented.
    let next = Math.min(this.formulaEnds.get(first) ?? first + 1, end);
    const texts = [item.text, ...this.lines.slice(first + 1, next).map(({ text }) => text.trim())];
    if (this.options.lineUnits) {
      // An edit range covers one line, so an item with a longer formula gets none.
      const edit = next > first + 1 ? null : lineEditRange(this.lines[first]!, item.textFrom);
      return { ...draft, text: texts.join("\n"), end: next, edit };
    }
    let hasBlank = false;
    for (; next < end; next += 1) {
      const { text } = this.lines[next]!;
      if (isBlankLine(text)) {
        hasBlank = true;
        continue;
      }
      // The tree alone isn't enough here: Markdown also counts an unindented line right below an
      // item as part of it, while here such a line becomes a block beside the item.
      const ends =
        hasBlank || indentWidth(text) <= item.indent || this.startsBlock(next) || !this.isInside(next, "ListItem");
      if (ends) break;
      texts.push(text.trim());
    }
    // Blank lines behind the item are within its range, as the loop passes over them before the
    // next text ends it.
    return { ...draft, text: texts.join("\n"), end: next };
  }

  private readParagraph(first: number, end: number): UnitDraft {
    const line = this.lines[first]!;
    const draft = { kind: "paragraph", label: "Paragraph" };
    if (this.options.lineUnits) {
      const edit = lineEditRange(line, line.text.length - line.text.trimStart().length);
      return { ...draft, text: line.text.trim(), end: first + 1, edit };
    }
    const indent = indentWidth(line.text);
    let next = first + 1;
    while (next < end) {
      const { text } = this.lines[next]!;
      // A change of indent ends the paragraph, so that "  b" below "a" can become its child.
      // Embeds are checked here and not in `startsBlock`, so one on a continuation line of a list
      // item stays in the text of that item.
      if (isBlankLine(text) || indentWidth(text) !== indent || this.startsBlock(next) || classifyEmbedLine(text)) break;
      next += 1;
    }
    const texts = this.lines.slice(first, next).map(({ text }) => text.trim());
    return { ...draft, text: texts.join("\n"), end: next };
  }

  /** Whether a line ends the text before it, whatever that is. */
  private startsBlock(line: number): boolean {
    const { text } = this.lines[line]!;
    if (this.protectedByLine.has(line) || this.syntaxByLine.has(line) || this.skipLines.has(line)) return true;
    return readListLine(text) !== null || isQuoteLine(text) || htmlEnd(this.lines, line) !== null;
  }

  private isInside(line: number, name: string): boolean {
    if (this.skipLines.has(line)) return false;
    // The side 1 prefers a node that begins at the line start over one that ends there. Any node
    // of that name around it will do, not just the block being read.
    let node: ReturnType<Tree["resolveInner"]> | null = this.options.tree.resolveInner(this.lines[line]!.start, 1);
    while (node && node.name !== name) node = node.parent;
    return node !== null;
  }
}

interface SyntaxBlock extends SourceRange {
  readonly kind: "table" | "html" | "code" | "math";
}

const SYNTAX_KINDS: Readonly<Record<string, SyntaxBlock["kind"]>> = {
  Table: "table",
  HTMLBlock: "html",
  CodeBlock: "code",
  FencedCode: "code",
  BlockMath: "math",
};

/** What the parser knows better than the lines; the longest of those that begin together comes first. */
function collectSyntaxBlocks({ tree, lines, syntaxRange }: DetectBlocksOptions) {
  const blocks: SyntaxBlock[] = [];
  const formulas: SourceRange[] = [];
  tree.iterate({
    ...syntaxRange,
    enter({ name, from, to }) {
      const kind = SYNTAX_KINDS[name];
      if (!kind) return;
      const first = lineAtOffset(lines, from);
      // `to` is exclusive. A node that ends behind a line break would otherwise count the next
      // line as its own.
      const last = lineAtOffset(lines, Math.max(from, to - 1));
      const range = rangeOfLines(lines, first, last + 1);
      // A formula in one line is text like other, and one behind the sign of a quote or a list belongs to that.
      if (kind !== "math") blocks.push({ kind, ...range });
      else if (first !== last) {
        if (isBlankLine(textBefore(lines[first]!, from))) blocks.push({ kind, ...range });
        else formulas.push(range);
      }
    },
  });
  // Ranges were widened to whole lines, so nodes that begin on one line have the same `from`.
  // `firstByLine` keeps the first of them, which makes this order matter.
  return { blocks: blocks.sort((a, b) => a.from - b.from || b.to - a.to), formulas };
}

function textBefore({ text, start }: SourceLine, offset: number): string {
  return text.slice(0, offset - start);
}

/** The formula itself, which tells more than its kind. */
function formulaLabel(lines: readonly SourceLine[]): string {
  // "$$", "x", "+ y", "$$" gives "x + y"; a formula without content falls back to the plain word.
  const formula = lines.map(({ text }) => text.replaceAll("$$", "").trim()).filter((text) => text !== "");
  return formula.join(" ") || "Formula";
}

function lineAtOffset(lines: readonly SourceLine[], offset: number): number {
  let low = 0;
  let high = lines.length - 1;
  while (low < high) {
    const middle = (low + high + 1) >> 1;
    if (lines[middle]!.start <= offset) low = middle;
    else high = middle - 1;
  }
  return low;
}

function rangeOfLines(lines: readonly SourceLine[], lineStart: number, lineEnd: number): SourceRange {
  // `lineEnd` is exclusive, so there must be at least one line. The break behind the last one is
  // left out.
  return { from: lines[lineStart]!.start, to: lines[lineEnd - 1]!.contentEnd, lineStart, lineEnd };
}

function firstByLine<T extends SourceRange>(blocks: readonly T[]): Map<number, T> {
  const byLine = new Map<number, T>();
  for (const block of blocks) if (!byLine.has(block.lineStart)) byLine.set(block.lineStart, block);
  return byLine;
}

function withoutSkippedLines(
  { fromLine, toLine, parentId }: BlockInterval,
  skipped: ReadonlySet<number>,
): BlockInterval[] {
  const parts: BlockInterval[] = [];
  let start = fromLine;
  for (const line of [...skipped].filter((one) => one >= fromLine && one < toLine).sort((a, b) => a - b)) {
    if (line > start) parts.push({ fromLine: start, toLine: line, parentId });
    start = line + 1;
  }
  if (toLine > start) parts.push({ fromLine: start, toLine, parentId });
  return parts;
}

/**
 * The form with a bare `^` needs a space before it, so "x^2" keeps its end. The lookbehind lets a
 * match begin only at the start of a run of blanks, which spares a retry at each of them.
 */
const TRAILING_ANCHOR =
  /(?<![ \t])(?:[ \t]*<!--(?:\^=[\w-]{8,}|mm:[a-z\d]{2,16}(?: bg=#[a-f\d]{6})?)-->|[ \t]+\^[a-z\d-]+)[ \t]*$/i;

/** The text of a line without its anchors; null where hidden text stands between. */
function lineEditRange(line: SourceLine, offset: number): LineEditRange | null {
  let text = line.text.slice(offset);
  // A line can end in several anchors, which go one by one from the right. They stay outside the
  // range, so an edit doesn't touch them.
  for (let cut = TRAILING_ANCHOR.exec(text); cut; cut = TRAILING_ANCHOR.exec(text)) text = text.slice(0, cut.index);
  if (text.includes("<!--")) return null;
  const from = line.start + offset;
  return { from, to: from + text.length, prefix: line.text.slice(0, offset), lineStart: line.number };
}

/** The lines of a callout below its header, when one prefix can be put before all of them again. */
function calloutBodyEditRange(lines: readonly SourceLine[], first: number, end: number): LineEditRange | null {
  const body = lines.slice(first, end);
  const prefix = /^\s*> ?/.exec(body[0]?.text ?? "")?.[0];
  if (prefix === undefined) return null;
  const bare = prefix.trimEnd();
  // Lines may also be just the bare sign, as editors trim blanks. Breaks must be one character
  // long, so "\r\n" between two lines rules out editing; the one behind the last line lies outside
  // the range.
  const isRegular = body.every(({ text, contentEnd, end: lineEnd }, index) => {
    const isLast = index === body.length - 1;
    return (text.startsWith(prefix) || text === bare) && (isLast || lineEnd - contentEnd === 1);
  });
  const text = body.map((line) => line.text.slice(prefix.length)).join("\n");
  // Unlike in a single line, an anchor at the end isn't cut off here but rules out editing
  // altogether.
  if (!isRegular || text.includes("<!--") || TRAILING_ANCHOR.test(text)) return null;
  const from = Math.min(body[0]!.start + prefix.length, body[0]!.contentEnd);
  return { from, to: body.at(-1)!.contentEnd, prefix, lineStart: first, multiline: true };
}
