import { type Extension, StateEffect, StateField } from "@codemirror/state";
import { Decoration, type DecorationSet, EditorView, showTooltip, type Tooltip } from "@codemirror/view";
import type { TextRange } from "../kit/contracts/view-modes";
import { lazyPopup } from "../kit/lazy-popup";
import { closeSelectionMenuEffect } from "../kit/selection-menu/effects";
import { isTranslationAvailable } from "./note-privacy";
import { wordAt } from "./words";

const openPopupEffect = StateEffect.define<TextRange>();
export const closeTranslatePopupEffect = StateEffect.define<null>();

const popupField = StateField.define<Tooltip | null>({
  create: () => null,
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
  const { pos = 0, end = pos } = popup ?? {};
  return pos < end ? Decoration.set(mark.range(pos, end)) : Decoration.none;
}

function popupOver(range: TextRange): Tooltip {
  return lazyPopup(range, {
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
  const { from, to } = range;
  view.dispatch({ effects: [openPopupEffect.of({ from, to }), closeSelectionMenuEffect.of(null)] });
  return true;
}

/** A press with the Alt key translates the word under the pointer. */
const translateOnAltPress = EditorView.domEventHandlers({
  mousedown(event, view) {
    if (event.button !== 0 || !event.altKey || !isTranslationAvailable(view.state)) return false;
    const place = view.posAndSideAtCoords({ x: event.clientX, y: event.clientY });
    // On the right half of a letter, the position is already behind it.
    const word =
      place && (wordAt(view.state, place.pos) ?? (place.assoc < 0 ? wordAt(view.state, place.pos - 1) : null));
    if (!word) return false;
    event.preventDefault();
    view.dispatch({
      selection: { anchor: word.from, head: word.to },
      effects: [openPopupEffect.of(word), closeSelectionMenuEffect.of(null)],
    });
    return true;
  },
});

export const translatePopup: Extension = [popupField, translateOnAltPress];
