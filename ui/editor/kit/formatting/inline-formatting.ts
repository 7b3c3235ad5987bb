import { EditorSelection, type TransactionSpec } from "@codemirror/state";
import type { Command, EditorView } from "@codemirror/view";
import { type InlineMarkupKind, toggleInlineMarkup } from "../commands/inline-text";
import type { TextRange } from "../contracts/view-modes";
import { bindEditorKeys } from "../editor-keys";
import { findHighlightAtSelection, readHighlightColorMarker } from "../markdown/highlight-markup";
import { type FormatSegment, formatSegments, withoutBlanks } from "./format-segments";
import { stripInlineMarkup } from "./strip-markup";
import { wordRangeAt } from "./text-ranges";

const MARKERS: Readonly<Record<string, string>> = {
  bold: "**",
  italic: "*",
  strikethrough: "~~",
  highlight: "==",
  code: "`",
} satisfies Record<InlineMarkupKind, string>;

/** Formats the selected words, or takes the format away. Over several lines, each gets its own markers. */
export function toggleInlineMarker(view: EditorView, kind: InlineMarkupKind): void {
  const { state } = view;
  const { main } = state.selection;
  const marker = Object.hasOwn(MARKERS, kind) ? MARKERS[kind]! : null;
  if (main.empty || marker === null || state.readOnly) return;
  const segments = formatSegments(state, main).flatMap((segment) => withoutBlanks(state, segment) ?? []);
  if (state.doc.lineAt(main.from).number === state.doc.lineAt(main.to).number) {
    if (segments[0]) view.dispatch(toggleRange(view, segments[0], kind, marker));
    return;
  }
  const changes = segments.flatMap(({ from, to }) => [
    { from, insert: marker },
    { from: to, insert: marker },
  ]);
  if (changes.length > 0) view.dispatch({ changes, userEvent: "input.format" });
}

/** The new selection covers the words alone, so that the same key takes the markers away again. */
function toggleRange(
  view: EditorView,
  { from, to }: TextRange,
  kind: InlineMarkupKind,
  marker: string,
): TransactionSpec {
  const { length } = marker;
  const text = view.state.sliceDoc(from, to);
  const userEvent = "input.format";
  // Either the words are selected and their markers stand around them, or the markers are selected too.
  const outside = isEnclosed(view, from, to, kind, marker) ? length : 0;
  if (outside === 0 && toggleInlineMarkup(text, kind).length > text.length) {
    return {
      changes: [
        { from, insert: marker },
        { from: to, insert: marker },
      ],
      selection: { anchor: from + length, head: to + length },
      userEvent,
    };
  }
  const start = from - outside;
  const end = to + outside;
  return {
    changes: [
      { from: start, to: start + length },
      { from: end - length, to: endOfMarkup(view, end, kind) },
    ],
    selection: { anchor: start, head: end - 2 * length },
    userEvent,
  };
}

/** The colour of a highlight stands behind its closing signs and goes with them. */
function endOfMarkup({ state }: EditorView, closedAt: number, kind: string): number {
  const line = state.doc.lineAt(closedAt);
  return kind === "highlight"
    ? closedAt + readHighlightColorMarker(line.text, closedAt - line.from).markerLength
    : closedAt;
}

function isEnclosed({ state }: EditorView, from: number, to: number, kind: string, marker: string): boolean {
  const line = state.doc.lineAt(from);
  const before = line.text.slice(0, from - line.from);
  const after = line.text.slice(to - line.from);
  if (!before.endsWith(marker) || !after.startsWith(marker)) return false;
  // Two asterisks are bold alone; one or three have an italic pair among them.
  return kind !== "italic" || Math.min(/\**$/.exec(before)![0].length, /^\**/.exec(after)![0].length) !== 2;
}

/** Without a selection a key formats the word around the caret, or what is typed next. */
function toggleAtCaret(view: EditorView, kind: InlineMarkupKind): void {
  const { state } = view;
  const { head } = state.selection.main;
  const marker = MARKERS[kind]!;
  const { length } = marker;
  const line = state.doc.lineAt(head);
  const before = line.text.slice(0, head - line.from);
  const isClosing = line.text.startsWith(marker, head - line.from);
  const word = wordRangeAt(state, head);
  const userEvent = "input.format";
  if (isClosing && before.endsWith(marker)) {
    view.dispatch({ changes: { from: head - length, to: head + length }, userEvent });
  } else if (isClosing && before.includes(marker)) {
    // Signs behind a blank close nothing, so the blank goes behind them.
    const blanks = before.slice(before.trimEnd().length);
    const changes =
      blanks === ""
        ? []
        : [
            { from: head - blanks.length, to: head },
            { from: head + length, insert: blanks },
          ];
    view.dispatch({ changes, selection: { anchor: head + length }, userEvent: blanks === "" ? "select" : userEvent });
  } else if (word && word.from < head && head < word.to) {
    const { from, to } = word;
    const shift = isEnclosed(view, from, to, kind, marker) ? -length : length;
    view.dispatch({ ...toggleRange(view, word, kind, marker), selection: { anchor: head + shift } });
  } else {
    view.dispatch({
      changes: { from: head, insert: marker + marker },
      selection: { anchor: head + length },
      userEvent,
    });
  }
}

/** Takes the inline markup out of the selected text. */
export function clearSelectionFormatting(view: EditorView): void {
  const { state } = view;
  if (state.selection.main.empty || state.readOnly) return;
  const changes = formatSegments(state, state.selection.main).flatMap((segment) => {
    const { from, to } = withHighlightMarkup(segment);
    const text = state.sliceDoc(from, to);
    const insert = stripInlineMarkup(text);
    return insert === text ? [] : [{ from, to, insert }];
  });
  if (changes.length > 0) view.dispatch({ changes, userEvent: "input.format" });
}

/** The colour of a highlight stands behind it and goes with it. */
function withHighlightMarkup({ line, from, to }: FormatSegment): TextRange {
  const highlight = findHighlightAtSelection(line.text, line.from, from, to);
  if (highlight?.contentFrom === from && highlight.contentTo === to) return highlight;
  const endsHighlight = line.text.slice(from - line.from, to - line.from).endsWith("==");
  return { from, to: endsHighlight ? to + readHighlightColorMarker(line.text, to - line.from).markerLength : to };
}

/** Makes a link of the selected words. */
export function wrapSelectionAsWikilink(view: EditorView): void {
  const { state } = view;
  const { from, to, empty } = state.selection.main;
  if (empty || state.readOnly) return;
  if (state.sliceDoc(Math.max(from - 2, 0), from) === "[[" && state.sliceDoc(to, to + 2) === "]]") return;
  view.dispatch({
    changes: [
      { from, insert: "[[" },
      { from: to, insert: "]]" },
    ],
    selection: EditorSelection.range(from + 2, to + 2),
    userEvent: "input.wikilink",
  });
}

function formatCommand(kind: InlineMarkupKind): Command {
  return (view) => {
    if (view.state.readOnly) return true;
    if (view.state.selection.main.empty) toggleAtCaret(view, kind);
    else toggleInlineMarker(view, kind);
    return true;
  };
}

export const formattingKeys = bindEditorKeys({
  bold: formatCommand("bold"),
  italic: formatCommand("italic"),
  strikethrough: formatCommand("strikethrough"),
  highlight: formatCommand("highlight"),
  code: formatCommand("code"),
});
