import { ensureSyntaxTree } from "@codemirror/language";
import { EditorState } from "@codemirror/state";
import { clamp } from "../../../shared/clamp";
import { messageOf } from "../../../shared/error-message";
import {
  type BlockMoveIntent,
  type BlockMoveRefusal,
  insertMovedBlock,
  planBlockMove,
  removeMovedBlock,
} from "../../../ui/editor/kit/commands/block-move";
import { noteMarkdown } from "../../../ui/editor/kit/markdown/language";
import { structureIndexField } from "../../../ui/editor/kit/structure/structure-index";
import { showToast } from "../../../ui/kit/toast";
import { diffTextToEdits } from "../../../ui/note/text/diff-text";
import { followInsertedLines } from "../../../ui/note/text/inserted-lines";
import { mergeBodies } from "../../../ui/note-session/merge-bodies";
import type { LinkOperations, TextCarriage } from "../../../ui/vault/data-layer/operations/links";
import type { TextOperations } from "../../../ui/vault/data-layer/operations/texts";

/** The notes between which blocks move. */
export type BlockMoveData = Pick<TextOperations, "readText"> &
  Pick<LinkOperations, "applyStructuralBody" | "carryText">;

export type BlockMoveReason =
  | "unavailable"
  | "same-note-or-missing"
  | "invalid-input"
  | "missing-note"
  | "invalid-source"
  | "no-change"
  | BlockMoveRefusal;

export type BlockMoveOutcome =
  | { readonly changed: false; readonly reason: BlockMoveReason }
  | { readonly changed: true; readonly partial?: false }
  /** The block stands in both notes: it couldn't be taken out of the first. */
  | { readonly changed: true; readonly partial: true; readonly error: unknown };

interface BlockDestination {
  /** Null while no vault is open. */
  readonly dataApi: BlockMoveData | null;
  readonly targetNoteId: string;
  /** Counted from 0, in the text that is on the screen. Without it, the last line. */
  readonly targetLine?: number | null;
  readonly intent: BlockMoveIntent;
}

export interface BlockMove extends BlockDestination, Pick<TextCarriage, "agreed"> {
  readonly sourceNoteId: string;
  readonly sourceRange: { readonly from: number; readonly to: number };
  /**
   * Takes the block out of the note in its editor, where undo brings it back and calls `takeBack`. False when it has to
   * be taken out of the stored text.
   */
  readonly removeSource?: ((takeBack: () => void) => boolean) | undefined;
}

/** The longest that the parser may take for the text before a target. */
const PARSE_MS = 40;

/** Moves a block into another note. It is written there first, so that a failure doubles it and never loses it. */
export async function moveCanvasBlockBetweenNotes(move: BlockMove): Promise<BlockMoveOutcome> {
  const { dataApi, sourceNoteId, targetNoteId, sourceRange } = move;
  if (!dataApi) return refuse("unavailable");
  if (!sourceNoteId || !targetNoteId || sourceNoteId === targetNoteId) return refuse("same-note-or-missing");
  const [source, target] = await Promise.all([readText(dataApi, sourceNoteId), readText(dataApi, targetNoteId)]);
  if (source === null || target === null) return refuse("missing-note");
  const from = clamp(Number(sourceRange.from) || 0, 0, source.length);
  const to = clamp(Number(sourceRange.to) || 0, 0, source.length);
  if (to <= from) return refuse("invalid-source");
  const text = source.slice(from, to);

  const { agreed } = move;
  const carriage = { from: sourceNoteId, to: targetNoteId, source: "canvas-block-move", agreed };
  const carried = await dataApi.carryText(text, carriage);
  const { outcome, takeBack } = await insertBlock(move, dataApi, target, carried.text, "canvas-block-move");
  if (!outcome.changed || move.removeSource?.(takeBack)) return outcome;
  try {
    await dataApi.applyStructuralBody(sourceNoteId, (body) => withoutBlock(body, source, from, text), {
      source: "canvas-block-move",
    });
  } catch (error) {
    return { changed: true, partial: true, error };
  }
  return { changed: true };
}

/** Puts a text that was dropped on a note's card into the note. */
export async function dropTextIntoCanvasNote(
  drop: BlockDestination & { readonly sourceText: string },
): Promise<BlockMoveOutcome> {
  const { dataApi, targetNoteId, sourceText } = drop;
  if (!dataApi) return refuse("unavailable");
  if (!targetNoteId || typeof sourceText !== "string" || sourceText === "") return refuse("invalid-input");
  const target = await readText(dataApi, targetNoteId);
  if (target === null) return refuse("missing-note");
  return (await insertBlock(drop, dataApi, target, withLineFeeds(sourceText), "canvas-block-drop")).outcome;
}

