/*
 * Draws the column regions of a note as block widgets and guards their markers against user edits.
 * The structure index of a state supplies the regions, and `columnsField` turns them into
 * decorations and atomic ranges. Before an edit lands, the transaction filters compare it with the
 * regions of the start state, and in some cases with those it would leave, then pass it, drop it
 * or refuse it with a message. Without a controller nothing is drawn, but the markers are still
 * guarded.
 */
import { EditorState, type Extension, Prec, RangeSet, StateField, type Transaction } from "@codemirror/state";
import { Decoration, type DecorationSet, EditorView } from "@codemirror/view";
import { type ColumnsRename, columnsIdsOf, renameTakenColumns } from "../../../note/structure/column-edits";
import type { ColumnsDocument, ColumnsRegion } from "../../../note/structure/columns-document";
import type { SourceRange } from "../../../note/text/source-lines";
import { caretEdge, drawBlock, roomBesideBlocks } from "../../kit/block-widgets";
import type { ColumnsController } from "../../kit/contracts/columns-controller";
import type { TextRange } from "../../kit/contracts/view-modes";
import { textHiders } from "../../kit/hidden-ranges";
import { explainRefusedEdits, refuseEdit } from "../../kit/refused-edits";
import { editorColumnsController } from "../../kit/state-values";
import { getStructureIndex } from "../../kit/structure/structure-index";
import { ColumnsRegionWidget } from "./region-widget";
import "./columns.css";

/** Shows column regions side by side and keeps their markers from being typed over. */
export function columnsExtension(controller: ColumnsController | null): Extension {
  // Transaction filters run from the last to the first. `renameCopiedColumns` therefore has to
  // stand after `protectColumnMarkers`, which then judges an edit with the new ids already in it.
  return [
    editorColumnsController.of(controller),
    protectColumnMarkers,
    renameCopiedColumns,
    explainRefusedEdits,
    roomBesideColumns,
    columnsField,
    Prec.high(
      EditorView.domEventHandlers({
        // Only a key press that the controller has handled gives true, which keeps it from the
        // handlers after this one. A missing controller gives false.
        keydown: (event, view) => view.state.facet(editorColumnsController)?.handleParentArrow(view, event) === true,
      }),
    ),
  ];
}

export interface ColumnsDecorations {
  /**
   * The text that the ranges of the regions count in.
   */
  readonly source: string;
  /** The regions that are drawn side by side. The others stay text, without their marker lines. */
  readonly regions: readonly ColumnsRegion[];
  readonly decorations: DecorationSet;
  /**
   * Used only to let the caret pass over a range in one step. These marks draw nothing.
   */
  readonly atomicRanges: DecorationSet;
}

export function buildColumnsDecorations(
  state: EditorState,
  document: ColumnsDocument | null = documentWithColumns(state),
): ColumnsDecorations {
  const controller = state.facet(editorColumnsController);
  if (!controller || !document) return NO_COLUMNS;
  const bounds = focusBounds(state);
  // With focus mode off every region is drawn. The same objects are kept, so `includes` can tell
  // them apart below.
  const regions = document.regions.filter((region) => !bounds || standsInside(region, bounds));
  const decorations = document.regions.flatMap((region) => {
    if (regions.includes(region)) {
      const widget = new ColumnsRegionWidget(controller, region, document.source, state.doc);
      return drawBlock(state, region.sourceRange, widget);
    }
    return markersOf(region).map(({ from }) => hiddenMarker.range(from));
  });
  // A drawn region is skipped as a whole. In one that stays text only the markers are skipped, and
  // the caret can go into the columns.
  const atoms = document.regions.flatMap((region) =>
    regions.includes(region) ? [region.sourceRange] : markersOf(region),
  );
  return Object.freeze({
    source: document.source,
    regions: Object.freeze(regions),
    decorations: Decoration.set(decorations, true),
    atomicRanges: Decoration.set(
      atoms.map(({ from, to }) => atom.range(from, to)),
      true,
    ),
  });
}

const hiddenMarker = Decoration.line({ class: "cm-columns-marker-hidden" });
const atom = Decoration.mark({});
/**
 * One shared object, so that `update` can recognise it by identity.
 */
const NO_COLUMNS: ColumnsDecorations = Object.freeze({
  source: "",
  regions: [],
  decorations: Decoration.none,
  atomicRanges: Decoration.none,
});

