/*
 * Watches typing for an opening "==" and, after a pause, shows the colour picker at the caret. A
 * chosen colour is not written at once: it waits in `pending` until the highlight is closed on the
 * same line, and its marker is then inserted behind it. `update` drives all this, while timers
 * carry the steps that measure or change the view, which CodeMirror forbids during an update.
 * Moving the caret away from the opening withdraws the offer, and leaving the line drops the
 * waiting colour.
 */
import type { EditorState } from "@codemirror/state";
import { type EditorView, ViewPlugin, type ViewUpdate } from "@codemirror/view";
import { findHighlights } from "../../../note/text/highlights";
import { findCodeSpans } from "../../../note/text/inline-code";
import { buildHighlightColorMarker, type HighlightRange, readHighlightColorMarker } from "../markdown/highlight-markup";
import { getStructureIndex } from "../structure/structure-index";
import { type HighlightColorPicker, openHighlightColorPicker } from "./color-picker";

/** An opening "==" that was just typed. */
interface HighlightOpening {
  readonly from: number;
  readonly to: number;
}

/** Who types on wants no colour, and must not find half a word in the picker. */
const PAUSE_MS = 450;

/** Offers a colour for a highlight that begins, and writes it behind the highlight once that is closed. */
export class HighlightColorTrigger {
  private picker: HighlightColorPicker | null = null;
  /**
   * Start of the opening on offer, from the moment it is typed until its picker closes; -1 when
   * there is none. It is not mapped through changes, because a caret that is no longer two behind
   * it ends the offer anyway.
   */
  private openingFrom = -1;
  private timer: ReturnType<typeof setTimeout> | undefined;
  private pending: { readonly from: number; readonly color: string } | null = null;
  private isDestroyed = false;

  constructor(private readonly view: EditorView) {}

  update(update: ViewUpdate): void {
    if (this.pending && update.docChanged) {
      // With -1 the position stays in front of text inserted exactly there, so `isStillOpen` looks
      // at the new text and drops the colour unless "==" still stands there.
      this.pending = { ...this.pending, from: update.changes.mapPos(this.pending.from, -1) };
    }
    const { state } = update;
    const { main } = state.selection;
    if (this.pending && !isStillOpen(state, this.pending.from)) this.pending = null;
    // In "a ==" the opening is at 2 and the caret at 4. One more letter puts the caret at 5, and 5
    // - 2 is not 2, so the timer or the picker ends here.
    if (this.openingFrom >= 0 && main.head - 2 !== this.openingFrom) this.cancel();
    const isTyped =
      update.docChanged && update.transactions.some((transaction) => transaction.isUserEvent("input.type"));
    if (!isTyped) return;
    const finished = this.pending && highlightFrom(state, this.pending.from);
    if (this.pending && finished) {
      const { color } = this.pending;
      this.pending = null;
      const source = state.sliceDoc(finished.from, finished.markupTo);
      // The view cannot take a dispatch while it is updating, so the write waits for a later task.
      // `source` goes along because the text may change before then.
      setTimeout(() => this.writeMarker(finished.from, source, color));
      return;
    }
    const opening = findHighlightOpening(state);
    if (!opening || this.picker || this.openingFrom >= 0) return;
    this.openingFrom = opening.from;
    this.timer = setTimeout(() => this.openPicker(opening), PAUSE_MS);
  }

  destroy(): void {
    // Set first, because `cancel` may close a picker that still reports a colour, which
    // `isAtOpening` then turns down.
    this.isDestroyed = true;
    this.pending = null;
    this.cancel();
  }

  private cancel(): void {
    clearTimeout(this.timer);
    this.openingFrom = -1;
    this.picker?.close();
    this.picker = null;
  }

