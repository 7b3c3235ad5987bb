import type { ChangeSpec } from "@codemirror/state";
import type { EditorView } from "@codemirror/view";
import { formatSegments, withoutBlanks } from "../formatting/format-segments";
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
    const words = withoutBlanks(state, segment);
    if (!words) return [];
    const highlight = findHighlightAtSelection(segment.line.text, segment.line.from, words.from, words.to);
    if (!highlight) {
      return [
        { from: words.from, insert: "==" },
        { from: words.to, insert: `==${marker}` },
      ];
    }
    return highlight.marker === marker ? [] : [{ from: highlight.markupTo, to: highlight.to, insert: marker }];
  });
  if (changes.length === 0) return false;
  const set = state.changes(changes);
  const from = set.mapPos(selection.from, 1);
  const to = Math.max(from, set.mapPos(selection.to, -1));
  const isForward = selection.head >= selection.anchor;
  view.dispatch({
    changes: set,
    selection: isForward ? { anchor: from, head: to } : { anchor: to, head: from },
    userEvent: "input.format",
  });
  return true;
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
