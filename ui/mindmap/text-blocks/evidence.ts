/*
 * Turns the text under each heading into a flat list of block records that carry positions in the
 * whole note. A section is read when first asked for: it is cut into paragraphs, each is parsed or
 * taken from a cache keyed by its text, and the resulting units are shifted to where the paragraph
 * stands. One evidence object serves each source object and passes its paragraph cache on to the
 * evidence of the next revision.
 */
import type { MarkdownParser } from "@lezer/markdown";
import { noteMarkdownParser } from "../../editor/kit/markdown/language";
import type { EditorBlockUnit, LineEditRange, ProtectedBlock } from "../../editor/note-editor/blocks/contracts";
import { detectEditorBlocks } from "../../editor/note-editor/blocks/editor-blocks";
import { htmlEnd } from "../../editor/note-editor/blocks/line-kinds";
import { scanFencesAndHeadings } from "../../note/text/headings";
import { type SourceLine, type SourceRange, splitSourceLines } from "../../note/text/source-lines";
import { MINDMAP_ROOT_ID, PREVIEW_PREFIX } from "../contracts/ids";
import type { MindmapSourceModel } from "../contracts/source";
import type { MindmapPreviewEvidence, MindmapTextBlock } from "../contracts/text-blocks";

/**
 * Weak keys let the evidence go once nothing else holds its source.
 */
const evidenceOf = new WeakMap<MindmapSourceModel, PreviewEvidence>();

/**
 * Cuts the text below a note's headings into blocks. What already stood in `previous`, the evidence of the revision
 * before, isn't parsed again.
 */
export function buildBlockPreviewEvidence(
  text: string,
  source: MindmapSourceModel,
  previous?: MindmapPreviewEvidence | null,
): MindmapPreviewEvidence {
  if (source.content !== text) throw new TypeError("Mind-map preview evidence must describe the current source.");
  let evidence = evidenceOf.get(source);
  if (!evidence) {
    // Only the paragraph map is handed on, not the evidence, so a chain of revisions doesn't stay
    // in memory.
    evidence = new PreviewEvidence(source, previous instanceof PreviewEvidence ? previous.paragraphs : new Map());
    evidenceOf.set(source, evidence);
  }
  return evidence;
}

/** Blocks as they lie in a paragraph's own text. */
type Paragraphs = Map<string, readonly EditorBlockUnit[]>;

class PreviewEvidence implements MindmapPreviewEvidence {
  readonly paragraphs: Paragraphs = new Map();
  private readonly sections = new Map<string, readonly MindmapTextBlock[]>();
  private readonly headingRanges: ReadonlyMap<string, SourceRange>;
  /** The end of each block of fenced code, by its first line. */
  private readonly fenceEnds: ReadonlyMap<number, number>;
  private all: readonly MindmapTextBlock[] | null = null;

  constructor(
    readonly source: MindmapSourceModel,
    private readonly known: ReadonlyMap<string, readonly EditorBlockUnit[]>,
  ) {
    this.headingRanges = new Map(source.headings.map(({ key, bodyRange }) => [key, bodyRange]));
    this.fenceEnds = new Map(source.protectedRanges.map(({ range }) => [range.lineStart, range.lineEnd]));
  }

  get records(): readonly MindmapTextBlock[] {
    // The root comes first, then the headings in source order. Asking for all records reads every
    // section that hasn't been read yet.
    this.all ??= [MINDMAP_ROOT_ID, ...this.source.headings.map(({ key }) => key)].flatMap((key) => this.recordsOf(key));
    return this.all;
  }

  recordsOf(headingKey: string): readonly MindmapTextBlock[] {
    let records = this.sections.get(headingKey);
    if (!records) {
      const range = this.rangeOf(headingKey);
      records = range ? this.readSection(headingKey, range) : [];
      this.sections.set(headingKey, records);
    }
    return records;
  }

  private rangeOf(headingKey: string): SourceRange | null {
    const { headings, rootRange, status } = this.source;
    // While the source isn't ready no section has a range, and recordsOf gives an empty list.
    if (status !== "ready") return null;
    if (headingKey !== MINDMAP_ROOT_ID) return this.headingRanges.get(headingKey) ?? null;
    const first = headings[0]?.headingRange;
    return first ? { ...rootRange, to: first.from, lineEnd: first.lineStart } : rootRange;
  }

  private readSection(parentId: string, section: SourceRange): MindmapTextBlock[] {
    const records: MindmapTextBlock[] = [];
    let count = 0;
    const place = (unit: EditorBlockUnit, parent: string, from: number, line: number): MindmapTextBlock => {
      const id = `${PREVIEW_PREFIX}${section.lineStart}.${count}`;
      count += 1;
      const at = records.length;
      // Its place in the list, before those nested in it.
      records.push(unit);
      const record: MindmapTextBlock = {
        ...unit,
        id,
        parentId: parent,
        displayRange: shiftRange(unit.displayRange, from, line),
        ...(unit.edit && { edit: shiftEdit(unit.edit, from, line) }),
        children: unit.children.map((child) => place(child, id, from, line)),
      };
      // The record can be built only after its children have taken their places, so it now
      // replaces the unit that held its slot. Nested blocks thus follow their parent without a
      // gap, which blockSubtreeSpan relies on.
      records[at] = record;
      return record;
    };
    const text = this.source.content.slice(section.from, section.to);
    for (const { from, to, line } of this.paragraphsOf(text, section))
      for (const unit of this.readParagraph(text.slice(from, to)))
        place(unit, parentId, section.from + from, section.lineStart + line);
    return records;
  }

