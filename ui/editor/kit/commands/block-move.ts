import type { ChangeSet, EditorState, Line, Text } from "@codemirror/state";
import { parseAtxHeadingLine } from "../../../note/text/headings";
import type { TextRange } from "../contracts/view-modes";
import { indentWidth, LIST_LEVEL_WIDTH, parseListLine } from "../structure/list-lines";
import { blockRangeAtLine, blocksAt, firstTextOffset } from "./block-ranges";
import { orderedListSiblingMarks, renumberOrderedLists } from "./ordered-lists";

export type BlockMoveIntent = "before" | "after" | "child";

export type BlockMoveRefusal = "unknown-intent" | "target-inside-source" | "target-cannot-have-child";

export interface BlockMoveRequest {
  readonly sourceState: EditorState;
  /** The source's when left out. */
  readonly targetState?: EditorState;
  readonly sourceRange: TextRange & { readonly kind?: string };
  readonly targetLineFrom: number;
  readonly intent: BlockMoveIntent;
  readonly sameDocument?: boolean;
}

/** Where a block would go, and as what. A plan that was refused or changes nothing isn't carried out. */
export interface BlockMovePlan {
  readonly intent: BlockMoveIntent;
  readonly sourceRange: TextRange;
  readonly targetRange: TextRange;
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
  const { sourceState, targetState = sourceState, sourceRange, intent } = request;
  const { sameDocument = sourceState === targetState } = request;
  const { doc } = targetState;
  const line = doc.lineAt(request.targetLineFrom);
  const target = blockRangeAtLine(targetState, line.from);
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
    sourceKind: sourceRange.kind ?? null,
  };
  const refuse = (invalidReason: BlockMoveRefusal) => ({ ...unchanged, invalidReason });
  if (!["before", "after", "child"].includes(intent)) return refuse("unknown-intent");
  if (sameDocument && line.from >= sourceRange.from && line.from <= sourceRange.to) {
    return refuse("target-inside-source");
  }
  if (intent === "child" && !canTakeChildBlock(text, line.text)) return refuse("target-cannot-have-child");

  const places = {
    before: { insertPos: target.from, indicatorLineFrom: target.firstLineFrom },
    child: { insertPos: Math.min(line.to + 1, doc.length), indicatorLineFrom: line.from },
    after: { insertPos: Math.min(target.to + 1, doc.length), indicatorLineFrom: target.lastLineFrom },
  };
  const step = intent === "child" ? childStep(doc, line) : undefined;
  const plan = { ...unchanged, ...places[intent], transformedText: transformMovedText(text, intent, line.text, step) };
  return { ...plan, changed: !sameDocument || applySameDocumentMove(sourceState, plan).changed };
}

/** Moves a block within its note. */
export function applySameDocumentMove(state: EditorState, plan: BlockMovePlan): BlockMoveResult {
  if (plan.invalidReason) return NOTHING;
  const { sourceRange, insertPos, transformedText } = plan;
  const siblings = orderedListSiblingMarks(state, sourceRange);
  const staysInPlace = insertPos >= sourceRange.from && insertPos <= Math.min(sourceRange.to + 1, state.doc.length);
  let changes: ChangeSet;
  let start: number;
  if (staysInPlace) {
    changes = state.changes({ from: sourceRange.from, to: sourceRange.to, insert: transformedText });
    start = sourceRange.from;
  } else {
    const inserted = insertedText(state, insertPos, transformedText);
    changes = state.changes([removalRange(state, sourceRange), { from: insertPos, insert: inserted.text }]);
    start = changes.mapPos(insertPos, -1) + inserted.start;
  }
  const marks = siblings.map((mark) => changes.mapPos(mark, -1));
  const result = withNumbers(state, changes, start, [start, ...marks]);
  return { ...result, changed: result.changes !== null && !result.changes.apply(state.doc).eq(state.doc) };
}

/** Puts a block of another note where the plan says. */
export function insertMovedBlock(state: EditorState, plan: BlockMovePlan): BlockMoveResult {
  if (plan.invalidReason) return NOTHING;
  const { text, start } = insertedText(state, plan.insertPos, plan.transformedText);
  const changes = state.changes({ from: plan.insertPos, insert: text });
  return withNumbers(state, changes, plan.insertPos + start, [plan.insertPos + start]);
}

/** Takes a block out of the note that it left. */
export function removeMovedBlock(state: EditorState, sourceRange: TextRange): BlockMoveResult {
  const changes = state.changes(removalRange(state, sourceRange));
  const marks = orderedListSiblingMarks(state, sourceRange).map((mark) => changes.mapPos(mark, -1));
  return { ...withNumbers(state, changes, 0, marks), movedTextStart: null };
}

