/*
 * Marks a range of lines in a CodeMirror editor and reports changes of its text. The marks live in
 * a state field that is added to an editor on first use; an effect then replaces them or clears
 * them.
 */
import { type Extension, RangeSetBuilder, StateEffect, StateField } from "@codemirror/state";
import { Decoration, type DecorationSet, EditorView } from "@codemirror/view";

export interface FollowedRange {
  readonly from: number;
  readonly to: number;
}

const follow = StateEffect.define<FollowedRange | null>();
const line = Decoration.line({ class: "cm-watch-follow-line" });

const followed = StateField.define<DecorationSet>({
  create: () => Decoration.none,
  update(lines, transaction) {
    // Moves the present marks along with the edit, so they stay on their lines until a new range
    // comes.
    let shown = lines.map(transaction.changes);
    for (const effect of transaction.effects) {
      if (!effect.is(follow)) continue;
      const builder = new RangeSetBuilder<Decoration>();
      const { doc } = transaction.state;
      // The blank lines before the next paragraph belong to nothing that is being said.
      const end = effect.value
        ? effect.value.from + doc.sliceString(effect.value.from, effect.value.to).trimEnd().length
        : 0;
      // Steps from line to line. With from 20, to 40 and two line breaks at the end, end is 38,
      // and the blank lines stay unmarked. The test against end comes before lineAt, which throws
      // past the end of the document. Lines come in ascending order, as the builder requires.
      for (let at = effect.value?.from ?? end; effect.value && at <= end; at = doc.lineAt(at).to + 1) {
        builder.add(doc.lineAt(at).from, doc.lineAt(at).from, line);
      }
      shown = builder.finish();
    }
    return shown;
  },
  provide: (field) => EditorView.decorations.from(field),
});

/** Marks the lines that are being said; null for none. */
export function showFollowed(view: EditorView, range: FollowedRange | null): void {
  // The field must exist before the effect is sent, or nothing would take the effect up.
  addOnce(view, followed);
  view.dispatch({ effects: follow.of(range) });
}

/** Calls after every change of the text. The answer ends that. */
export function onTextChange(view: EditorView, listener: () => void): () => void {
  // The appended extension stays in the editor, so the returned function silences it by this flag.
  let isListening = true;
  const hear = EditorView.updateListener.of((update) => {
    if (isListening && update.docChanged) listener();
  });
  view.dispatch({ effects: StateEffect.appendConfig.of(hear) });
  return () => {
    isListening = false;
  };
}

function addOnce(view: EditorView, field: StateField<DecorationSet> & Extension): void {
  if (view.state.field(field, false) === undefined) view.dispatch({ effects: StateEffect.appendConfig.of(field) });
}
