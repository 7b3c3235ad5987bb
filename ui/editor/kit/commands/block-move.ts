/*
 * Works out how lines of Markdown move before, after or below another line, in one note or between
 * two, and returns the changes for the caller to dispatch. A plan is made first and alters
 * nothing; its positions are those of the documents before the move, so it must be carried out on
 * the same states. Within a note one call does both halves, while between notes the insertion and
 * the removal are separate results for separate states. Whatever isn't refused ends with the
 * ordered lists around it being renumbered in the same change set.
 */
import type { ChangeSet, EditorState, Line } from "@codemirror/state";
import type { TextRange } from "../contracts/view-modes";
import { indentWidth, LIST_LEVEL_WIDTH, parseListLine } from "../structure/list-lines";
import { insertionOf, joins, placeOfBlock, removalOf, standsApart, withoutGap } from "./block-gaps";
import { type BlockRange, blockRangeAtLine, firstTextOffset } from "./block-ranges";
import { childIndentation, shiftIndentation } from "./list-depth";
import { orderedListSiblingMarks, renumberOrderedLists } from "./ordered-lists";

export type BlockMoveIntent = "before" | "after" | "child";

export type BlockMoveRefusal = "unknown-intent" | "target-inside-source" | "target-cannot-have-child";

export interface BlockMoveRequest {
  readonly sourceState: EditorState;
  /** The source's when left out. */
  readonly targetState?: EditorState;
  readonly sourceRange: TextRange & { readonly kind?: string };
  /**
   * Any position in the target line will do, since the plan looks up the start of the line itself.
   */
  readonly targetLineFrom: number;
  readonly intent: BlockMoveIntent;
  /**
   * When left out, only one and the same state object counts as one document.
   */
  readonly sameDocument?: boolean;
}

/** Where a block would go, and as what. A plan that was refused or changes nothing isn't carried out. */
export interface BlockMovePlan {
  readonly intent: BlockMoveIntent;
  readonly sourceRange: TextRange;
  readonly targetRange: TextRange;
  /**
   * A position in the target document as it is before the block is taken out.
   */
  readonly insertPos: number;
  readonly transformedText: string;
  readonly changed: boolean;
  readonly invalidReason: BlockMoveRefusal | null;
  /** The start of the line that shows where the block would go. */
  readonly indicatorLineFrom: number;
  readonly targetLineFrom: number;
  readonly targetLineText: string;
  readonly sourceKind: string | null;
}

export interface BlockMoveResult {
  readonly changed: boolean;
  readonly changes: ChangeSet | null;
  /** Where the moved text begins after the changes. */
  readonly movedTextStart: number | null;
}

const NOTHING: BlockMoveResult = Object.freeze({ changed: false, changes: null, movedTextStart: null });

export function planBlockMove(request: BlockMoveRequest): BlockMovePlan {
  const { sourceState, targetState = sourceState, intent } = request;
  // A section's range can end in an empty line. Without it, the gap is left to the code that
  // spaces the blocks.
  const sourceRange = withoutGap(sourceState.doc, request.sourceRange);
  const { sameDocument = sourceState === targetState } = request;
  const { doc } = targetState;
  const line = doc.lineAt(request.targetLineFrom);
  const block = blockRangeAtLine(targetState, line.from);
  // Lines of a paragraph can change their order in it. What comes from elsewhere goes before it or after it.
  const target = sameDocument && isPartOf(sourceRange, block) ? { ...block, ...lineBounds(line) } : block;
  const text = sourceState.sliceDoc(sourceRange.from, sourceRange.to);
  const unchanged: BlockMovePlan = {
    intent,
    sourceRange: { from: sourceRange.from, to: sourceRange.to },
    targetRange: { from: target.from, to: target.to },
    insertPos: target.from,
    transformedText: text,
    changed: false,
    invalidReason: null,
    indicatorLineFrom: target.firstLineFrom,
    targetLineFrom: line.from,
    targetLineText: line.text,
    sourceKind: request.sourceRange.kind ?? null,
  };
  const refuse = (invalidReason: BlockMoveRefusal) => ({ ...unchanged, invalidReason });
  if (!["before", "after", "child"].includes(intent)) return refuse("unknown-intent");
  // The range ends before its last line break, so the line below it starts at `to + 1` and is
  // still a valid target.
  if (sameDocument && line.from >= sourceRange.from && line.from <= sourceRange.to) {
    return refuse("target-inside-source");
  }
  if (intent === "child" && !canTakeChildBlock(text, line.text)) return refuse("target-cannot-have-child");

  // A child goes right below the target line, so it becomes the first one: "- c" under "- a" lands
  // above "  - b". At the end of the document there is no next line to start at, and the position
  // stays at its length.
  const places = {
    before: { insertPos: target.from, indicatorLineFrom: target.firstLineFrom },
    child: { insertPos: Math.min(line.to + 1, doc.length), indicatorLineFrom: line.from },
    after: { insertPos: Math.min(target.to + 1, doc.length), indicatorLineFrom: target.lastLineFrom },
  };
  // Measured from the note, so that a new child lines up with existing ones: two columns in a list
  // indented by two.
  const step = intent === "child" ? indentWidth(childIndentation(doc, line)) - indentWidth(line.text) : undefined;
  const plan = { ...unchanged, ...places[intent], transformedText: transformMovedText(text, intent, line.text, step) };
  return { ...plan, changed: !sameDocument || applySameDocumentMove(sourceState, plan).changed };
}

function lineBounds({ from, to }: Line) {
  return { from, to, firstLineFrom: from, lastLineFrom: from };
}

