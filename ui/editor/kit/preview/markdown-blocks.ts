/*
 * Takes Markdown apart, line by line, into the blocks that a preview draws. One parser walks over
 * the lines with a single position: it offers the current line to the readers of the block kinds
 * in a fixed order, and a reader that does not match returns null and leaves the position alone.
 * The one that matches says how many lines it wants, and only then does the position move. Blocks
 * therefore follow each other without gaps, and what no other reader wants becomes a paragraph.
 * Quotes and columns keep their Markdown as text; it is not parsed further here.
 */
import { resemblesColumnMarker } from "../../../note/structure/column-format";
import { type ColumnsRegion, parseColumnsDocument } from "../../../note/structure/columns-document";
import { closesFence, type Fence, isInFence, openFence, openItemFence } from "../../../note/text/fences";
import { parseAtxHeadingLine } from "../../../note/text/headings";
import { classifyDisplayMathLine, endsParagraph, matchDisplayMathOpener } from "../../../note/text/inline-math";
import { endsTable, isDrawableTable, splitTableRow } from "../../../note/text/table-row";

/** The lines of a block in the whole text, counted from 0; `lineEnd` is the line after its last. */
export interface BlockLines {
  readonly lineStart: number;
  readonly lineEnd: number;
}

export interface ListItem {
  /**
   * In columns, a tab counting as two; see indentOf.
   */
  readonly indent: number;
  readonly type: "ul" | "ol";
  /** The number an ordered item was written with. */
  readonly number: number;
  /** Whether a task is done; null for an item that is none. */
  readonly checked: boolean | null;
  /**
   * Without the marker and, for a task, without its box.
   */
  readonly text: string;
  /** In the whole text, counted from 0. */
  readonly line: number;
  readonly children: readonly ListItem[];
}

export type CellAlignment = "" | "left" | "center" | "right";

export interface PreviewColumn {
  readonly id: string;
  readonly width: number;
  readonly content: string;
  readonly sourceLineStart: number;
}

export interface CodeBlock extends BlockLines {
  readonly type: "code";
  /** The first word of the fence's info text. */
  readonly lang: string;
  readonly info: string;
  readonly content: string;
}

export interface ColumnsBlock extends BlockLines {
  readonly type: "columns";
  /**
   * Its own line numbers count from the beginning of the parsed text, without the base line;
   * lineStart and sourceLineStart include it.
   */
  readonly region: ColumnsRegion;
  readonly columns: readonly PreviewColumn[];
}

export interface TableBlock extends BlockLines {
  readonly type: "table";
  readonly header: readonly string[];
  /**
   * As long as the header, as is each row.
   */
  readonly align: readonly CellAlignment[];
  readonly rows: readonly (readonly string[])[];
}

/** A block of a note as the preview draws it. */
export type MarkdownBlock =
  | (BlockLines & { readonly type: "blank" })
  | ColumnsBlock
  | CodeBlock
  | (BlockLines & { readonly type: "math"; readonly content: string })
  | (BlockLines & { readonly type: "heading"; readonly level: number; readonly content: string })
  | (BlockLines & { readonly type: "hr" })
  | TableBlock
  | (BlockLines & { readonly type: "blockquote"; readonly content: string })
  /** A task list begins with a task, and goes on with what stands below its tasks. */
  | (BlockLines & { readonly type: "tasklist"; readonly items: readonly ListItem[] })
  | (BlockLines & { readonly type: "list"; readonly items: readonly ListItem[] })
  | (BlockLines & { readonly type: "paragraph"; readonly content: string });

const BLANK = /^\s*$/;
/**
 * Words are required, and a blank before them: "#tag" and a lone "#" stay text.
 */
