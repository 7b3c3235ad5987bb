import { EditorState, type Extension } from "@codemirror/state";
import { EditorView } from "@codemirror/view";
import { findBlockAnchors, readBlockAnchorBody } from "../../../records/editor/block-anchors";
import { selectionTouches } from "../../kit/caret";
import { editorSourceNoteId, editorVault } from "../../kit/state-values";
import { blockReplacements } from "../../live-preview/block-replacements";
import { type AnchorFence, findAnchorFences } from "./anchor-fences";
import { focusBlock } from "./block-keys";
import { EDITOR_BLOCKS } from "./editor-blocks";
import { bringStoredBlock, copyIdOf, moveHomes, readStoredBlock, rememberHome } from "./stored-block";

/** Shows the blocks whose settings stand in the note's blocks file, in place of their anchors. */
const drawnBlocks = blockReplacements<AnchorFence>({
  find(state) {
    const fences = findAnchorFences(state);
    const noteId = state.facet(editorSourceNoteId);
    if (noteId) for (const { body } of fences) rememberHome(noteId, readBlockAnchorBody(body)?.id);
    return fences;
  },
  // An anchor that names nothing is mended in the text. The others hold nothing that one would edit there.
  isRevealed: (state, { from, to, body }) => selectionTouches(state, from, to) && readBlockAnchorBody(body) === null,
  createWidget: (state, { info, body }) => EDITOR_BLOCKS[info].createWidget(body, state),
  enter: (view, { from }, forward) => focusBlock(view, from, forward),
});

const ARRIVALS = ["input.paste", "input.drop", "input.copyline", "move"];

/** A block and its copy in the same note are set up apart: who changes what one of them shows means that one. */
const setCopiesApart = EditorState.transactionFilter.of((transaction) => {
  const { docChanged, startState, changes } = transaction;
  const isCopy = transaction.isUserEvent("input.paste") || transaction.isUserEvent("input.copyline");
  if (!docChanged || !isCopy) return transaction;
  const present = new Map(findAnchorFences(startState).map((fence) => [readBlockAnchorBody(fence.body)?.id, fence]));
  changes.iterChanges((start, end) => {
    for (const [id, { from, to }] of present) if (start <= from && end >= to) present.delete(id);
  });
  const renames: { readonly from: number; readonly to: number; readonly insert: string }[] = [];
  changes.iterChanges((_fromA, _toA, start, _toB, inserted) => {
    const text = present.size > 0 ? inserted.toString() : "";
    let at = 0;
    for (const { id, type } of findBlockAnchors(text)) {
      const written = JSON.stringify(id);
      const found = text.indexOf(written, at);
      // Plug-ins look for the settings of their blocks at once.
      if (type === null || !present.has(id) || found < 0) continue;
      at = found + written.length;
      renames.push({ from: start + found, to: start + at, insert: JSON.stringify(copyIdOf(id)) });
    }
  });
  return renames.length === 0 ? transaction : [transaction, { changes: renames, sequential: true }];
});

function idsIn(state: EditorState): string[] {
  return findAnchorFences(state).flatMap(({ body }) => readBlockAnchorBody(body)?.id ?? []);
}

/** Takes blocks along from the note that they come from. It may be gone when they are first seen here. */
const arrivingBlocks = EditorView.updateListener.of(({ docChanged, transactions, startState, state }) => {
  const noteId = state.facet(editorSourceNoteId);
  if (!docChanged || !noteId || state.readOnly) return;
  for (const transaction of transactions) {
    if (transaction.isUserEvent("delete.cut")) {
      const left = new Set(idsIn(state));
      moveHomes(
        idsIn(startState).filter((id) => !left.has(id)),
        noteId,
      );
    }
    if (!ARRIVALS.some((event) => transaction.isUserEvent(event))) continue;
    transaction.changes.iterChanges((_fromA, _toA, _fromB, _toB, inserted) => {
      for (const { id } of findBlockAnchors(inserted.toString())) {
        const bring = idsIn(startState).includes(id) ? readStoredBlock : bringStoredBlock;
        // What fails is tried again, and told, where the block is drawn.
        bring(state.facet(editorVault), noteId, id, true).catch(() => {});
      }
    });
  }
});

export const storedBlocks: Extension = [drawnBlocks, setCopiesApart, arrivingBlocks];