/** Whether somebody has chosen some lines of a paragraph, and not all of it. */
export function isPartOf({ from, to }: TextRange, block: BlockRange): boolean {
  // The whole paragraph doesn't count as a part: of "a\nb\nc", the range 4 to 5 is one, 0 to 5
  // isn't.
  return block.kind === "Paragraph" && from >= block.from && to <= block.to && (from > block.from || to < block.to);
}

/** Moves a block within its note. */
export function applySameDocumentMove(
  state: EditorState,
  plan: Pick<BlockMovePlan, "invalidReason" | "sourceRange" | "insertPos" | "transformedText">,
): BlockMoveResult {
  if (plan.invalidReason) return NOTHING;
  const { sourceRange, insertPos, transformedText } = plan;
  const { doc } = state;
  // Read before the change: once the block is gone, nothing leads from it to the list it left,
  // which needs new numbers too.
  const siblings = orderedListSiblingMarks(state, sourceRange);
  const place = placeOfBlock(doc, sourceRange);
  const around = blockRangeAtLine(state, sourceRange.from);
  const isReordered = isPartOf(sourceRange, around) && insertPos >= around.from && insertPos <= around.to + 1;
  let changes: ChangeSet;
  let start: number;
  // The block would stay between the same neighbours, so it is replaced on the spot and at most
  // its indentation changes. In "- a\n  - b\n- c", making "- c" a child of "  - b" gives position
  // 10, where "- c" already begins; it becomes "    - c".
  if (insertPos >= place.from && insertPos <= place.to) {
    changes = state.changes({ from: sourceRange.from, to: sourceRange.to, insert: transformedText });
    start = sourceRange.from;
  } else if (isReordered) {
    // One line break goes along with the lines: the one below or, at the end of the document, the
    // one above. That one exists, because a part that reaches the end can't also start its
    // paragraph.
    const { from, to } = sourceRange;
    // True only behind a last line without a line break. Moving "b" after "c" in "a\nb\nc" inserts
    // "\nb" at 5; that position maps to 3, and the block starts one further, at 4.
    const isBehindText = doc.lineAt(insertPos).from < insertPos;
    changes = state.changes([
      to < doc.length ? { from, to: to + 1 } : { from: from - 1, to },
      { from: insertPos, insert: isBehindText ? `\n${transformedText}` : `${transformedText}\n` },
    ]);
    start = changes.mapPos(insertPos, -1) + (isBehindText ? 1 : 0);
  } else {
    const inserted = insertionOf(doc, insertPos, transformedText, standsApart(doc, sourceRange));
    changes = state.changes([removalOf(doc, sourceRange), { from: insertPos, insert: inserted.insert }]);
    start = changes.mapPos(insertPos, -1) + inserted.start;
  }
  const marks = siblings.map((mark) => changes.mapPos(mark, -1));
  const result = withNumbers(state, changes, start, [start, ...marks]);
  // Replacing text with the same text still makes a change set that isn't empty, so the documents
  // themselves are compared.
  return { ...result, changed: result.changes !== null && !result.changes.apply(state.doc).eq(state.doc) };
}

/** Puts a block of another note where the plan says. */
export function insertMovedBlock(
  state: EditorState,
  { invalidReason, insertPos, transformedText }: BlockMovePlan,
): BlockMoveResult {
  if (invalidReason) return NOTHING;
  const { insert, start } = insertionOf(state.doc, insertPos, transformedText, true);
  const changes = state.changes({ from: insertPos, insert });
  return withNumbers(state, changes, insertPos + start, [insertPos + start]);
}

/** Takes a block out of the note that it left. */
export function removeMovedBlock(state: EditorState, sourceRange: TextRange): BlockMoveResult {
  const changes = state.changes(removalOf(state.doc, withoutGap(state.doc, sourceRange)));
  const marks = orderedListSiblingMarks(state, sourceRange).map((mark) => changes.mapPos(mark, -1));
  // Nothing was moved into this note, so the start passed here is a filler and is dropped from the
  // result.
  return { ...withNumbers(state, changes, 0, marks), movedTextStart: null };
}

function withNumbers(
  state: EditorState,
  changes: ChangeSet,
  start: number,
  positions: readonly number[],
): BlockMoveResult {
  // Filters could alter the changes, and the numbers computed on this state would then no longer
  // fit onto them.
  const after = state.update({ changes, filter: false }).state;
  const numbers = renumberOrderedLists(
    after,
    positions.map((position) => firstTextOffset(after.doc.lineAt(position))),
  );
  // The numbers refer to the text after the move. Composed, both steps apply to the original state
  // at once.
  const all = changes.compose(numbers);
  return { changed: !all.empty, changes: all, movedTextStart: numbers.mapPos(start, -1) };
}

/** Only items stand below items. */
export function canTakeChildBlock(movedText: string, targetLineText: string): boolean {
  const first = movedText.split("\n").find((line) => line.trim() !== "") ?? "";
  return parseListLine(targetLineText) !== null && parseListLine(first) !== null;
}

/**
 * The moved text as it reads in its new place: it takes the indentation of the items that it joins. Words further left
 * would end their list, and make code of the items below.
 */
export function transformMovedText(
  movedText: string,
  intent: BlockMoveIntent,
  targetLineText: string,
  step = LIST_LEVEL_WIDTH,
): string {
  const lines = movedText.split("\n");
  const first = lines[0] ?? "";
  const target = parseListLine(targetLineText);
  if (!parseListLine(first) && !(target && joins(targetLineText, first))) return movedText;
  const wanted = (target?.indentLen ?? 0) + (intent === "child" ? step : 0);
  // Each line shifts by the same amount, so nesting inside the block is kept. "    - b" put after
  // "- c" gives 0 - 4, and moves four columns left.
  const delta = wanted - indentWidth(first);
  return delta === 0 ? movedText : lines.map((line) => shiftIndentation(line, delta)).join("\n");
}
