/*
 * Keeps what is known of a document's lines, headings, fences and columns in one index, and
 * carries it from one document to the next. A full build classifies all lines and derives the
 * headings from their levels. After an edit, only the lines between firstNew and resumeNew are
 * classified again, and the rest is reused or shifted. Fences, columns and shifted headings are
 * worked out at their first reading and then kept in the index, so an update must avoid reading
 * them without need.
 */
import { type ChangeDesc, type EditorState, StateField, type Text } from "@codemirror/state";
import {
  type ColumnsDocument,
  moveColumnsDocument,
  parseColumnsDocument,
} from "../../../note/structure/columns-document";
import { computeHeadingExtents, parseAtxHeadingLine } from "../../../note/text/headings";
import type { DocumentStructureIndex, LineClasses, StructureHeading } from "../contracts/structure";
import { documentText } from "./document-text";
import { classifyLines, collectFenceSpans, updateLineClasses } from "./line-classes";
import { documentReading } from "./read-ahead";

/** The structure of the editor's document. */
export function getStructureIndex(state: EditorState): DocumentStructureIndex {
  // A state without the field gets the index that is kept for its document, not a new one for each
  // call.
  return state.field(structureIndexField, false) ?? indexOfDocument(state.doc);
}

/** Keeps the structure index with the editor's state, so that a key costs only the lines it changes. */
export const structureIndexField = StateField.define<DocumentStructureIndex>({
  create: (state) => indexOfDocument(state.doc),
  // A transaction that leaves the text alone keeps the very same object, so whoever compares
  // indexes by identity sees no change.
  update: (index, transaction) =>
    transaction.docChanged
      ? updateStructureIndex(index, transaction.startState.doc, transaction.newDoc, transaction.changes)
      : index,
});

/** What a heading says, and where its line stands. */
export type HeadingInformation = (lineStart: number) => Pick<StructureHeading, "text" | "from" | "to">;

/**
 * Headings come in the order of their lines. The caller supplies text and position, so that an
 * update can hand in what it knows already instead of reading each line again.
 */
export function buildStructureIndex(
  doc: Text,
  classes: LineClasses,
  headingInformation: HeadingInformation,
): DocumentStructureIndex {
  const found: { lineStart: number; level: number }[] = [];
  classes.levels.forEach((level, lineStart) => {
    if (level > 0) found.push({ lineStart, level });
  });
  const { bodyEnd, sectionEnd } = computeHeadingExtents(found, doc.lines);
  const levelByLineNumber = new Map<number, number>();
  const ancestors: number[] = [];
  const headings = found.map(({ lineStart, level }, index) => {
    // The ancestors are a stack of indexes with rising levels. For levels 1, 3, 2 the last heading
    // drops the 3, finds the 1 as its parent and gets depth 1.
    while (ancestors.length > 0 && found[ancestors.at(-1)!]!.level >= level) ancestors.pop();
    const parentIndex = ancestors.at(-1) ?? null;
    const depth = ancestors.length;
    ancestors.push(index);
    // The map counts lines from 1, as the editor does, while lineStart counts from 0.
    levelByLineNumber.set(lineStart + 1, level);
    const { text, from, to } = headingInformation(lineStart);
    return Object.freeze({
      index,
      level,
      text,
      lineStart,
      lineNumber: lineStart + 1,
      from,
      to,
      bodyEnd: bodyEnd[index]!,
      sectionEnd: sectionEnd[index]!,
      parentIndex,
      depth,
    });
  });
  return new StructureIndex(doc, classes, Object.freeze(headings), levelByLineNumber);
}

/**
 * Identity tells what stayed. The same classes object means there is nothing to do; the same
 * levels table means that headings kept their lines and levels, so only texts and offsets can
 * differ. With another table the headings are nested anew, though known texts are still reused.
 */