  private openPicker(opening: HighlightOpening): void {
    const { view } = this;
    const first = this.isAtOpening(opening) ? view.coordsAtPos(opening.to) : null;
    // Without coordinates the picker has nowhere to hang. Resetting `openingFrom` lets a later
    // opening be offered.
    if (!first) {
      this.openingFrom = -1;
      return;
    }
    this.picker = openHighlightColorPicker(
      {
        isConnected: true,
        // Measured anew at each call, since the text can move under an open picker; the first
        // place serves when the position has no coordinates now.
        getBoundingClientRect() {
          const { left, top, bottom } = view.coordsAtPos(Math.min(opening.to, view.state.doc.length)) ?? first;
          return new DOMRect(left, top, 0, bottom - top);
        },
        focus: () => view.focus(),
      },
      {
        allowDefault: true,
        restoreFocus: () => view.focus(),
        onSelect: (color) => {
          // A picker that `update` closes because the person typed on also reports its colour. The
          // caret has moved by then, so that colour is dropped.
          if (!this.isAtOpening(opening)) return;
          this.pending = color === null ? null : { from: opening.from, color };
          view.focus();
        },
        onClose: () => {
          this.picker = null;
          this.openingFrom = -1;
        },
      },
    );
    // The next letter belongs to the text, and closes the picker.
    view.focus();
  }

  private isAtOpening({ from, to }: HighlightOpening): boolean {
    const { state } = this.view;
    return !this.isDestroyed && state.selection.main.head === to && state.sliceDoc(from, to) === "==";
  }

  private writeMarker(from: number, source: string, color: string): void {
    const { view } = this;
    if (this.isDestroyed || view.state.readOnly) return;
    const { state } = view;
    // `lineAt` throws beyond the end of the document, so the length is checked first.
    const highlight = from <= state.doc.length ? highlightFrom(state, from) : null;
    if (!highlight || state.sliceDoc(from, highlight.markupTo) !== source || highlight.markerLength > 0) return;
    const insert = buildHighlightColorMarker(color);
    const { main } = state.selection;
    // A caret at the insertion point would stay in front of the marker. After "a ==b==" it stands
    // at 7, and a marker of 32 characters takes it to 39, so that typing goes on behind it.
    const isBehind = main.empty && main.head === highlight.markupTo;
    view.dispatch({
      changes: { from: highlight.markupTo, insert },
      ...(isBehind && { selection: { anchor: highlight.markupTo + insert.length } }),
      userEvent: "input.format",
    });
    view.focus();
  }
}

export const highlightColorTrigger = ViewPlugin.fromClass(HighlightColorTrigger);

function isStillOpen({ doc, selection }: EditorState, from: number): boolean {
  const { main } = selection;
  // The colour waits only for a caret behind the opening on the same line; a selection or another
  // line gives it up.
  if (!main.empty || main.head < from + 2 || doc.lineAt(main.head).number !== doc.lineAt(from).number) return false;
  return doc.sliceString(from, from + 2) === "==";
}

/** The highlight that begins at a position. */
function highlightFrom(
  state: EditorState,
  from: number,
): Pick<HighlightRange, "from" | "markupTo" | "markerLength"> | null {
  const line = state.doc.lineAt(from);
  const start = from - line.from;
  const highlight = findHighlights(line.text, findCodeSpans(line.text)).find((found) => found.from === start);
  if (!highlight) return null;
  const { markerLength } = readHighlightColorMarker(line.text, highlight.to);
  return { from, markupTo: line.from + highlight.to, markerLength };
}

/** A pair that has nothing to close on its line begins a highlight. Three signs and more are a rule or code. */
function findHighlightOpening(state: EditorState): HighlightOpening | null {
  const { main } = state.selection;
  if (!main.empty) return null;
  const line = state.doc.lineAt(main.head);
  const before = line.text.slice(0, main.head - line.from);
  if (!/(?:^|[^=])==$/.test(before) || line.text[before.length] === "=") return null;
  // Line numbers start at 1, the entries of `fenced` at 0.
  if (getStructureIndex(state).fenced[line.number - 1]) return null;
  const code = findCodeSpans(before);
  // Closed spans are taken out first, so a backtick that remains has opened code before the caret,
  // as in "a `b ==".
  const isInCode = before.replace(/`[^`]*`/g, "").includes("`");
  // Whether it would be one once words follow and are closed.
  const isOpening = findHighlights(`${before}a==`, code).at(-1)?.contentFrom === before.length;
  // For "a ==" the trial text is "a ==a==", and the contents of its last highlight must start at
  // 4, the length of `before`.
  return isInCode || !isOpening ? null : { from: main.head - 2, to: main.head };
}
