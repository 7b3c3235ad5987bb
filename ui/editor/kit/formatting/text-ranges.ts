import type { EditorState } from "@codemirror/state";
import type { EditorView } from "@codemirror/view";
import { isLinkableDestination } from "../../../note/links/link-addresses";
import { findWebAddresses } from "../../../note/locale/web-addresses";
import { UNSPACED, wordWithin } from "../../../note/text/unspaced-words";
import type { TextRange } from "../contracts/view-modes";
import { linksInLine } from "../links-in-line";
import { selectFormattedWord } from "../type-over-selection";
import { formatSegments, withoutBlanks } from "./format-segments";

/** A web address in a note, with the words that stand for it; none for a bare address. */
export interface UrlRange extends TextRange {
  readonly url: string;
  readonly alias: string;
}

/** The web address at a position, its label included. */
export function urlRangeAt(state: EditorState, position: number): UrlRange | null {
  const line = state.doc.lineAt(position);
  const holds = ({ from, to }: TextRange) => from <= position && position <= to;
  const links = linksInLine(state, line, isLinkableDestination);
  const link = links.find(holds);
  if (link) {
    const { from, to, labelFrom, labelTo, address } = link;
    return { from, to, url: address, alias: state.sliceDoc(labelFrom, labelTo) };
  }
  const address = findWebAddresses(line.text)
    .map((found) => ({ from: line.from + found.from, to: line.from + found.to, url: found.text, alias: "" }))
    .find((found) => holds(found) && !links.some(({ from, to }) => found.from >= from && found.to <= to));
  return address ?? null;
}

const WORD_CHARACTER = /[\p{L}\p{M}\p{N}_]/u;

/** The word at a position, also when the position is at the end of the line behind it. */
export function wordRangeAt(state: EditorState | null | undefined, position: number | null): TextRange | null {
  if (!state || position === null) return null;
  const at = Math.max(0, Math.min(position, state.doc.length));
  const { from: lineStart, to: lineEnd, text } = state.doc.lineAt(at);
  const isWord = (offset: number) => isWordCharacterAt(text, offset);
  let from = at - lineStart;
  if (!isWord(from) && at === lineEnd) from -= 1;
  if (!isWord(from)) return null;
  let to = from + 1;
  while (isWord(from - 1)) from -= 1;
  while (isWord(to)) to += 1;
  return { from: lineStart + from, to: lineStart + to };
}

/** Also for either half of a character that takes two units. */
function isWordCharacterAt(text: string, offset: number): boolean {
  const isSecondHalf = /[\uDC00-\uDFFF]/.test(text[offset] ?? "");
  return WORD_CHARACTER.test(String.fromCodePoint(text.codePointAt(isSecondHalf ? offset - 1 : offset) ?? 32));
}

const WIDENING_MARKERS = ["**", "__", "~~", "==", "*", "_", "`"];

/** A range with all the markers directly around it, or null when there are none. */
export function widenOverMarkers(state: EditorState, from: number, to: number): TextRange | null {
  const line = state.doc.lineAt(from);
  if (from >= to || to > line.to) return null;
  let start = from - line.from;
  let end = to - line.from;
  for (;;) {
    const marker = WIDENING_MARKERS.find(
      (sign) => line.text.slice(0, start).endsWith(sign) && line.text.startsWith(sign, end),
    );
    if (!marker) break;
    start -= marker.length;
    end += marker.length;
  }
  return line.from + start === from ? null : { from: line.from + start, to: line.from + end };
}

/** The selected word with what an apostrophe joins to it, as in "don't" and "l'eau". */
function wholeWord(state: EditorState, from: number, to: number): TextRange {
  const { text, from: start, to: end } = state.doc.lineAt(from);
  if (from === to || to > end || !WORD_CHARACTER.test(state.sliceDoc(from, to))) return { from, to };
  const before = /(?<![\p{L}\p{M}\p{N}'’])(?:[\p{L}\p{M}\p{N}]+['’])+$/u.exec(text.slice(0, from - start))?.[0] ?? "";
  const after = /^(?:['’][\p{L}\p{M}\p{N}]+)+/u.exec(text.slice(to - start))?.[0] ?? "";
  return { from: from - before.length, to: to + after.length };
}

/** One word of the clause that a double click selects in Japanese or Chinese. */
function unspacedWord(view: EditorView, { from, to }: TextRange, point: MouseEvent): TextRange | null {
  const letters = view.state.sliceDoc(from, to);
  if (!UNSPACED.test(letters) || /[^\p{L}\p{M}\p{N}_]/u.test(letters)) return null;
  const { pos, assoc } = view.posAndSideAtCoords({ x: point.clientX, y: point.clientY }, false);
  const letter = (assoc < 0 ? pos - 1 : pos) - from;
  const word = wordWithin(letters, Math.max(0, Math.min(letter, letters.length - 1)));
  return { from: from + word.from, to: from + word.to };
}

/** A double click takes a whole word, and a formatted one with its markers, which may be hidden. */
export function markerAwareDoubleClick(event: MouseEvent, view: EditorView): boolean {
  if (event.detail !== 2) return false;
  const { from, to, anchor, head } = view.state.selection.main;
  const word = unspacedWord(view, { from, to }, event) ?? wholeWord(view.state, from, to);
  const widened = widenOverMarkers(view.state, word.from, word.to) ?? word;
  if (widened.from !== from || widened.to !== to) {
    const selection =
      head >= anchor ? { anchor: widened.from, head: widened.to } : { anchor: widened.to, head: widened.from };
    const effects = widened === word ? [] : selectFormattedWord.of(word);
    view.dispatch({ selection, effects, userEvent: "select.pointer" });
  }
  return false;
}

/** A triple click takes the words of a line. Its marker and its end aren't seen, and stay when one types over them. */
export function wordsOnTripleClick(event: MouseEvent, view: EditorView): boolean {
  const { from, to } = view.state.selection.main;
  const line = view.state.doc.lineAt(from);
  const isLine = event.detail === 3 && from === line.from && to >= line.to && to <= line.to + 1;
  if (!isLine || line.length === 0) return false;
  const [segment = line] = formatSegments(view.state, line);
  const words = withoutBlanks(view.state, segment) ?? segment;
  view.dispatch({ selection: { anchor: words.from, head: words.to }, userEvent: "select.pointer" });
  return false;
}
