import { type ChangeSpec, EditorSelection } from "@codemirror/state";
import type { Command, EditorView } from "@codemirror/view";
import { hasInlineMarkup } from "../commands/inline-text";
import type { TextRange } from "../contracts/view-modes";
import { bindEditorKeys } from "../editor-keys";
import { findHighlightAtSelection, readHighlightColorMarker } from "../markdown/highlight-markup";
import { type FormatSegment, formatSegments, withoutBlanks } from "./format-segments";
import { type InlineMarkupKind, stripInlineMarkup, stripMarkupOf } from "./strip-markup";
import { wordRangeAt } from "./text-ranges";

const MARKERS: Readonly<Record<string, string>> = {
  bold: "**",
  italic: "*",
  strikethrough: "~~",
  highlight: "==",
  code: "`",
} satisfies Record<InlineMarkupKind, string>;

/** Formats the selected words, or takes the format away. Over several lines, each has its own markers. */
export function toggleInlineMarker(view: EditorView, kind: InlineMarkupKind): void {
  const { state } = view;
  const { main } = state.selection;
  const marker = Object.hasOwn(MARKERS, kind) ? MARKERS[kind]! : null;
  if (main.empty || marker === null || state.readOnly) return;
  const edits = formatSegments(state, main).flatMap((segment) => {
    const words = withoutBlanks(state, segment);
    return words ? [toggleRange(view, withWholePairs(view, words, marker), kind, marker)] : [];
  });
  // As long as some of the lines lack the format, they get it, and the others keep it.
  const adds = edits.some((edit) => edit.adds);
  const changes = edits.filter((edit) => edit.adds === adds).flatMap((edit) => edit.changes);
  if (changes.length === 0) return;
  const isOneLine = state.doc.lineAt(main.from).number === state.doc.lineAt(main.to).number;
  view.dispatch({ changes, ...(isOneLine && { selection: edits[0]!.selection }), userEvent: "input.format" });
}

/** Markers are out of sight, so a selection may hold one of a pair. It then means the words between them. */
function withWholePairs({ state }: EditorView, { from, to }: TextRange, marker: string): TextRange {
  const { text, from: start } = state.doc.lineAt(from);
  const [before, selected, after] = [
    text.slice(0, from - start),
    text.slice(from - start, to - start),
    text.slice(to - start),
  ];
  const sign = marker[0]!;
  const uneven = signsAtStart(selected, sign) - signsAtEnd(selected, sign);
  return uneven > 0
    ? { from: from + Math.min(uneven, signsAtStart(after, sign)), to }
    : { from, to: to - Math.min(-uneven, signsAtEnd(before, sign)) };
}

function signsAtStart(text: string, sign: string): number {
  let count = 0;
  while (text[count] === sign) count += 1;
  return count;
}

function signsAtEnd(text: string, sign: string): number {
  let count = 0;
  while (text[text.length - 1 - count] === sign) count += 1;
  return count;
}

interface FormatEdit {
  readonly adds: boolean;
  readonly changes: readonly ChangeSpec[];
  /** It covers the words alone, so that the same key takes the markers away again. */
  readonly selection: { readonly anchor: number; readonly head: number };
}

function toggleRange(view: EditorView, { from, to }: TextRange, kind: InlineMarkupKind, marker: string): FormatEdit {
  const { length } = marker;
  const text = view.state.sliceDoc(from, to);
  // Either the words are selected and their markers stand around them, or the markers are selected too.
  const outside = isEnclosed(view, from, to, kind, marker) ? length : 0;
  if (outside === 0 && !hasInlineMarkup(text, kind)) {
    const bare = stripMarkupOf(text, kind);
    const changes = [
      { from, insert: marker },
      { from: to, insert: marker },
    ];
    return {
      adds: true,
      changes: bare === text ? changes : [{ from, to, insert: marker + bare + marker }],
      selection: { anchor: from + length, head: from + length + bare.length },
    };
  }
  const start = from - outside;
  const end = to + outside;
  return {
    adds: false,
    changes: [
      { from: start, to: start + length },
      { from: end - length, to: endOfMarkup(view, end, kind) },
    ],
    selection: { anchor: start, head: end - 2 * length },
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
  return kind !== "italic" || Math.min(signsAtEnd(before, "*"), signsAtStart(after, "*")) !== 2;
}

/** Without a selection a key formats the word around the caret, or what is typed next. */
function toggleAtCaret(view: EditorView, kind: InlineMarkupKind): void {
  const { state } = view;
  const { head } = state.selection.main;
  const marker = MARKERS[kind]!;
  const { length } = marker;
  const line = state.doc.lineAt(head);
  const before = line.text.slice(0, head - line.from);
  const after = line.text.slice(head - line.from);
  // Two asterisks close bold text alone.
  const isItalic = kind === "italic";
  const isClosing = after.startsWith(marker) && !(isItalic && signsAtStart(after, "*") === 2);
  const isOpen = isItalic ? /(?<!\*)\*(?:\*\*)?(?!\*)/.test(before) : before.includes(marker);
  const word = wordRangeAt(state, head);
  const userEvent = "input.format";
  if (isEnclosed(view, head, head, kind, marker)) {
    view.dispatch({ changes: { from: head - length, to: head + length }, userEvent });
  } else if (isClosing && isOpen) {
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
    const { changes } = toggleRange(view, word, kind, marker);
    view.dispatch({ changes, selection: { anchor: head + shift }, userEvent });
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