async function insertBlock(
  { targetNoteId, targetLine, intent }: BlockDestination,
  dataApi: BlockMoveData,
  shown: string,
  text: string,
  source: string,
): Promise<{ readonly outcome: BlockMoveOutcome; readonly takeBack: () => void }> {
  const shownDoc = EditorState.create({ doc: shown }).doc;
  const lineNumber =
    typeof targetLine === "number" && Number.isFinite(targetLine)
      ? clamp(Math.trunc(targetLine) + 1, 1, shownDoc.lines)
      : shownDoc.lines;
  const lineFrom = shownDoc.line(lineNumber).from;
  let refusal: BlockMoveReason = "no-change";
  let inserted: { readonly before: string; readonly after: string } | null = null;
  // The note may have changed since it was read, also between two attempts to write it.
  const insert = (body: string) => {
    inserted = null;
    const current = withLineFeeds(body);
    const offset = followOffset(shown, current, lineFrom);
    const targetState = createMarkdownEditorState(current, offset);
    const plan = planBlockMove({
      sourceState: EditorState.create({ doc: text }),
      targetState,
      sourceRange: { from: 0, to: text.length },
      targetLineFrom: targetState.doc.lineAt(offset).from,
      intent,
      sameDocument: false,
    });
    const { changes } = insertMovedBlock(targetState, plan);
    if (plan.invalidReason || !changes || changes.empty) {
      refusal = plan.invalidReason ?? "no-change";
      return body;
    }
    inserted = { before: current, after: changes.apply(targetState.doc).toString() };
    return inserted.after;
  };
  await dataApi.applyStructuralBody(targetNoteId, insert, { source });
  const takeBack = () => {
    if (!inserted) return;
    const { before, after } = inserted;
    const isWhole = followInsertedLines(before, after);
    // What was written beside it since stays.
    const withoutText = (body: string) => {
      const current = withLineFeeds(body);
      if (!isWhole(current)) throw new Error("It was changed there since.");
      return mergeBodies(after, before, current);
    };
    dataApi.applyStructuralBody(targetNoteId, withoutText, { source }).catch((error: unknown) => {
      showToast({ message: `The block also stays in the note that it was moved to: ${messageOf(error)}` });
    });
  };
  return { outcome: inserted ? { changed: true } : refuse(refusal), takeBack };
}

/** The body without the block that was read at `from`. Throws when somebody has changed the block since. */
function withoutBlock(body: string, read: string, from: number, text: string): string {
  const current = withLineFeeds(body);
  const start = followOffset(read, current, from);
  // Words that were added at its ends belong to it too.
  const isSame = wholeLines(current, start, start + text.length) === wholeLines(read, from, from + text.length);
  if (!isSame) throw new Error("The block has changed since it was moved.");
  const state = createMarkdownEditorState(current, start + text.length);
  const { changes } = removeMovedBlock(state, { from: start, to: start + text.length });
  return changes ? changes.apply(state.doc).toString() : body;
}

function wholeLines(text: string, from: number, to: number): string {
  const end = text.indexOf("\n", to);
  return text.slice(text.lastIndexOf("\n", from - 1) + 1, end === -1 ? text.length : end);
}

/** Where a place of one text lies in a later one. */
function followOffset(before: string, after: string, offset: number): number {
  let moved = offset;
  for (const { position, removed, inserted } of diffTextToEdits(before, after)) {
    if (position > offset) break;
    // In the middle of what was replaced, the end of the replacement is as near as it gets.
    moved += inserted.length - Math.min(removed.length, offset - position);
  }
  return clamp(moved, 0, after.length);
}

/** A note's text, parsed as an editor does it as far as `upTo`. */
function createMarkdownEditorState(text: string, upTo: number): EditorState {
  const state = EditorState.create({ doc: text, extensions: [noteMarkdown, structureIndexField] });
  ensureSyntaxTree(state, Math.min(state.doc.length, state.doc.lineAt(upTo).to + 1), PARSE_MS);
  // What has been parsed shows with the next transaction.
  return state.update({}).state;
}

/** The text as editors count it, with what is being typed. */
async function readText(dataApi: BlockMoveData, noteId: string): Promise<string | null> {
  const body = await dataApi.readText(noteId);
  return body === null ? null : withLineFeeds(body);
}

function withLineFeeds(text: string): string {
  return text.replace(/\r\n?/g, "\n");
}

function refuse(reason: BlockMoveReason): BlockMoveOutcome {
  return { changed: false, reason };
}