const columnsField = StateField.define<ColumnsDecorations>({
  create: (state) => buildColumnsDecorations(state),
  update(columns, { docChanged, reconfigured, startState, state }) {
    // A new configuration may bring another controller or other hiders, which changes the drawing
    // while the text stays the same.
    if (docChanged || reconfigured) return buildColumnsDecorations(state);
    if (columns === NO_COLUMNS) return columns;
    // Without an edit, the drawing hangs on what focus mode shows and on how the caret stands to
    // the edges of each drawn region. Caret moves that alter neither keep the old decorations and
    // their widgets.
    const isSame =
      isSameRange(focusBounds(startState), focusBounds(state)) &&
      columns.regions.every(({ sourceRange }) => caretEdge(startState, sourceRange) === caretEdge(state, sourceRange));
    return isSame ? columns : buildColumnsDecorations(state);
  },
  provide: (field) => [
    EditorView.decorations.from(field, ({ decorations }) => decorations),
    EditorView.atomicRanges.of((view) => view.state.field(field, false)?.atomicRanges ?? RangeSet.empty),
  ],
});

/**
 * Only the regions drawn as blocks count here, and only a position exactly at one of their ends.
 */
const roomBesideColumns = roomBesideBlocks("\n", (state, position) => {
  const ranges = state.field(columnsField).regions.map(({ sourceRange }) => sourceRange);
  return ranges.find(({ from, to }) => from === position || to === position) ?? null;
});

/** A marker that is typed into would tear its region apart, so such an edit doesn't happen. */
const protectColumnMarkers = EditorState.transactionFilter.of((transaction) => {
  // Changes that carry none of these events pass, so code that has to rewrite markers can do so by
  // leaving them out.
  if (!transaction.docChanged || !["input", "delete", "move"].some((event) => transaction.isUserEvent(event))) {
    return transaction;
  }
  const document = documentWithColumns(transaction.startState);
  if (!document || document.regions.length === 0) return transaction;
  // This has to come before the next test, which would refuse the move because it takes whole
  // markers out.
  if (transaction.isUserEvent("move") && movesWholeRegions(transaction, document)) return transaction;
  if (deletesMarker(transaction, document)) {
    return refuseEdit(
      "Columns can't be deleted or replaced together with other text. Empty them first, then delete them by their menu.",
    );
  }
  // Here a marker is only touched or partly taken, and the edit is dropped without a message.
  if (touchesMarker(transaction, document)) return [];
  // An edit may touch no marker and still lose a region, as when a code fence opened above
  // swallows it. This needs the state after the edit, so it comes after the cheaper tests.
  const lost = lostRegion(transaction, document);
  if (!lost) return transaction;
  // That a line can't be joined to the columns is plain to see.
  if (transaction.changes.touchesRange(lost.sourceRange.from, lost.sourceRange.to)) return [];
  return refuseEdit(
    "That would leave code or HTML without an end, and the columns below would become a part of it. For a new code block, type /code.",
  );
});

/** Columns that are pasted or come with a template may be in the note already. */
const renameCopiedColumns = EditorState.transactionFilter.of((transaction) => {
  const { docChanged, startState, changes } = transaction;
  const document = docChanged && transaction.isUserEvent("input") ? documentWithColumns(startState) : null;
  if (!document) return transaction;
  const taken = columnsIdsOf(document.regions);
  const renames: ColumnsRename[] = [];
  changes.iterChanges((_fromA, _toA, start, _toB, inserted) => {
    for (const { from, to, insert } of renameTakenColumns(inserted.toString(), taken)) {
      // Renames count from the start of the inserted text. For text that lands at 100, an id at 12
      // to 18 is renamed at 112 to 118 of the new document.
      renames.push({ from: start + from, to: start + to, insert });
    }
  });
  // `sequential` makes the renames count in the document that the first change leaves, where the
  // pasted text already stands.
  return renames.length === 0 ? transaction : [transaction, { changes: renames, sequential: true }];
});

