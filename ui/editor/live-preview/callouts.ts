/*
 * Turns the quote and callout lines in view into decorations: classes for the line, hidden
 * markers, an icon and a fold toggle. One pass goes down the visible lines with a tracker that
 * carries the state of the quote from line to line, and looks one line ahead to find where a block
 * ends. The line with the caret keeps its source, though it is still styled. The two widgets act
 * on the document when pressed, and work out their position at that moment.
 */
import { foldEffect, unfoldEffect } from "@codemirror/language";
import { Decoration, type DecorationSet, type EditorView, WidgetType } from "@codemirror/view";
import { buildElement } from "../../kit/build-element";
import { caretPosition } from "../kit/caret";
import { calloutIconSvg, calloutLabel } from "../kit/markdown/callouts";
import { foldedRangeStartsAt } from "../kit/structure/list-lines";
import { type TextInView, visibleLines } from "../kit/visible-lines";
import { calloutFoldRange, createCalloutTracker, lineText } from "./callout-lines";
import { openCalloutTypePicker } from "./callout-type-picker";
import { DecorationList, hiddenText, lineClass } from "./decoration-list";
import "../kit/markdown/callouts.css";

class CalloutFoldToggle extends WidgetType {
  constructor(readonly folded: boolean) {
    super();
  }

  /**
   * Equal widgets keep their element when decorations are rebuilt. The press handler holds on to
   * the fold state it was made with, so a changed state must count as unequal to get a new
   * element.
   */
  override eq(other: CalloutFoldToggle): boolean {
    return this.folded === other.folded;
  }

  override toDOM(view: EditorView): HTMLElement {
    const { folded } = this;
    const toggle = buildElement("span", {
      class: `kit-glyph cm-callout-fold-toggle${folded ? " cm-callout-fold-toggle-folded" : ""}`,
      role: "button",
      title: folded ? "Expand callout" : "Collapse callout",
      "aria-label": folded ? "Expand callout" : "Collapse callout",
      "aria-expanded": String(!folded),
      text: folded ? "▶" : "▼",
      onMousedown: (event) => {
        if (event.button !== 0) return;
        // Without this the press would also move the caret into the header line, which would then
        // show its source.
        event.preventDefault();
        // Typing above moves the callout, but not this element.
        const range = calloutFoldRange(view.state, view.posAtDOM(toggle));
        if (range) view.dispatch({ effects: (folded ? unfoldEffect : foldEffect).of(range) });
      },
    });
    return toggle;
  }

  override ignoreEvent(): boolean {
    return false;
  }
}

class CalloutIcon extends WidgetType {
  constructor(
    readonly type: string,
    /** A callout without a title is named by its type. */
    readonly isUntitled: boolean,
  ) {
    super();
  }

  override eq(other: CalloutIcon): boolean {
    return this.type === other.type && this.isUntitled === other.isUntitled;
  }

  override toDOM(view: EditorView): HTMLElement {
    const icon = buildElement("span", {
      class: "cm-callout-icon",
      title: "Change callout type",
      role: this.isUntitled ? undefined : "img",
      "aria-label": this.isUntitled ? undefined : calloutLabel(this.type),
      "data-label": this.isUntitled && calloutLabel(this.type),
      onMousedown: (event) => {
        if (event.button !== 0) return;
        event.preventDefault();
        if (view.state.readOnly) return;
        // The picker accepts just the exact start of a header line, so the position of the icon is
        // taken back to the start of its line.
        const { from } = view.state.doc.lineAt(view.posAtDOM(icon));
        openCalloutTypePicker(view, from, icon.getBoundingClientRect());
      },
    });
    icon.innerHTML = calloutIconSvg(this.type);
    return icon;
  }

  override ignoreEvent(): boolean {
    return false;
  }
}

/** Draws quotes and callouts in the lines in view. */
export function buildCalloutDecorations(view: TextInView): DecorationSet {
  const { state } = view;
  const list = new DecorationList();
  const tracker = createCalloutTracker(state);
  const caret = caretPosition(state);
  // NaN + 1 equals no line number, so the first visible line seeds the tracker as well.
  let previous = Number.NaN;
  let wasQuote = false;
  for (const line of visibleLines(view)) {
    // Lines may be missing in between, for example in a fold. What the tracker knew no longer
    // holds then, so it is seeded again, and the line before tells whether a quote was already
    // going on.
    if (line.number !== previous + 1) {
      tracker.seed(line.number);
      wasQuote = tracker.peek(lineText(state, line.number - 1)) !== null;
    }
    previous = line.number;
    const quoted = tracker.update(lineText(state, line.number));
    const isFirst = !wasQuote;
    wasQuote = quoted !== null;
    if (!quoted) continue;
    // This line is looked at without being taken in, because the next round passes it to update.
    const next = line.number < state.doc.lines ? tracker.peek(lineText(state, line.number + 1)) : null;
    const isEdited = caret >= line.from && caret <= line.to;
    const { quote, header, type } = quoted;
    if (!type) {
      const isLast = next === null;
      const place = isFirst && isLast ? "alone" : isFirst ? "first" : isLast ? "last" : "inner";
      const nested = quote.depth > 1 ? " cm-blockquote-nested" : "";
      list.add(line.from, line.from, lineClass(`cm-blockquote-line cm-blockquote-${place}${nested}`));
      if (!isEdited) list.add(line.from, line.from + quote.prefixEnd, hiddenText);
      continue;
    }
    // A callout also ends where the depth falls: a line of depth 2 before one of depth 1 is the
    // last of the inner callout. A deeper callout line below doesn't end the outer one.
    const isLast = !next?.type || next.quote.depth < quote.depth;
    const classes = ["cm-blockquote-line", "cm-callout-line", `cm-callout-${type}`];
    if (header) classes.push("cm-callout-header-line", "cm-callout-first-line");
    if (isLast) classes.push("cm-callout-last-line");
    list.add(line.from, line.from, lineClass(classes.join(" ")));
    // This stands before the check for the caret, so a callout can be folded while its header is
    // being edited.
    const fold = header && calloutFoldRange(state, line.from);
    if (fold) {
      const widget = new CalloutFoldToggle(foldedRangeStartsAt(state, fold.from));
      // The toggle and the icon share a position, and the lower side comes first: the toggle at
      // -2, then the icon at -1.
      list.add(line.from, line.from, Decoration.widget({ widget, side: -2 }));
    }
    if (isEdited) continue;
    if (header) {
      const widget = new CalloutIcon(type, header.title === "");
      list.add(line.from, line.from, Decoration.widget({ widget, side: -1 }));
    }
    // A header hides its type marker along with the quote signs; other lines hide just the signs
    // of the quote.
    list.add(line.from, line.from + (header?.markerEnd ?? quote.prefixEnd), hiddenText);
  }
  return list.finish();
}
