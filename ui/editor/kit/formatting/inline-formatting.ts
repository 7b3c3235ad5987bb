import { type ChangeSpec, EditorSelection, type Line } from "@codemirror/state";
import type { Command, EditorView } from "@codemirror/view";
import { hasInlineMarkup } from "../commands/inline-text";
import type { TextRange } from "../contracts/view-modes";
import { bindEditorKeys } from "../editor-keys";
import { findHighlightAtSelection, readHighlightColorMarker } from "../markdown/highlight-markup";
import { type FormatSegment, formatSegments, selectedWords, withoutBlanks } from "./format-segments";
import {
  findMarkup,
  findVerbatim,
  type InlineMarkupKind,
  type MarkupRange,
  stripInlineMarkup,
  stripMarkupOf,
} from "./strip-markup";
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

function toggleRange(view: EditorView, selected: TextRange, kind: InlineMarkupKind, marker: string): FormatEdit {
  const { length } = marker;
  const line = view.state.doc.lineAt(selected.from);
  const range = withLinksAtEnds(selected, line);
  const formatted = findMarkup(line.text, kind).map((found) => shiftMarkup(found, line.from));
  const around = formatted.find((found) => found.from <= range.from && range.to <= found.to);
  const inside = around && {
    from: Math.max(range.from, around.contentFrom),
    to: Math.min(range.to, around.contentTo),
  };
  const isPart = inside && (inside.from > around.contentFrom || inside.to < around.contentTo);
  if (isPart && inside.from < inside.to) return takeFromPart(view, inside, around, marker);
  // Words that begin or end within formatted ones join these.
  const { from, to } = around ? range : withCrossed(range, formatted);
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

/** Takes the format from some of the words that share it. The others keep it, each with signs of their own. */
function takeFromPart(view: EditorView, part: TextRange, around: MarkupRange, marker: string): FormatEdit {
  const { state } = view;
  const line = state.doc.lineAt(part.from);
  const others = (["bold", "italic", "strikethrough", "highlight"] as const).flatMap((kind) =>
    findMarkup(line.text, kind),
  );
  const whole = [...others, ...findVerbatim(line.text)]
    .map((found) => shiftMarkup(found, line.from))
    .filter(({ from, to }) => from >= around.contentFrom && to <= around.contentTo);
  const { from, to } = withCrossed(part, whole);
  const before = state.sliceDoc(around.contentFrom, from);
  const after = state.sliceDoc(to, around.contentTo);
  const closing = state.sliceDoc(around.contentTo, around.to);
  const start = before.trim() === "" ? null : from - (before.length - before.trimEnd().length);
  const end = after.trim() === "" ? null : to + (after.length - after.trimStart().length);
  const shift = start === null ? around.from - around.contentFrom : closing.length;
  return {
    adds: false,
    changes: [
      start === null ? { from: around.from, to: around.contentFrom } : { from: start, insert: closing },
      end === null ? { from: around.contentTo, to: around.to } : { from: end, insert: marker },
    ],
    selection: { anchor: from + shift, head: to + shift },
  };
}

/** A range with the links and the code in which one of its ends stands: markers within them would break them. */
export function withLinksAtEnds({ from, to }: TextRange, line: Line): TextRange {
  const found = findVerbatim(line.text).map((each) => shiftMarkup(each, line.from));
  // Signs between its brackets would lead a wikilink to another note.
  const isWikilink = (at: number) => /^!?\[\[/.test(line.text.slice(at - line.from));
  const around = found.find((each) => each.from <= from && to <= each.to && isWikilink(each.from));
  if (around) return { from: around.from, to: around.to };
  const first = found.find((each) => each.from < from && from < each.to && each.to <= to);
  const last = found.find((each) => each.from < to && to < each.to && from <= each.from);
  return { from: first?.from ?? from, to: last?.to ?? to };
}

/** A range with all of what it begins or ends within. */
function withCrossed(range: TextRange, found: readonly TextRange[]): TextRange {
  let { from, to } = range;
  for (const each of found) {
    const isCrossed = each.from < to && each.to > from && (each.from < from || each.to > to);
    if (isCrossed) [from, to] = [Math.min(from, each.from), Math.max(to, each.to)];
  }
  return { from, to };
}

function shiftMarkup({ from, contentFrom, contentTo, to }: MarkupRange, by: number): MarkupRange {
  return { from: from + by, contentFrom: contentFrom + by, contentTo: contentTo + by, to: to + by };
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
    view.dispatch({ changes: toggleRange(view, word, kind, marker).changes, userEvent });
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
  // Whoever selects a line by the keys selects its end, too.
  const words = selectedWords(state, state.selection.main);
  if (!words || state.readOnly) return;
  const { from, to } = words;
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