/** Whether columns that a move takes out are whole, here or gone with their block, and all others as they were. */
function movesWholeRegions({ changes, state }: Transaction, { regions, source }: ColumnsDocument): boolean {
  const taken: TextRange[] = [];
  changes.iterChanges((from, to) => taken.push({ from, to }));
  // Where no columns are left this is null and the map is empty, so every region must then have
  // been taken out whole.
  const after = documentWithColumns(state);
  const left = new Map(after?.regions.map(({ id, sourceRange: { from, to } }) => [id, after.source.slice(from, to)]));
  return regions.every(({ id, sourceRange: { from, to } }) => {
    const isTaken = taken.some((range) => range.from <= from && range.to >= to);
    // A region that was moved or left alone is found under its id with the same text. One that has
    // gone must lie wholly within a range that was taken out.
    return left.get(id) === source.slice(from, to) || (isTaken && !left.has(id));
  });
}

/** Whether a selection goes across columns, so that a person would wonder why its text stays. */
function deletesMarker({ changes }: Transaction, { regions }: ColumnsDocument): boolean {
  // `touchesRange` gives "cover" only when a single change takes in the whole marker.
  return regions.flatMap(markersOf).some(({ from, to }) => changes.touchesRange(from, to) === "cover");
}

function touchesMarker(transaction: Transaction, { regions }: ColumnsDocument): boolean {
  const markers = regions.flatMap(markersOf);
  const ends = new Set(regions.map(({ endMarkerRange }) => endMarkerRange.to));
  const starts = new Set(regions.map(({ markerRange }) => markerRange.from));
  const isMove = transaction.isUserEvent("move");
  let touched = false;
  // A `return` in here passes over one change only. The others of the same transaction are still
  // judged.
  transaction.changes.iterChanges((from, to, _fromB, _toB, text) => {
    // Below columns that end a note there must be a way to write on.
    if (from === to && ends.has(from) && text.lines > 1 && text.line(1).length === 0) return;
    // And above those that begin it.
    if (from === to && starts.has(from) && text.lines > 1 && text.line(text.lines).length === 0) return;
    // With a marker at 20 to 30, an insertion at 20 or 30 counts as a touch, since it would
    // lengthen the marker's line. A deletion of 10 to 20 doesn't, as it only borders on the
    // marker. A move may insert right before one.
    touched ||= markers.some((marker) =>
      from === to
        ? from >= marker.from && from <= marker.to && !(isMove && from === marker.from)
        : from < marker.to && to > marker.from,
    );
  });
  return touched;
}

function lostRegion(transaction: Transaction, { regions }: ColumnsDocument): ColumnsRegion | undefined {
  const left = new Set(documentWithColumns(transaction.state)?.regions.map(({ id }) => id));
  // Regions are compared by id, because an edit above them shifts their positions.
  return regions.find(({ id }) => !left.has(id));
}

/** The columns of a document; null for the many without any, which then aren't parsed. */
function documentWithColumns(state: EditorState): ColumnsDocument | null {
  const index = getStructureIndex(state);
  return index.classes.columnMarkers.includes(1) ? index.columnsDocument : null;
}

function markersOf(region: ColumnsRegion): SourceRange[] {
  return [region.markerRange, ...region.columns.map((column) => column.markerRange), region.endMarkerRange];
}

/** What focus mode leaves in sight; null when it is off. */
function focusBounds(state: EditorState): TextRange | null {
  const hidden = state
    .facet(textHiders)
    .filter(({ reason }) => reason === "focus")
    .flatMap((hider) => hider.hiddenRanges(state));
  if (hidden.length === 0) return null;
  const before = hidden.find(({ from }) => from === 0);
  const after = hidden.find(({ to }) => to === state.doc.length);
  // Hidden ranges of 0 to 40 and 90 to 200 in a text of 200 leave 40 to 90. Where nothing is
  // hidden at one end, the bounds reach to that end of the document.
  return { from: before?.to ?? 0, to: after?.from ?? state.doc.length };
}

function isSameRange(a: TextRange | null, b: TextRange | null): boolean {
  return a === b || (a !== null && b !== null && a.from === b.from && a.to === b.to);
}

function standsInside({ columns, sourceRange }: ColumnsRegion, { from, to }: TextRange): boolean {
  const isInColumn = columns.some(({ contentRange }) => from >= contentRange.from && from <= contentRange.to);
  // A region is drawn only when it lies wholly in sight: within bounds of 40 to 90, one at 50 to
  // 80 is drawn and one at 30 to 60 stays text. Bounds that begin inside a column also leave it as
  // text.
  return !isInColumn && sourceRange.from >= from && sourceRange.to <= to;
}