function withNumbers(
  state: EditorState,
  changes: ChangeSet,
  start: number,
  positions: readonly number[],
): BlockMoveResult {
  const after = state.update({ changes, filter: false }).state;
  const numbers = renumberOrderedLists(
    after,
    positions.map((position) => firstTextOffset(after.doc.lineAt(position))),
  );
  const all = changes.compose(numbers);
  return { changed: !all.empty, changes: all, movedTextStart: numbers.mapPos(start, -1) };
}

/** Only items stand below items. */
export function canTakeChildBlock(movedText: string, targetLineText: string): boolean {
  const first = movedText.split("\n").find((line) => line.trim() !== "") ?? "";
  return parseListLine(targetLineText) !== null && parseListLine(first) !== null;
}

/**
 * How much deeper the items below an item stand: as those that it has, or as it stands below its own. Between lists of
 * two blanks, an item with four would hold those that follow it.
 */
function childStep(doc: Text, item: Line): number {
  const own = indentWidth(item.text);
  for (let number = item.number + 1; number <= doc.lines; number += 1) {
    const { text } = doc.line(number);
    if (text.trim() === "") continue;
    if (parseListLine(text) && indentWidth(text) > own) return indentWidth(text) - own;
    break;
  }
  for (let number = item.number - 1; number >= 1 && own > 0; number -= 1) {
    const { text } = doc.line(number);
    if (text.trim() !== "" && indentWidth(text) < own) return own - indentWidth(text);
  }
  return LIST_LEVEL_WIDTH;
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
  if (!parseListLine(first) && !(target && joinsItems(movedText))) return movedText;
  const wanted = (target?.indentLen ?? 0) + (intent === "child" ? step : 0);
  const delta = wanted - indentWidth(first);
  return delta === 0 ? movedText : lines.map((line) => shiftIndentation(line, delta)).join("\n");
}

function shiftIndentation(line: string, delta: number): string {
  if (line.trim() === "") return line;
  const leading = /^[ \t]*/.exec(line)![0];
  const width = Math.max(0, indentWidth(line) + delta);
  const usesTabs = leading.startsWith("\t") && width % LIST_LEVEL_WIDTH === 0;
  return (usesTabs ? "\t".repeat(width / LIST_LEVEL_WIDTH) : " ".repeat(width)) + line.slice(leading.length);
}

/** A block goes with the line break behind it, and the last one with that before it. */
function removalRange({ doc }: EditorState, { from, to }: TextRange): TextRange {
  return to < doc.length ? { from, to: to + 1 } : { from: Math.max(from - 1, 0), to };
}

function insertedText(
  state: EditorState,
  position: number,
  text: string,
): { readonly text: string; readonly start: number } {
  const { doc } = state;
  const next = doc.lineAt(position);
  // Behind a last line that doesn't end in a line break.
  const isBehindText = next.from < position;
  const above = isBehindText ? next : next.number > 1 ? doc.line(next.number - 1) : null;
  const isOther = joinsItems(text);
  const isDivided = above !== null && (swallowsNext(state, above) || (isOther && standsInItem(state, above)));
  const start = (isBehindText ? "\n" : "") + (isDivided ? "\n" : "");
  const goesOn = next.text.trim() !== "" && SWALLOWING_LINE.test(text.slice(text.lastIndexOf("\n") + 1));
  const needsBlank = goesOn || (isOther && (parseListLine(next.text) !== null || HEADING_UNDERLINE.test(next.text)));
  const end = isBehindText ? "" : needsBlank ? "\n\n" : "\n";
  return { text: start + text + end, start: start.length };
}

/** Quotes and tables take in the line right below them. */
const SWALLOWING_BLOCKS = new Set(["Blockquote", "Table"]);
const SWALLOWING_LINE = /^\s*[>|]/;
/** Right below words, such a line makes a heading of them. */
const HEADING_UNDERLINE = /^ {0,3}(-+|=+)\s*$/;

function swallowsNext(state: EditorState, line: Line): boolean {
  const top = line.text.trim() === "" ? null : blocksAt(state, firstTextOffset(line)).top;
  return top !== null && SWALLOWING_BLOCKS.has(top.name);
}

/** Right below an item, words go on with it, and a numbered item right below words goes on with those. */
function joinsItems(text: string): boolean {
  const first = text.split("\n", 1)[0]!;
  return first.trim() !== "" && !parseListLine(first) && !parseAtxHeadingLine(first);
}

function standsInItem(state: EditorState, line: Line): boolean {
  return line.text.trim() !== "" && blocksAt(state, firstTextOffset(line)).item !== null;
}
