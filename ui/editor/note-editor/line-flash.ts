/*
 * Keeps at most one line lit, as a decoration held in the editor state. Dispatching the effect
 * with a position moves the light there, and edits carry it along until null clears it.
 */
import { StateEffect, StateField } from "@codemirror/state";
import { Decoration, type DecorationSet, EditorView } from "@codemirror/view";

/** Lights up the line at a position, for someone who was sent there; null ends it. */
export const flashLine = StateEffect.define<number | null>({
  map: (position, changes) => position && changes.mapPos(position),
});

const flash = Decoration.line({ class: "cm-line--target-flash" });

export const lineFlash = StateField.define<DecorationSet>({
  create: () => Decoration.none,
  update(flashes, { changes, effects, newDoc }) {
    let current = flashes.map(changes);
    for (const effect of effects) {
      if (!effect.is(flashLine)) continue;
      // The position counts in the text after the transaction's changes, hence `newDoc`; a line
      // decoration has to start where its line does.
      current = effect.value === null ? Decoration.none : Decoration.set(flash.range(newDoc.lineAt(effect.value).from));
    }
    return current;
  },
  provide: (field) => EditorView.decorations.from(field),
});
