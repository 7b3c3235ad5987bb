/*
 * Changes the markup of highlights in the document: puts it round selected words, gives a
 * highlight another colour marker, or takes the markup away. The command for the selection works
 * out its changes line by line against the same old text and sends them as one transaction. The
 * other two take a range from the caller and go through `readHighlight`, which refuses one that no
 * longer fits. Each command returns false without dispatching when it has nothing to do or the
 * editor is read-only.
 */
import type { ChangeSpec, Line } from "@codemirror/state";
import type { EditorView } from "@codemirror/view";
import type { TextRange } from "../contracts/view-modes";
import { formatSegments, withoutBlanks } from "../formatting/format-segments";
import { withLinksAtEnds } from "../formatting/inline-formatting";
import { findMarkup } from "../formatting/strip-markup";
import {
  buildHighlightColorMarker,
  findHighlightAtSelection,
  parseHighlightMarkup,
} from "../markdown/highlight-markup";

/**
 * Highlights the selected words, each line by itself, or gives the highlights that they lie in another colour.
 * True when that changed anything.
 */
export function applyHighlightColor(view: EditorView | null, color: string | null): boolean {
  const selection = view?.state.selection.main;
  if (!view || !selection || selection.empty || view.state.readOnly) return false;
  const { state } = view;
  const marker = buildHighlightColorMarker(color);
  const changes = formatSegments(state, selection).flatMap((segment): ChangeSpec[] => {
    const selected = withoutBlanks(state, segment);
    if (!selected) return [];
    const words = withLinksAtEnds(selected, segment.line);
    const highlight = findHighlightAtSelection(segment.line.text, segment.line.from, words.from, words.to);
    if (!highlight) {
      const { before, after } = cutHighlights(segment.line, words);
      // Some of these positions can coincide, and inserts at one position keep the order of this
      // list: an old highlight is closed before the new one opens, and the new one is closed
      // before the rest opens again.
      return [...before, { from: words.from, insert: "==" }, { from: words.to, insert: `==${marker}` }, ...after];
    }
    return highlight.marker === marker ? [] : [{ from: highlight.markupTo, to: highlight.to, insert: marker }];
  });
  if (changes.length === 0) return false;
  const set = state.changes(changes);
  // The bias keeps the new signs out of the selection. With "b" selected in "a b", from 2 to 3,
  // the start moves to 4 and the end to 5, which is "b" again in "a ==b==".
  const from = set.mapPos(selection.from, 1);
  const to = Math.max(from, set.mapPos(selection.to, -1));
  // A selection made backwards keeps its head at the front.
  const isForward = selection.head >= selection.anchor;
  view.dispatch({
    changes: set,
    selection: isForward ? { anchor: from, head: to } : { anchor: to, head: from },
    userEvent: "input.format",
  });
  return true;
}

/** Takes words out of the highlights that hold some of them. The other words there keep theirs. */
function cutHighlights({ from: start, text }: Line, { from, to }: TextRange) {
  // Take "==one two== six" with the words from 6 to 15: "==" goes in at 5, behind "one", and the
  // old closing signs from 9 to 11 are deleted. Together with the caller's signs that gives
  // "==one== ==two six==" and the marker.
  const before: ChangeSpec[] = [];
  const after: ChangeSpec[] = [];
  for (const found of findMarkup(text, "highlight")) {
    // A highlight that merely touches the words at an edge is left alone.
    if (start + found.to <= from || start + found.from >= to) continue;
    // The clamping leaves `left` empty when the words begin before the contents, and `right` empty
    // when they end behind them. A blank rest loses its signs, so no highlight without words
    // remains.
    const left = text.slice(found.contentFrom, Math.max(found.contentFrom, from - start));
    const right = text.slice(Math.min(found.contentTo, to - start), found.contentTo);
    // The rest on the left gets a copy of the old closing markup. The rest on the right still has
    // that closing and needs only a new opening. Blanks next to the cut stay outside both.
    before.push(
      left.trim() === ""
        ? { from: start + found.from, to: start + found.contentFrom }
        : { from: from - left.length + left.trimEnd().length, insert: text.slice(found.contentTo, found.to) },
    );
    after.push(
      right.trim() === ""
        ? { from: start + found.contentTo, to: start + found.to }
        : { from: to + right.length - right.trimStart().length, insert: "==" },
    );
  }
  return { before, after };
}

/**
 * Gives one highlight another colour. `expectedSource` is what the caller saw there: nothing changes when the
 * text is another by now.
 */
export function setHighlightColor(
  view: EditorView | null,
  from: number,
  to: number,
  color: string | null,
  expectedSource?: string,
): boolean {
  const highlight = readHighlight(view, from, to, expectedSource);
  const marker = buildHighlightColorMarker(color);
  if (!view || !highlight || highlight.marker === marker) return false;
  // Only what follows the closing signs is replaced. Without a marker there, that range is empty
  // and the new one is simply inserted.
  view.dispatch({
    changes: { from: from + highlight.markupLength, to, insert: marker },
    userEvent: "input.format",
  });
  return true;
}

/** Leaves the text of one highlight and takes away the rest. */
export function removeHighlight(view: EditorView | null, from: number, to: number, expectedSource?: string): boolean {
  const highlight = readHighlight(view, from, to, expectedSource);
  if (!view || !highlight) return false;
  // For "==one==" at 0 to 7 this deletes 0 to 2 and 5 to 7. The second range runs up to `to`, so a
  // marker goes together with the closing signs.
  view.dispatch({
    changes: [
      { from, to: from + 2 },
      { from: from + highlight.markupLength - 2, to },
    ],
    userEvent: "input.format",
  });
  return true;
}

function readHighlight(view: EditorView | null, from: number, to: number, expectedSource?: string) {
  if (!view || view.state.readOnly || from < 0 || to <= from || to > view.state.doc.length) return null;
  const source = view.state.sliceDoc(from, to);
  if (expectedSource !== undefined && source !== expectedSource) return null;
  return parseHighlightMarkup(source);
}