  /**
   * Cuts a section where a line that isn't indented follows a blank one: nothing before such a place tells what stands
   * behind it. So one changed paragraph is all that typing in a long section has read again.
   */
  private paragraphsOf(text: string, section: SourceRange) {
    // Behind the last line break begins the next heading's line, or nothing.
    const lines = splitSourceLines(text).slice(0, section.lineEnd - section.lineStart);
    const markers = new Set(this.markerLines(section));
    const parts: { readonly from: number; readonly to: number; readonly line: number }[] = [];
    let start = 0;
    const close = (end: number) => {
      const [first, last] = [lines[start], lines[end - 1]];
      if (first && last && end > start) parts.push({ from: first.start, to: last.contentEnd, line: start });
      start = end;
    };
    for (let at = 0; at < lines.length; ) {
      // A marker's line ends the part above it and belongs to none, so it never becomes a block.
      if (markers.has(at)) {
        close(at);
        at += 1;
        start = at;
        continue;
      }
      if (at > start && isParagraphStart(lines, at)) close(at);
      at = Math.max(at + 1, this.endOfWhole(lines, at, section.lineStart));
    }
    close(lines.length);
    return parts;
  }

  private markerLines({ lineStart, lineEnd }: SourceRange): number[] {
    return this.source.columnMarkers
      .filter((marker) => marker.lineStart >= lineStart && marker.lineStart < lineEnd)
      .map((marker) => marker.lineStart - lineStart);
  }

  /** Blank lines within code and HTML end nothing. */
  private endOfWhole(lines: readonly SourceLine[], at: number, firstLine: number): number {
    const { text } = lines[at]!;
    if (/^ {0,3}</.test(text)) return htmlEnd(lines, at) ?? 0;
    return (this.fenceEnds.get(firstLine + at) ?? firstLine) - firstLine;
  }

  private readParagraph(text: string): readonly EditorBlockUnit[] {
    // Equal paragraphs share the same units, wherever they stand, because positions in them count
    // from the paragraph's start.
    let units = this.paragraphs.get(text) ?? this.known.get(text);
    units ??= text.trim() === "" ? [] : readBlocks(text);
    // Units found in the former revision are stored here too, or the next revision would have to
    // parse them again.
    this.paragraphs.set(text, units);
    return units;
  }
}

function isParagraphStart(lines: readonly SourceLine[], at: number): boolean {
  // Needs a line above, so the caller checks at > start first.
  return /^\S/.test(lines[at]!.text) && lines[at - 1]!.text.trim() === "";
}

let blockParser: MarkdownParser | null = null;

/** The Markdown of notes without what stands within lines, which blocks don't need. */
function getBlockParser(): MarkdownParser {
  // Configured on first use and then kept for all later parsing.
  blockParser ??= noteMarkdownParser.configure({
    remove: ["Emphasis", "Strikethrough", "Link", "Image", "LinkEnd", "Autolink", "InlineMath", "InlineCode", "Entity"],
  });
  return blockParser;
}

function readBlocks(text: string): readonly EditorBlockUnit[] {
  const lines = splitSourceLines(text);
  let count = 0;
  return detectEditorBlocks({
    tree: getBlockParser().parse(text),
    lines,
    protectedBlocks: fencesOf(lines),
    intervals: [{ fromLine: 0, toLine: lines.length, parentId: "" }],
    // These ids are unique only within one paragraph. readSection replaces them, and the empty
    // parentId, with those of the section.
    nextId: () => String(count++),
    lineUnits: true,
  });
}

function fencesOf(lines: readonly SourceLine[]): ProtectedBlock[] {
  // A fence's lineEnd is the line behind it, so its last line is lineEnd - 1. One that was never
  // closed is passed on as incomplete.
  return scanFencesAndHeadings(lines.map(({ text }) => text)).fences.map(({ lineStart, lineEnd, closed }) => ({
    kind: "code",
    from: lines[lineStart]!.start,
    to: lines[lineEnd - 1]!.contentEnd,
    lineStart,
    lineEnd,
    incomplete: !closed,
  }));
}

/**
 * Gives a new object, since the units are shared through the cache and must keep their local
 * positions. A unit at 3 in a paragraph that begins at 120 of the note comes to stand at 123.
 */
function shiftRange({ from, to, lineStart, lineEnd }: SourceRange, by: number, lines: number): SourceRange {
  return { from: from + by, to: to + by, lineStart: lineStart + lines, lineEnd: lineEnd + lines };
}

function shiftEdit(edit: LineEditRange, by: number, lines: number): LineEditRange {
  return { ...edit, from: edit.from + by, to: edit.to + by, lineStart: edit.lineStart + lines };
}
