import type { ChangeDesc, Text } from "@codemirror/state";
import { resemblesColumnMarker } from "../../../note/structure/column-format";
import type { Fence } from "../../../note/text/fences";
import { classifyMarkdownLine } from "../../../note/text/headings";
import type { FenceSpan, LineClasses } from "../contracts/structure";

export function classifyLines(doc: Text): LineClasses {
  const read = new LineReader();
  for (const line of doc.iterLines()) read.add(line);
  return new ClassesOfDocument(doc, {
    levels: Uint8Array.from(read.levels),
    fenced: Uint8Array.from(read.fenced),
    opens: Uint8Array.from(read.opens),
    columnMarkers: Uint8Array.from(read.columnMarkers),
    fenceAfter: read.fenceAfter,
  });
}

export interface LineClassesUpdate {
  readonly classes: LineClasses;
  /** The new lines from `firstNew` to `resumeNew` were read again; the rest is as it was. */
  readonly firstNew: number;
  readonly resumeNew: number;
}

/** Reads only the lines that changed, and those below them whose fenced code began or ended elsewhere. */
export function updateLineClasses(
  previous: LineClasses,
  oldDoc: Text,
  newDoc: Text,
  changes: ChangeDesc,
): LineClassesUpdate {
  let first = Number.POSITIVE_INFINITY;
  let last = -1;
  changes.iterChangedRanges((_fromA, _toA, fromB, toB) => {
    first = Math.min(first, newDoc.lineAt(fromB).number - 1);
    last = Math.max(last, newDoc.lineAt(toB).number - 1);
  });
  if (last < 0) return { classes: previous, firstNew: 0, resumeNew: 0 };

  const delta = newDoc.lines - oldDoc.lines;
  const read = new LineReader(first > 0 ? previous.fenceAfter[first - 1] : null);
  const text = newDoc.iterLines(first + 1);
  let line = first;
  for (; line < newDoc.lines; line += 1) {
    read.add(text.next().value);
    const old = line - delta;
    const isPastChange = line >= last && old >= 0 && old < oldDoc.lines;
    if (isPastChange && isSameFence(read.openFence, previous.fenceAfter[old] ?? null)) {
      line += 1;
      break;
    }
  }
  // Most keys change no line's class, and then nothing is copied.
  const table = delta === 0 && read.equals(previous, first) ? previous : spliceTable(previous, read, first, delta);
  return { classes: new ClassesOfDocument(newDoc, table), firstNew: first, resumeNew: line };
}

/** The blocks of fenced code. */
export function collectFenceSpans({ opens, fenceAfter }: LineClasses): FenceSpan[] {
  const spans: FenceSpan[] = [];
  for (let line = opens.indexOf(1); line >= 0; line = opens.indexOf(1, line)) {
    const lineStart = line;
    const fence = fenceAfter[line]!;
    while (line < opens.length && fenceAfter[line]) line += 1;
    const closed = line < opens.length;
    if (closed) line += 1;
    spans.push(Object.freeze({ lineStart, lineEnd: line, closed, fence }));
  }
  return spans;
}

export function isSameFence(a: Fence | null, b: Fence | null): boolean {
  return a === b || (a !== null && b !== null && a.char === b.char && a.length === b.length && a.indent === b.indent);
}

/** What the lines are, without their text. */
type LineTable = Omit<LineClasses, "lines">;

/** The classes of a document, which lists its lines only for those who read them. */
class ClassesOfDocument implements LineClasses {
  readonly levels: Uint8Array;
  readonly fenced: Uint8Array;
  readonly opens: Uint8Array;
  readonly columnMarkers: Uint8Array;
  readonly fenceAfter: readonly (Fence | null)[];
  private list: readonly string[] | null = null;

  constructor(
    private readonly doc: Text,
    { levels, fenced, opens, columnMarkers, fenceAfter }: LineTable,
  ) {
    this.levels = levels;
    this.fenced = fenced;
    this.opens = opens;
    this.columnMarkers = columnMarkers;
    this.fenceAfter = fenceAfter;
  }

  get lines(): readonly string[] {
    this.list ??= this.doc.toJSON();
    return this.list;
  }
}

/** Classifies lines one after the other. */
class LineReader {
  readonly levels: number[] = [];
  readonly fenced: number[] = [];
  readonly opens: number[] = [];
  readonly columnMarkers: number[] = [];
  readonly fenceAfter: (Fence | null)[] = [];

  constructor(public openFence: Fence | null = null) {}

  add(line: string): void {
    const found = classifyMarkdownLine(line, this.openFence);
    this.openFence = found.openFence;
    this.levels.push(found.heading?.level ?? 0);
    this.fenced.push(found.fenced ? 1 : 0);
    this.opens.push(found.opens ? 1 : 0);
    this.columnMarkers.push(resemblesColumnMarker(line) ? 1 : 0);
    this.fenceAfter.push(found.openFence);
  }

  /** Whether the lines are what they were in a table, from the line `first` on. */
  equals(table: LineTable, first: number): boolean {
    return this.levels.every(
      (level, index) =>
        level === table.levels[first + index] &&
        this.fenced[index] === table.fenced[first + index] &&
        this.opens[index] === table.opens[first + index] &&
        this.columnMarkers[index] === table.columnMarkers[first + index] &&
        isSameFence(this.fenceAfter[index] ?? null, table.fenceAfter[first + index] ?? null),
    );
  }
}

/** Puts lines that were read again in the place of the old ones; `delta` is how many more there are now. */
function spliceTable(previous: LineTable, read: LineReader, first: number, delta: number): LineTable {
  const oldRest = first + read.levels.length - delta;
  const spliceBytes = (old: Uint8Array, bytes: readonly number[]) => {
    const spliced = new Uint8Array(old.length + delta);
    spliced.set(old.subarray(0, first));
    spliced.set(bytes, first);
    spliced.set(old.subarray(oldRest), first + bytes.length);
    return spliced;
  };
  return {
    levels: spliceBytes(previous.levels, read.levels),
    fenced: spliceBytes(previous.fenced, read.fenced),
    opens: spliceBytes(previous.opens, read.opens),
    columnMarkers: spliceBytes(previous.columnMarkers, read.columnMarkers),
    fenceAfter: previous.fenceAfter.slice(0, first).concat(read.fenceAfter, previous.fenceAfter.slice(oldRest)),
  };
}