export function updateStructureIndex(
  previous: DocumentStructureIndex,
  oldDoc: Text,
  newDoc: Text,
  changes: ChangeDesc,
): DocumentStructureIndex {
  const { classes, firstNew, resumeNew } = updateLineClasses(previous.classes, oldDoc, newDoc, changes);
  if (classes === previous.classes) return previous;
  const lineDelta = newDoc.lines - oldDoc.lines;
  const lengthDelta = newDoc.length - oldDoc.length;
  const read = headingReader(newDoc);
  const isSameTable = classes.levels === previous.classes.levels;
  const columnsBefore =
    isSameTable && resumeNew - firstNew === 1 ? columnsOf(previous, oldDoc, newDoc, firstNew) : null;
  if (isSameTable) {
    const { levelByLineNumber, fences } = previous;
    // A single changed line that is no heading alters no heading's text, so the later ones merely
    // shift, and that can wait.
    const isWords = resumeNew - firstNew === 1 && classes.levels[firstNew] === 0;
    const headings = isWords
      ? headingsAfterTyping(previous, firstNew, lengthDelta)
      : previous.headings.map((heading) => {
          const isAbove = heading.lineStart < firstNew;
          // Headings above the change stay as they are, and so do those below if the length is the
          // same. Those within are read again, the others shifted.
          if (isAbove || (lengthDelta === 0 && heading.lineStart >= resumeNew)) return heading;
          if (heading.lineStart < resumeNew) return Object.freeze({ ...heading, ...read(heading.lineStart) });
          return movedHeading(heading, lengthDelta);
        });
    // Fences count in lines, so they hold as long as the table does. Taking them from the previous
    // index collects them once, and later indexes pass the same list on.
    return new StructureIndex(newDoc, classes, headings, levelByLineNumber, columnsBefore, fences);
  }
  const known = new Map(previous.headings.map((heading) => [heading.lineStart, heading]));
  return buildStructureIndex(newDoc, classes, (lineStart) => {
    if (lineStart < firstNew) return known.get(lineStart) ?? read(lineStart);
    const moved = lineStart >= resumeNew ? known.get(lineStart - lineDelta) : undefined;
    if (!moved) return read(lineStart);
    return { text: moved.text, from: moved.from + lengthDelta, to: moved.to + lengthDelta };
  });
}

/** Headings that only stand further on, from a line on. Most keys ask for none, so they are moved when first read. */
interface MovedHeadings {
  readonly headings: readonly StructureHeading[];
  readonly line: number;
  readonly by: number;
}

/**
 * Asks for the unread shift before touching the headings, as reading them would carry it out.
 * Three letters typed in one line give a shift of 1, 2, then 3 over the same old list. In another
 * line, the pending shift is settled first.
 */
function headingsAfterTyping(previous: DocumentStructureIndex, line: number, by: number): MovedHeadings {
  const unread = previous instanceof StructureIndex ? previous.unreadHeadings : null;
  // Whoever goes on in the same line must not leave a chain of all its letters behind.
  return unread?.line === line ? { ...unread, by: unread.by + by } : { headings: previous.headings, line, by };
}

/**
 * Only headings after the line move; the line itself holds none.
 */
function moveHeadings({ headings, line, by }: MovedHeadings): readonly StructureHeading[] {
  return by === 0
    ? headings
    : headings.map((heading) => (heading.lineStart > line ? movedHeading(heading, by) : heading));
}

/**
 * Makes a copy, because the earlier index still holds the old heading. Numbers counted in lines
 * stay.
 */
function movedHeading(heading: StructureHeading, by: number): StructureHeading {
  return Object.freeze({ ...heading, from: heading.from + by, to: heading.to + by });
}

/** The columns before words were changed in a line that decides nothing about them; null when it may. */
function columnsOf(
  previous: DocumentStructureIndex,
  oldDoc: Text,
  newDoc: Text,
  lineStart: number,
): KnownColumns | null {
  // If nobody has read the columns there is nothing to move, and they are parsed when asked for.
  const document = previous instanceof StructureIndex ? previous.knownColumns : null;
  if (!document || previous.classes.columnMarkers[lineStart] === 1) return null;
  const [line, next] = [oldDoc.line(lineStart + 1), newDoc.line(lineStart + 1)];
  // Old and new text are both tested, since taking away a "<" matters as much as typing one. From
  // "ab" to "abc" passes; from "" to "x" doesn't, as a blank line was filled.
  const mayMatter = /[<>\r]/.test(line.text + next.text) || (line.text.trim() === "") !== (next.text.trim() === "");
  return mayMatter ? null : { document, line: { from: line.from, to: line.to }, delta: next.length - line.length };
}

