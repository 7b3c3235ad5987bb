/*
 * Shows a translation popup over a piece of the note and marks that piece. A call of
 * openTranslatePopup or a press with Alt dispatches openPopupEffect, popupField turns it into a
 * tooltip, and the tooltip and the mark are both derived from that one value. The popup's content
 * is imported when it is loaded. The field drops the popup on a close effect, an edit or a new
 * selection.
 */
import { type Extension, StateEffect, StateField } from "@codemirror/state";
import { Decoration, type DecorationSet, EditorView, showTooltip, type Tooltip, ViewPlugin } from "@codemirror/view";
import type { TextRange } from "../kit/contracts/view-modes";
import { lazyPopup } from "../kit/lazy-popup";
import { closeSelectionMenuEffect } from "../kit/selection-menu/effects";
import { isTranslationAvailable } from "./note-privacy";
import { type PressedWord, pressedWord } from "./pressed-word";

const openPopupEffect = StateEffect.define<PressedWord>();
export const closeTranslatePopupEffect = StateEffect.define<null>();

const popupField = StateField.define<Tooltip | null>({
  create: () => null,
  // Effects come before the selection check, because a press with Alt selects the word and opens
  // the popup in the same transaction. The first matching effect decides.
  update(shown, { effects, docChanged, selection }) {
    for (const effect of effects) {
      if (effect.is(closeTranslatePopupEffect)) return null;
      if (effect.is(openPopupEffect)) return popupOver(effect.value);
    }
    return docChanged || selection ? null : shown;
  },
  provide: (field) => [showTooltip.from(field), EditorView.decorations.from(field, markText)],
});

const mark = Decoration.mark({ class: "cm-translated" });

function markText(popup: Tooltip | null): DecorationSet {
  // Without a popup both ends are 0, and without an end the range is empty. Mark decorations may
  // not be empty, so none is made then.
  const { pos = 0, end = pos } = popup ?? {};
  return pos < end ? Decoration.set(mark.range(pos, end)) : Decoration.none;
}

/**
 * The place where the word is drawn serves the tooltip alone; the translation gets the bare range.
 */
function popupOver({ drawnAt, ...range }: PressedWord): Tooltip {
  return lazyPopup(range, {
    drawnAt,
    class: "cm-translate-popup",
    failure: "Translations could not be loaded.",
    async load() {
      const { mountTranslatePopup } = await import("./translate-popup");
      return (dom, view) => mountTranslatePopup(dom, view, range);
    },
  });
}

/** Translates a piece of the note in a popup over it. False where that isn't offered. */
export function openTranslatePopup(view: EditorView, range: TextRange): boolean {
  if (!Number.isInteger(range?.from) || !Number.isInteger(range.to)) {
    throw new TypeError("openTranslatePopup requires a { from, to } document range.");
  }
  if (!isTranslationAvailable(view.state)) return false;
  // Copying the two ends keeps other properties of the caller's object out of the effect.
  const { from, to } = range;
  view.dispatch({ effects: [openPopupEffect.of({ from, to }), closeSelectionMenuEffect.of(null)] });
  return true;
}

/** A press with the Alt key translates the word under the pointer, before a link there or a cell takes it. */
const translateOnAltPress = ViewPlugin.define((view) => {
  const listening = new AbortController();
  const press = (event: MouseEvent) => {
    // Other presses go on untouched, as does one that hits no word below.
    if (event.button !== 0 || !event.altKey || !isTranslationAvailable(view.state)) return;
    const word = pressedWord(view, event);
    if (!word) return;
    event.preventDefault();
    event.stopPropagation();
    dropClick(view.dom.ownerDocument);
    view.dispatch({
      // The caret has no place in what is drawn in the text's stead.
      ...(!word.drawnAt && { selection: { anchor: word.from, head: word.to } }),
      effects: [openPopupEffect.of(word), closeSelectionMenuEffect.of(null)],
    });
  };
  // Capturing at the document runs before handlers inside the editor, so stopping the event there
  // keeps it from them.
  view.dom.ownerDocument.addEventListener("mousedown", press, { capture: true, signal: listening.signal });
  return { destroy: () => listening.abort() };
});

/** The click that ends a press which has been answered. */
function dropClick(page: Document): void {
  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  const drop = (event: Event) => {
    // One click is swallowed, then both listeners are gone.
    listening.abort();
    event.preventDefault();
    event.stopPropagation();
  };
  page.addEventListener("click", drop, options);
  // A press doesn't always end in a click. The next pointerdown therefore ends the wait, or the
  // click of that later press would be lost.
  page.addEventListener("pointerdown", () => listening.abort(), options);
}

export const translatePopup: Extension = [popupField, translateOnAltPress];