const HEADING = /^(#{1,6})\s+(\S.*)$/;
const RULE = /^\s*(?:-{3,}|\*{3,}|_{3,})\s*$/;
const QUOTE = /^\s*> ?/;
/**
 * The blank behind the marker is required, which keeps "---" and "*words*" out. Any line that TASK
 * matches must match here as well, since list items are read with both.
 */
const LIST_ITEM = /^(\s*)(\d+\.|[-*+])\s(.*)$/;
const TASK = /^(\s*)[-*+]\s+\[([ xX])\]\s+(.*)$/;
/**
 * This also matches a plain "---", so isTableStart asks for a bar separately.
 */
const TABLE_DELIMITER = /^\|?\s*:?-+:?\s*(?:\|\s*:?-+:?\s*)*\|?$/;
/** What can end a paragraph begins with one of these, so most lines need no closer look. */
const MAY_INTERRUPT = /^\s*[#>`~*+_$\d|-]|\|/;

/** Takes a text apart into blocks. `baseLine` is the line of the whole text on which it begins. */
export function parseMarkdownBlocks(text: string, baseLine = 0): MarkdownBlock[] {
  return [...readMarkdownBlocks(text, baseLine)];
}

/**
 * The same, one block after the other, so that a long text need not be read before its beginning is shown. For that
 * reason a list of more lines than `listLines` comes as several, each beginning with an outermost item.
 */
export function readMarkdownBlocks(
  text: string,
  baseLine = 0,
  listLines = Number.POSITIVE_INFINITY,
): Iterable<MarkdownBlock> & Iterator<MarkdownBlock> {
  // The text is split and its columns are found right here; the blocks are read only as they are
  // asked for, and can be walked through once. A limit for lists must be at least 1, or a list
  // would take no line and reading would not move on.
  return new BlockParser(text, baseLine, listLines).read();
}

/** The blocks of a text with their source, one after the other. */
export function splitMarkdownBlocks(text: string): { readonly type: MarkdownBlock["type"]; readonly source: string }[] {
  // Split anew rather than taken from the parser, so that a carriage return stays in the source.
  // As blocks leave no gaps, the sources joined with line breaks give the text again.
  const lines = text.split("\n");
  return parseMarkdownBlocks(text).map(({ type, lineStart, lineEnd }) => ({
    type,
    source: lines.slice(lineStart, lineEnd).join("\n"),
  }));
}

class BlockParser {
  private readonly lines: readonly string[];
  private readonly regions = new Map<number, ColumnsRegion>();
  /**
   * The next line to read, counted within this text. Only take() moves it.
   */
  private at = 0;

  constructor(
    private readonly text: string,
    private readonly baseLine: number,
    private readonly listLines: number,
  ) {
    const lines = text.split("\n");
    // Dropping the carriage return keeps the number of lines, so line numbers still fit the text.
    // Offsets into the text do not fit these lines.
    this.lines = text.includes("\r") ? lines.map((line) => (line.endsWith("\r") ? line.slice(0, -1) : line)) : lines;
    const regions = resemblesColumnMarker(text) ? parseColumnsDocument(text).regions : [];
    // Found by first line: a region counts only if a block begins there.
    for (const region of regions) this.regions.set(region.sourceRange.lineStart, region);
  }

  *read(): Generator<MarkdownBlock, undefined> {
    // Splitting an empty text still gives one line, so without the first test it would yield a
    // blank block.
    while (this.text !== "" && this.at < this.lines.length) yield this.next();
  }

  private next(): MarkdownBlock {
    const start = this.at;
    const line = this.lines[start]!;
    if (BLANK.test(line)) return this.take(1, { type: "blank" });
    const region = this.regions.get(start);
    if (region) return this.columns(region);
    // The order matters. "- ```js" is also a list item, so code comes before lists; a table's
    // first line may begin like a quote or an item, so tables come before both. The paragraph
    // comes last and takes at least one line, which keeps the reading from standing still.
    return (
      this.code(line) ??
      this.math(line) ??
      this.heading(line) ??
      (RULE.test(line) ? this.take(1, { type: "hr" }) : null) ??
      this.table(start) ??
      this.quote(line) ??
      this.list(line) ??
      this.paragraph()
    );
  }

  /** Gives the block its lines and goes on behind it. */
  private take<Block extends { readonly type: MarkdownBlock["type"] }>(
    count: number,
    block: Block,
  ): Block & BlockLines {
    // The count must be at least 1. Callers work out the block's content from the old position
    // before this moves it.
    const lineStart = this.baseLine + this.at;
    this.at += count;
    return { ...block, lineStart, lineEnd: lineStart + count };
  }

  /** How many lines from the current one on pass the test. */
  private run(passes: (line: string) => boolean): number {
    let end = this.at;
    while (end < this.lines.length && passes(this.lines[end]!)) end += 1;
    return end - this.at;
  }

  /** As `run`, up to the outermost item behind the longest list that may come at once. */
  private listRun(isTaskList: boolean): number {
    const outermost = indentOf(this.lines[this.at]!);
    const limit = this.at + this.listLines;
    let at = this.at;
    return this.run((next) => {
      at += 1;
      // Blank lines and plain text end a list. So does an item that opens code, which then becomes
      // a block of its own.
      if (!LIST_ITEM.test(next) || openItemFence(next)) return false;
      // Deeper items stay whatever their kind and number, so no item is parted from its children.
      // The limit and the demand for a task hold for the outermost ones alone.
      return indentOf(next) > outermost || (at <= limit && (!isTaskList || TASK.test(next)));
    });
  }

  private columns(region: ColumnsRegion): ColumnsBlock {
    const columns = region.columns.map(({ id, width, contentRange }) => ({
      id,
      width,
      content: this.text.slice(contentRange.from, contentRange.to),
      sourceLineStart: this.baseLine + contentRange.lineStart,
    }));
    return this.take(region.sourceRange.lineEnd - this.at, { type: "columns", region, columns });
  }

  private code(line: string): CodeBlock | null {
    const fence = openFence(line) ?? openItemFence(line);
    if (!fence) return this.codeOfItem(line);
    // For "- ```" the indent is 2: the marker is cut from the first line and as many characters
    // from the lines below.
    const { indent = 0 } = fence;
    return this.fenced(fence, {
      info: line.slice(indent),
      isWithin: (next) => isInFence(next, fence),
      textOf: (next) => next.slice(indent),
    });
  }

  /** Code below an item is set in as far as its writer likes. It ends with the item at the latest. */
  private codeOfItem(line: string): CodeBlock | null {
    const info = line.trimStart();
    const fence = openFence(info);
    // Takes away up to as many blanks as stand before the fence; a line with fewer loses just
    // those it has.
    const indent = new RegExp(`^[ \\t]{0,${line.length - info.length}}`);
    return (
      fence &&
      this.fenced(fence, {
        info,
        // An empty line or one that is set in still belongs to the item; the first line that
        // begins at the margin ends the code.
        isWithin: (next) => /^(?:[ \t]|$)/.test(next),
        textOf: (next) => next.replace(indent, ""),
      })
    );
  }

  private fenced(
    fence: Fence,
    lines: { readonly info: string; isWithin(line: string): boolean; textOf(line: string): string },
  ): CodeBlock {
    const opening = lines.info.trimStart();
    const info = opening.slice(fence.length).trim();
    // The code is set in as far as its fence at most.
    const indent = new RegExp(`^[ \\t]{0,${lines.info.length - opening.length}}`);
    const isWithin = (at: number) => at < this.lines.length && lines.isWithin(this.lines[at]!);
    // The line has already lost what the list sets it in, so the fence is compared as if it stood
    // at the margin.
    const closes = (at: number) => closesFence(lines.textOf(this.lines[at]!), { ...fence, indent: 0 });
    let end = this.at + 1;
    while (isWithin(end) && !closes(end)) end += 1;
    const content = this.lines
      .slice(this.at + 1, end)
      .map((next) => lines.textOf(next).replace(indent, ""))
      .join("\n");
    // The loop stops on the closing fence, which belongs to the block, or on a line outside, which
    // does not. At the end of the text there is no line left to add.
    const count = (isWithin(end) ? end + 1 : end) - this.at;
    return this.take(count, { type: "code", lang: /^\S*/.exec(info)![0], info, content });
  }

  private math(line: string): MarkdownBlock | null {
    const opener = line.startsWith("$$") ? matchDisplayMathOpener(line) : null;
    if (!opener) return null;
    if (opener.close) {
      return this.take(1, { type: "math", content: line.slice(opener.openTo, opener.close.from).trim() });
    }
    // Nothing is taken until the closing signs are found. If the text ends first, or a line can't
    // be part of a formula, null lets the lines be read as something else.
    const content = [line.slice(opener.openTo)];
    for (let end = this.at + 1; end < this.lines.length; end += 1) {
      const next = this.lines[end]!;
      const indent = next.length - next.trimStart().length;
      const found = classifyDisplayMathLine(next, indent, indent);
      if (found.kind === "close") {
        content.push(next.slice(0, found.from));
        return this.take(end + 1 - this.at, { type: "math", content: content.join("\n").trim() });
      }
      if (found.kind !== "content") return null;
      content.push(next);
    }
    return null;
  }

  private heading(line: string): MarkdownBlock | null {
    const match = HEADING.exec(line);
    if (!match) return null;
    return this.take(1, { type: "heading", level: match[1]!.length, content: parseAtxHeadingLine(line)?.text ?? "" });
  }

  private isTableStart(at: number): boolean {
    const delimiter = this.lines[at + 1];
    return (
      delimiter !== undefined &&
      this.lines[at]!.includes("|") &&
      delimiter.includes("|") &&
      TABLE_DELIMITER.test(delimiter.trim())
    );
  }

  private table(start: number): MarkdownBlock | null {
    if (!this.isTableStart(start)) return null;
    let end = start + 2;
    while (end < this.lines.length && this.lines[end]!.includes("|") && !endsTable(this.lines[end]!)) end += 1;
    // The lines stay together as one paragraph, bars and all, if the table can't be drawn.
    if (!isDrawableTable(this.lines[start]!, end - start - 2)) {
      return this.take(end - start, { type: "paragraph", content: this.lines.slice(start, end).join("\n") });
    }
    const header = splitTableRow(this.lines[start]!);
    // Brings a row to the header's width: with two columns, a lone cell gets an empty neighbour
    // and a third cell is dropped.
    const padded = (cells: readonly string[]) => header.map((_, index) => cells[index] ?? "");
    const align = padded(splitTableRow(this.lines[start + 1]!)).map(alignmentOf);
    const rows = this.lines.slice(start + 2, end).map((line) => padded(splitTableRow(line)));
    return this.take(end - start, { type: "table", header, align, rows });
  }

  private quote(line: string): MarkdownBlock | null {
    if (!QUOTE.test(line)) return null;
    // One sign is removed per line, so ">> a" leaves "> a". A line without the sign ends the
    // quote.
    const count = this.run((next) => QUOTE.test(next));
    const quoted = this.lines.slice(this.at, this.at + count);
    return this.take(count, { type: "blockquote", content: quoted.map((next) => next.replace(QUOTE, "")).join("\n") });
  }

  private list(line: string): MarkdownBlock | null {
    if (!LIST_ITEM.test(line)) return null;
    const isTaskList = TASK.test(line);
    const first = this.at;
    const count = this.listRun(isTaskList);
    const items = this.lines.slice(first, first + count).map((next, index) => {
      // Each line has passed LIST_ITEM in listRun, so there is a match. A line that is no task
      // gives no state, and its words come from here.
      const [, , marker = "", text = ""] = LIST_ITEM.exec(next)!;
      const [, , state, words] = TASK.exec(next) ?? [];
      return {
        indent: indentOf(next),
        type: /^\d/.test(marker) ? ("ol" as const) : ("ul" as const),
        number: Number.parseInt(marker, 10) || 0,
        checked: state === undefined ? null : state !== " ",
        text: (words ?? text).trim(),
        line: this.baseLine + first + index,
      };
    });
    return this.take(count, { type: isTaskList ? "tasklist" : "list", items: nest(items) });
  }

  private paragraph(): MarkdownBlock {
    // The first line is taken untested: it may look like the start of a block, such as a formula
    // that never closes.
    let end = this.at + 1;
    while (end < this.lines.length && !this.endsParagraph(end)) end += 1;
    return this.take(end - this.at, { type: "paragraph", content: this.lines.slice(this.at, end).join("\n") });
  }

  private endsParagraph(at: number): boolean {
    const line = this.lines[at]!;
    // Tested before the quick look below, which knows nothing of columns.
    if (BLANK.test(line) || this.regions.has(at)) return true;
    // A new kind of block that may end a paragraph needs its first sign in that pattern, too, or
    // the tests below never see it.
    if (!MAY_INTERRUPT.test(line)) return false;
    return (
      /^\s*(?:```|~~~|>)/.test(line) ||
      HEADING.test(line) ||
      LIST_ITEM.test(line) ||
      RULE.test(line) ||
      this.isTableStart(at) ||
      this.isMathBelow(at)
    );
  }

  private isMathBelow(at: number): boolean {
    const line = this.lines[at]!;
    const opener = line.startsWith("$$") ? matchDisplayMathOpener(line) : null;
    // The lines since the paragraph began decide whether these signs open a formula or close one:
    // in "a $$", "b", "$$" the last line belongs to the paragraph. The position must still be at
    // the paragraph's first line.
    return opener !== null && endsParagraph(opener, this.lines.slice(this.at, at).join("\n"));
  }
}

function alignmentOf(cell: string): CellAlignment {
  // ":-:" gives center, "-:" right, ":-" left, and an empty cell no alignment.
  const left = cell.startsWith(":");
  const right = cell.endsWith(":");
  return left && right ? "center" : right ? "right" : left ? "left" : "";
}

function indentOf(line: string): number {
  // A tab counts as two blanks, so "\t- b" is as deep as an item behind two spaces.
  return /^\s*/.exec(line)![0].replaceAll("\t", "  ").length;
}

/** Puts each item below the nearest one before it that is indented less. */
function nest<Item extends { readonly indent: number }>(flat: readonly Item[]): (Item & { children: never[] })[] {
  type Node = Item & { children: Node[] };
  const roots: Node[] = [];
  // The chain of items that can still get children, each indented more than the one before.
  const open: Node[] = [];
  for (const item of flat) {
    const node: Node = { ...item, children: [] };
    // Indents 0, 4, 2, 0 show it: the third item removes the second and lands below the first, and
    // the last removes them all and becomes a root. Equal indents make siblings.
    while (open.length > 0 && item.indent <= open.at(-1)!.indent) open.pop();
    (open.at(-1)?.children ?? roots).push(node);
    open.push(node);
  }
  // An empty array's type fits any list of children, which lets the result pass as list items; the
  // arrays do hold the nodes.
  return roots as (Item & { children: never[] })[];
}