/**
 * The line's range is that in the old document; delta is how much longer the line has become,
 * negative if shorter.
 */
interface KnownColumns {
  readonly document: ColumnsDocument;
  readonly line: { readonly from: number; readonly to: number };
  readonly delta: number;
}

function headingReader(doc: Text): HeadingInformation {
  return (lineStart) => {
    const line = doc.line(lineStart + 1);
    return { text: parseAtxHeadingLine(line.text)?.text ?? "", from: line.from, to: line.to };
  };
}

/** Editors that hold no index share one for each document they show. */
export const indexOfDocument = documentReading(
  (doc): DocumentStructureIndex => buildStructureIndex(doc, classifyLines(doc), headingReader(doc)),
);

const NO_LINES: ReadonlySet<number> = new Set();

class StructureIndex implements DocumentStructureIndex {
  readonly lineCount: number;
  readonly fenced: Uint8Array;
  private mayHaveColumns: boolean | null = null;
  private columns: { readonly document: ColumnsDocument; readonly markerLines: ReadonlySet<number> } | null = null;
  private list: readonly StructureHeading[] | null = null;

  constructor(
    private readonly doc: Text,
    readonly classes: LineClasses,
    private readonly known: readonly StructureHeading[] | MovedHeadings,
    readonly levelByLineNumber: ReadonlyMap<number, number>,
    private columnsBefore: KnownColumns | null = null,
    private spans: DocumentStructureIndex["fences"] | null = null,
  ) {
    this.lineCount = doc.lines;
    this.fenced = classes.fenced;
  }

  get headings() {
    // A list has no "by", which tells it from a shift still to be made.
    this.list ??= Object.freeze("by" in this.known ? moveHeadings(this.known) : this.known);
    return this.list;
  }

  /** How the headings have moved if nobody has read them since. */
  get unreadHeadings(): MovedHeadings | null {
    // Once the list is read it is settled, and the next update must start from it and not add to
    // the old shift.
    return this.list || !("by" in this.known) ? null : this.known;
  }

  get lines() {
    return this.classes.lines;
  }

  get fences() {
    this.spans ??= Object.freeze(collectFenceSpans(this.classes));
    return this.spans;
  }

  get columnsDocument() {
    return this.readColumns().document;
  }

  get columnsMarkerLineNumbers() {
    // The table of markers answers for a document without columns, so its whole text needn't be
    // put together.
    this.mayHaveColumns ??= this.classes.columnMarkers.includes(1);
    if (!this.mayHaveColumns) return NO_LINES;
    return this.readColumns().markerLines;
  }

  /** The columns if somebody has read them. */
  get knownColumns(): ColumnsDocument | null {
    // Starts no reading. Columns handed on but not yet read don't count, so after two edits
    // without a reading the text is parsed anew.
    return this.columns?.document ?? null;
  }

  /** Columns need the whole text, so they are read only for those who ask. */
  private readColumns() {
    if (!this.columns) {
      const source = documentText(this.doc);
      const before = this.columnsBefore;
      // Needed just once; letting go of it here keeps no older columns alive.
      this.columnsBefore = null;
      const document = before
        ? moveColumnsDocument(before.document, source, before.line, before.delta)
        : parseColumnsDocument(source);
      const markerLines = new Set<number>();
      for (const region of document.regions) {
        const markers = [
          region.markerRange,
          ...region.columns.map((column) => column.markerRange),
          region.endMarkerRange,
        ];
        for (const marker of markers) markerLines.add(marker.lineStart + 1);
      }
      this.columns = { document, markerLines };
    }
    return this.columns;
  }
}
