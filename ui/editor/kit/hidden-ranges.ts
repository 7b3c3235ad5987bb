import { codeFolding, foldEffect, foldedRanges, unfoldEffect } from "@codemirror/language";
import { EditorState, type Extension, Facet, type StateEffect } from "@codemirror/state";
import { type DecorationSet, type EditorView, ViewPlugin, type ViewUpdate } from "@codemirror/view";
import type { HiddenRange, TextRange } from "./contracts/view-modes";

/** A view mode that takes text out of sight. */
export interface TextHider {
  readonly reason: HiddenRange["reason"];
  hiddenRanges(state: EditorState): readonly TextRange[];
  /** Makes a position visible and says whether anything hid it. */
  reveal(view: EditorView, position: number): boolean;
}

/** Each view mode that hides text names itself here, so that a position can be shown whatever hides it. */
export const textHiders = Facet.define<TextHider, readonly TextHider[]>({
  combine: (hiders) => [...hiders].sort((a, b) => ORDER.indexOf(a.reason) - ORDER.indexOf(b.reason)),
});

const ORDER: readonly HiddenRange["reason"][] = ["focus", "filter", "structure", "fold"];

/** Everything the editor hides, and why. Ranges of different modes may overlap. */
export function listHiddenRanges(state: EditorState): HiddenRange[] {
  return state
    .facet(textHiders)
    .flatMap(({ reason, hiddenRanges }) => hiddenRanges(state).map(({ from, to }) => ({ from, to, reason })));
}

/** Undoes whatever hides a position, and says whether anything did. */
export function revealPosition(view: EditorView, position: number): boolean {
  const target = Math.max(0, Math.min(position, view.state.doc.length));
  // Each mode sees what the one before it left.
  return view.state.facet(textHiders).reduce((changed, hider) => hider.reveal(view, target) || changed, false);
}

export function listFoldedRanges(state: EditorState): TextRange[] {
  const ranges: TextRange[] = [];
  foldedRanges(state).between(0, state.doc.length, (from, to) => {
    ranges.push({ from, to });
  });
  return ranges;
}

/** A fold opens when its line is split, or when something is written or joined to its last hidden line. */
const openEditedFolds = EditorState.transactionExtender.of((transaction) => {
  const { startState, changes, docChanged, effects } = transaction;
  if (!docChanged || effects.some((effect) => effect.is(foldEffect))) return null;
  const lineEndAt = (position: number) => transaction.newDoc.lineAt(position).to;
  const opened = listFoldedRanges(startState).flatMap(({ from, to }) => {
    const lineStart = startState.doc.lineAt(from).from;
    if (!changes.touchesRange(lineStart, to)) return [];
    const fold = { from: changes.mapPos(from, 1), to: changes.mapPos(to, -1) };
    const isWhole = lineEndAt(changes.mapPos(lineStart, 1)) === fold.from && lineEndAt(fold.to) === fold.to;
    // A caret behind the dots stands in the last hidden line.
    const isEditedInside = startState.selection.main.head === to && changes.touchesRange(from + 1, to - 1);
    return isWhole && !isEditedInside ? [] : [unfoldEffect.of(fold)];
  });
  return opened.length > 0 ? { effects: opened } : null;
});

/** Folds can be made, and searches, jumps and edits open them. */
export const foldedText: Extension = [
  codeFolding(),
  openEditedFolds,
  textHiders.of({
    reason: "fold",
    hiddenRanges: listFoldedRanges,
    reveal(view, position) {
      const lineStart = view.state.doc.lineAt(position).from;
      const effects: StateEffect<TextRange>[] = [];
      foldedRanges(view.state).between(0, lineStart, (from, to) => {
        if (from < lineStart && to >= lineStart) effects.push(unfoldEffect.of({ from, to }));
      });
      if (effects.length > 0) view.dispatch({ effects });
      return effects.length > 0;
    },
  }),
];

/** Whether what is drawn may depend on an effect of the update: a fold, or another view mode's. */
export function changesViewMode(update: ViewUpdate): boolean {
  return (
    update.startState.facet(textHiders) !== update.state.facet(textHiders) ||
    update.transactions.some(({ effects }) =>
      effects.some((effect) => effect.is(foldEffect) || effect.is(unfoldEffect)),
    )
  );
}

/** Whether other lines may be in view, or the same ones with other words. */
export function changesLines(update: ViewUpdate): boolean {
  return update.docChanged || update.viewportChanged || changesViewMode(update);
}

/** Lets one line at a time be edited as raw Markdown while the others are drawn. */
export interface LineEditing {
  isEditingLine(line: TextRange): boolean;
  editMarkdown(view: EditorView, position: number): void;
}

export function createEditableDecorationPlugin(build: (view: EditorView, editing: LineEditing) => DecorationSet) {
  return ViewPlugin.fromClass(
    class implements LineEditing {
      decorations: DecorationSet;
      private editingFrom: number | null = null;

      constructor(view: EditorView) {
        this.decorations = build(view, this);
      }

      isEditingLine(line: TextRange): boolean {
        return this.editingFrom !== null && this.editingFrom >= line.from && this.editingFrom <= line.to;
      }

      editMarkdown(view: EditorView, position: number): void {
        this.editingFrom = position;
        view.dispatch({ selection: { anchor: position } });
        view.focus();
      }

      update(update: ViewUpdate): void {
        if (this.editingFrom !== null && update.docChanged) this.editingFrom = update.changes.mapPos(this.editingFrom);
        if (this.editingFrom !== null && update.selectionSet) {
          const { head } = update.state.selection.main;
          if (!this.isEditingLine(update.state.doc.lineAt(head))) this.editingFrom = null;
        }
        if (update.selectionSet || changesLines(update)) {
          this.decorations = build(update.view, this);
        }
      }
    },
    { decorations: (plugin) => plugin.decorations },
  );
}
